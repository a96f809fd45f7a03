/*
 * Turns conversation states into fake desktops that a page can be opened with, by scene name. A
 * state is laid over the preview workspace, and the result goes into the home scene together with
 * a signed-in account and the models. The `talk-…` scenes stop there, while the others hand the
 * desktop to a LivingConversation that replies to prompts. A scene is a function, so each opening
 * gets a desktop of its own.
 */
import type { AppSnapshot } from '../../shared/contracts/application.js';
import { type ConversationState, conversationStates, done, run, said, typesetting } from './conversation-states.js';
import type { FakeAmbrelDesktop } from './fake-ambrel-desktop.js';
import { home } from './home-scenes.js';
import { LivingConversation } from './living-conversation.js';
import { previewSnapshot } from './preview-workspace.js';
import { sampleCapabilities } from './sample-capabilities.js';

// The agent beside the canvas. Press `.project__open` first.

const thinking = { defaultLevel: 'medium', supportedLevels: ['low', 'medium', 'high'], budgets: {} } as const;
/**
 * The models differ in their thinking levels: three, none given, a single one, and a pair with
 * “off”. The lists are written out anew because `as const` makes the shared one readonly.
 */
const models: AppSnapshot['providers']['tovin']['models'] = [
  { id: 'studio-4', label: 'Studio 4', thinking: { ...thinking, supportedLevels: [...thinking.supportedLevels] } },
  { id: 'studio-4-mini', label: 'Studio 4 mini' },
  {
    id: 'deepseek-v4-flash',
    label: 'DeepSeek V4 Flash',
    thinking: { ...thinking, supportedLevels: ['high'], defaultLevel: 'high' },
  },
  { id: 'draft-2', label: 'Draft 2', thinking: { ...thinking, supportedLevels: ['off', 'max'], defaultLevel: 'off' } },
];

function withConversation(state: ConversationState): { desktop: FakeAmbrelDesktop; snapshot: AppSnapshot } {
  // Neither of these two belongs to a session, so they are taken out before the merge. The default
  // applies to undefined only: a balance of 0 stays 0.
  const { busy: _, powerBalanceAmount = 1280, ...session } = state;
  const preview = previewSnapshot();
  // The preview's own messages, activity and runs are emptied first, so that a state which names
  // none of them shows none.
  const activeSession = { ...preview.activeSession!, messages: [], agentActivity: [], runs: [], ...session };
  // The list of sessions must carry the same title as the open one.
  const sessions = preview.sessions.map((listed) =>
    listed.id === activeSession.id ? { ...listed, title: activeSession.title } : listed,
  );
  const providers = { ...preview.providers, tovin: { ...preview.providers.tovin, models } };
  const desktop = home({ activeSession, sessions, providers });
  desktop.pushAuth({
    status: 'signed_in',
    account: {
      id: 'account-1',
      market: 'global',
      email: 'lin@example.com',
      powerBalanceAmount,
      powerTotalAmount: 2000,
    },
  });
  desktop.answer('getWorkspaceCapabilities', async (sessionId) => ({ ...sampleCapabilities, sessionId }));
  return { desktop, snapshot: { ...preview, activeSession, sessions, providers } };
}

function living(state: ConversationState): FakeAmbrelDesktop {
  const { desktop, snapshot } = withConversation(state);
  // Answers with the first 40 characters of the prompt, followed by the long markdown sample.
  new LivingConversation(desktop, snapshot, (prompt) => `You wrote: “${prompt.slice(0, 40)}”.\n\n${typesetting}`);
  return desktop;
}

/** Questions, steps and answers in turn. */
export function manyEntries(count: number): ConversationState {
  const messages = [];
  const agentActivity = [];
  // Four entries a round, and a round is not cut short: a count of 10 gives rounds at 0, 4 and 8,
  // so 12 entries. Their questions lie 600, 360 and 120 seconds back, which keeps the oldest
  // first.
  for (let entry = 0; entry < count; entry += 4) {
    const ago = (count - entry) * 60;
    messages.push(said('user', ago, `Question ${entry}: keep the glaze, and change the light once more?`));
    agentActivity.push(done(ago - 10, 2, { toolName: 'vevavi_inspect', output: '12 cards' }));
    agentActivity.push(done(ago - 14, 1, { toolName: 'shell_exec', status: 'denied' }));
    messages.push(said('assistant', ago - 20, typesetting));
  }
  return { title: 'A long way', messages, agentActivity, runs: [run('completed', count * 60)] };
}

const states = Object.fromEntries(
  Object.entries(conversationStates).map(([name, state]) => [`talk-${name}`, () => withConversation(state).desktop]),
);

export const conversationScenes: Readonly<Record<string, () => FakeAmbrelDesktop>> = {
  ...states,
  talk: () => living({}),
  'talk-ten': () => living(manyEntries(10)),
  'talk-thousands': () => living(manyEntries(2_000)),
};
