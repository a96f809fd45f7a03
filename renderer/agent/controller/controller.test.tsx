// @vitest-environment happy-dom
import type { ReactNode } from 'react';
import { expect, test } from 'vitest';
import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { RuntimeCommand } from '../../../shared/contracts/runtime-commands.js';
import { runtimeCommandCompleted } from '../../../shared/contracts/runtime-messages.js';
import { type Translate, translate } from '../../app/locale/translate.js';
import type { InvokeCommand } from '../../app/replica/workspace-state.js';
import { sampleAuth } from '../../testing/fake-ambrel-desktop.js';
import { HeldReplica, heldView } from '../../testing/in-window.js';
import { renderPage } from '../../testing/render-page.js';
import { sampleNode, sampleSnapshot } from '../../testing/sample-snapshot.js';
import type {
  AgentCommands,
  AgentPrompt,
  ApprovalAnswer,
  VevaviInitialPrompt,
  WorkspaceNavigation,
} from '../../vevavi/context/agent-commands.js';
import { maskEditPrompt, referenceGenerationPrompt } from './agent-prompts.js';
import { answerApprovals } from './manual-generation.js';
import { type AgentCommandsInput, useAgentCommands } from './use-agent-commands.js';
import { useWorkspaceNavigation, type WorkspaceNavigationInput } from './use-workspace-navigation.js';

/**
 * Bound to one language, so that a test can compare whole prompts as text, whatever language the
 * page would otherwise pick.
 */
const inEnglish: Translate = (key, values) => translate('en-US', key, values);

/**
 * Filled during render and read by the tests afterwards, which is why it is a plain object that
 * gets written to instead of a return value.
 */
interface Controls {
  agent: AgentCommands;
  navigation: WorkspaceNavigation;
}

/**
 * Hooks run only inside a component, so this one exists to call them: it hands their results out
 * through `made` and shows nothing.
 */
function Controllers({
  made,
  agentInput,
  navigationInput,
}: {
  made: Controls;
  agentInput: Omit<AgentCommandsInput, 'navigation'>;
  navigationInput: WorkspaceNavigationInput;
}): ReactNode {
  // Navigation comes first because the agent commands take it as an input.
  made.navigation = useWorkspaceNavigation(navigationInput);
  made.agent = useAgentCommands({ ...agentInput, navigation: made.navigation });
  return null;
}

/** Stands in for the window: holds what the controllers change, and answers commands. */
function startWindow(change: { snapshot?: AppSnapshot; balance?: number; fails?: RuntimeCommand['type'][] } = {}) {
  // Holds the commands in the order in which they were given, the ones that then fail included.
  const sent: Record<string, unknown>[] = [];
  const seen = {
    view: 'projects',
    busy: [] as string[][],
    initialPrompt: undefined as VevaviInitialPrompt | undefined,
    librarySessions: [] as string[][],
  };
  // A balance that a test leaves out becomes null, which is something else than 0. Two
  // conversations start as unread, so that a test can tell which one an action marks as read:
  // opening `session-2` must leave exactly `session-1`.
  const replica = new HeldReplica(change.snapshot ?? sampleSnapshot(), {
    authSnapshot: { ...sampleAuth, account: { ...sampleAuth.account!, powerBalanceAmount: change.balance ?? null } },
    unreadCompletedSessionIds: new Set(['session-1', 'session-2']),
  });
  let { busySessionIds } = replica.getState();
  // Compares the sets by identity, so changes to other parts of the state add no entry. Each entry
  // is a copy of the ids at that moment; a message on its way and then finished leaves
  // `[['session-1'], []]`.
  replica.subscribe(() => {
    const now = replica.getState().busySessionIds;
    if (now !== busySessionIds) seen.busy.push([...now]);
    busySessionIds = now;
  });
  // Writes the command down before deciding whether it fails, so `sent` also shows failed
  // attempts. `shownIn` is added only when the caller names a conversation for its errors. A
  // failure answers undefined, as opposed to a completed message.
  replica.invoke = (async (command: RuntimeCommand, options?: { failureTarget?: { sessionId: string } }) => {
    sent.push({ ...command, ...(options?.failureTarget && { shownIn: options.failureTarget.sessionId }) });
    if (change.fails?.includes(command.type)) return undefined;
    // Only for commands that carry no `sessionId` of their own; the others get theirs back.
    // Opening a canvas therefore leads to `session-2`, and creating a canvas or a conversation
    // leads to `session-new`.
    const created = {
      'session.create': 'session-new',
      'vevavi.create': 'session-new',
      'vevavi.setActive': 'session-2',
    };
    return runtimeCommandCompleted(command.type, {
      sessionId: 'sessionId' in command ? command.sessionId : created[command.type as keyof typeof created],
    });
  }) as InvokeCommand;
  // One card is selected from the start, which is why a message without further details is
  // expected to carry `node-1`.
  const view = heldView({ selectedNodeIds: ['node-1'] });
  const made = {} as Controls;
  const page = renderPage(
    <Controllers
      made={made}
      agentInput={{ replica, view }}
      navigationInput={{
        replica,
        setAppView: (shown) => {
          seen.view = shown;
        },
        setVevaviInitialPrompt: (prompt) => {
          seen.initialPrompt = prompt;
        },
        library: {
          rememberLibraryAgentSession: (...ids) => seen.librarySessions.push(ids),
          hideMaterialLibrary() {},
        },
      }}
    />,
  );
  // The spread copies what the hooks have returned up to now, so it has to come after the page is
  // rendered. A later render writes to `made` but does not reach this copy.
  return { ...made, sent, seen, view, replica, bridge: page.bridge };
}

/**
 * By default a run that can take further input: at work, of the `pi` kernel, tied to no card and
 * without steps. A case changes only the field that it is about.
 */
const run = (change: Partial<AgentRun>): AgentRun => ({
  id: 'run-1',
  sessionId: 'session-1',
  kernel: 'pi',
  title: 'Make it rain',
  status: 'running',
  progress: 0,
  createdAt: '',
  updatedAt: '',
  steps: [],
  ...change,
});
/**
 * The target is `node-1`, so among several runs only the one whose `vevaviNodeId` is `node-1`
 * fits.
 */
const forCard: Partial<AgentPrompt> = { nodeWork: { targetNodeId: 'node-1', action: 'revise', references: [] } };

// Each row gives the runs already in the conversation and the commands that one message must lead
// to. An expected command lists only the fields that matter to its row. Where several runs are
// given, the order counts: in the first such row a completed run stands before the waiting one, so
// taking simply the first would fail.
test.each<{ case: string; prompt?: Partial<AgentPrompt>; beside?: string; runs?: AgentRun[]; sent: object[] }>([
  {
    case: 'starts a run with the selection and the configured model',
    sent: [
      { type: 'agent.run', prompt: 'Hello', model: 'studio-4', selectedNodeIds: ['node-1'], shownIn: 'session-1' },
    ],
  },
  {
    case: 'goes to the run that is at work',
    runs: [run({ status: 'completed', id: 'old' }), run({ status: 'waiting_approval' })],
    sent: [{ type: 'agent.input', runId: 'run-1', content: 'Hello', selectedNodeIds: ['node-1'] }],
  },
  {
    case: 'without references leaves the run those that it has',
    prompt: { selectedNodeIds: [] },
    runs: [run({})],
    sent: [{ type: 'agent.input', selectedNodeIds: undefined }],
  },
  {
    case: 'wakes a queued run',
    runs: [run({ status: 'queued' })],
    sent: [{ type: 'agent.input' }, { type: 'agent.resume', runId: 'run-1' }],
  },
  {
    case: 'passes by runs of cards, direct generations and tools',
    runs: [
      run({ vevaviNodeId: 'node-1' }),
      run({ steps: [{ toolCallId: 'direct-image-1' } as AgentRun['steps'][0]] }),
      run({ kernel: 'tool_runtime' }),
    ],
    sent: [{ type: 'agent.run' }],
  },
  {
    case: 'about a card goes to the run of that card, without a selection',
    prompt: forCard,
    runs: [run({ id: 'canvas' }), run({ id: 'other', vevaviNodeId: 'node-2' }), run({ vevaviNodeId: 'node-1' })],
    sent: [{ type: 'agent.input', runId: 'run-1', selectedNodeIds: undefined }],
  },
  {
    case: 'that is a slash command is never added to a run',
    prompt: { prompt: '/clear and begin with rain' },
    runs: [run({})],
    sent: [{ type: 'agent.command', command: '/clear and begin with rain', selectedNodeIds: ['node-1'] }],
  },
  {
    case: 'that names a skill is an ordinary message',
    prompt: { prompt: '/skill:poster for spring' },
    sent: [{ type: 'agent.run', prompt: '/skill:poster for spring' }],
  },
  {
    case: 'for a new conversation creates it and starts there',
    prompt: { newSession: 'vevavi' },
    runs: [run({})],
    sent: [
      { type: 'session.create', agentDefinitionId: 'vevavi-agent', model: 'studio-4' },
      { type: 'agent.run', sessionId: 'session-new', shownIn: 'session-new' },
    ],
  },
  {
    case: 'that is started at a card begins the new conversation that is being written',
    beside: 'session-1',
    runs: [run({})],
    sent: [{ type: 'session.create' }, { type: 'agent.run', sessionId: 'session-new', shownIn: 'session-new' }],
  },
  {
    case: 'of the library carries what the user looks at instead of a selection',
    prompt: { workspaceContext: { kind: 'material-library' } as never },
    sent: [{ type: 'agent.run', selectedNodeIds: undefined, workspaceContext: { kind: 'material-library' } }],
  },
])('a message $case', async ({ prompt, beside, runs = [], sent: expected }) => {
  const { agent, sent, view } = startWindow({ snapshot: sampleSnapshot({ session: { runs } }) });
  // The value is the id of the conversation beside which a new one is being written. In rows
  // without `beside` it is undefined, and the message belongs to the open conversation.
  view.update({ newSessionsBeside: { canvas: beside } });
  expect(await agent.sendPrompt({ prompt: 'Hello', ...prompt })).toBe(true);
  expect(sent).toMatchObject(expected);
  // The fields are compared loosely, the number of commands exactly: an additional resume or a
  // second run would show here.
  expect(sent).toHaveLength(expected.length);
});

test('cards that went with the first message of a new conversation have been sent in that one', async () => {
  const { agent, view } = startWindow();
  // Both keys are in the form that drafts use: the plain id for the open conversation, and the
  // prefixed one for a new conversation written beside it. Once that conversation exists, its real
  // id must take the place of the prefixed key, while the entry of `session-1` stays.
  view.update({ selectionOrigin: { sentFrom: ['session-1', 'new-session:session-1'] } });
  await agent.sendPrompt({ prompt: 'Hello', selectedNodeIds: ['node-1'], newSession: 'vevavi' });
  expect(view.getState().selectionOrigin).toEqual({ sentFrom: ['session-1', 'session-new'] });
});

test('what is ordered at a card beside a new conversation is paid for as that one says', async () => {
  const { agent, sent, view } = startWindow();
  view.update({ newSessionsBeside: { canvas: 'session-1' } });
  const order = { prompt: 'A red jar', modelId: 'gpt-image-2' } as never;
  expect(await agent.runDirectGeneration('node-1', order)).toBe(true);
  // The order matters: the generation can name `session-new` only after the creation has answered
  // with it.
  expect(sent).toMatchObject([
    { type: 'session.create' },
    { type: 'vevavi.directGenerateImage', sessionId: 'session-new', sourceNodeIds: ['node-1'] },
  ]);
});

test('a failed message answers so and marks the conversation busy only while it is on its way', async () => {
  const { agent, seen } = startWindow({ fails: ['agent.run'] });
  // Deliberately not awaited, so that the next line sees the state while the message is still
  // under way. The conversation must be marked before the call first gives up control.
  const sending = agent.sendPrompt({ prompt: 'Hello' });
  expect(seen.busy).toEqual([['session-1']]);
  expect(await sending).toBe(false);
  expect(seen.busy).toEqual([['session-1'], []]);
});

// Zero is a known, empty balance and blocks sending. A balance that is not known must not block
// it.
test.each([
  [0, false],
  [undefined, true],
])('with a balance of %s a message is sent: %s', async (balance, isSent) => {
  const { agent, sent, replica } = startWindow({ balance });
  expect(await agent.sendPrompt({ prompt: 'Hello' })).toBe(isSent);
  expect(sent).toHaveLength(isSent ? 1 : 0);
  // Refusing has to be explained: there is an error exactly when the message was not sent.
  expect(replica.getState().error !== null).toBe(!isSent);
});

/**
 * The spaces around the prompt are there on purpose: the agent must get the text trimmed, while a
 * dialog that comes back must show it as it was typed.
 */
const request = {
  prompt: ' A red jar ',
  aspectRatio: '3:2',
  imageSize: '2K',
  quality: 'high',
  background: 'auto',
  branchCount: 2,
} as const;

test('a message longer than the host takes is not sent, and the user hears why', async () => {
  const { agent, sent, replica } = startWindow();
  expect(await agent.sendPrompt({ prompt: 'x'.repeat(12_001) })).toBe(false);
  expect(sent).toEqual([]);
  expect(replica.getState().error).toContain('too long');
});

test('generation from references selects them, and a failure brings the dialog back with its text', async () => {
  const sourceNodeIds = Array.from({ length: 40 }, (_, index) => `node-${index}`);
  const { agent, sent, view, replica } = startWindow({ fails: ['agent.run'] });
  // 41 cards, one above the 40 that a message can take. This is refused before any command goes
  // out, and the dialog stays open.
  view.update({ referenceGeneration: { sourceNodeIds: [...sourceNodeIds, 'one-too-many'] } });
  expect(await agent.runReferenceGeneration(request)).toBe(false);
  expect(replica.getState().error).toContain('40');
  expect(sent).toEqual([]);
  expect(view.getState().referenceGeneration).not.toBeNull();

  view.update({ referenceGeneration: { sourceNodeIds } });
  expect(await agent.runReferenceGeneration(request)).toBe(false);
  // A single entry, although there were two attempts: the first one never got as far as a command.
  expect(sent).toMatchObject([
    {
      prompt: 'A red jar\nSettings: 3:2, 2K, high, auto, 2 result(s).',
      selectedNodeIds: sourceNodeIds,
      generationMode: 'automatic',
    },
  ]);
  expect(view.getState()).toMatchObject({
    selectedNodeIds: sourceNodeIds,
    referenceGeneration: { sourceNodeIds, initialPrompt: request.prompt },
  });
});

test('a painted mask becomes a card beside its picture, and the agent gets both, without asking again', async () => {
  const { agent, view, replica, bridge, sent } = startWindow();
  // The title has a dot inside the name. Only the last extension may be cut off, so
  // `shot.final.png` turns into `shot.final-mask.png`.
  const mask = { sourceNodeId: 'jar', versionId: 'v1', title: 'shot.final.png', previewUrl: '', width: 1, height: 1 };
  view.update({ vevaviMask: mask });
  await agent.runMaskEdit({ prompt: 'A cup', maskDataUrl: 'data:' });
  // The fake host cancels: there is no new card, and the strokes must not be lost.
  expect(replica.getState().error).toBe('Importing the mask asset failed');
  // Compares by identity: the very same mask has to be still open.
  expect(view.getState().vevaviMask).toBe(mask);

  bridge.answer('importGeneratedImage', async () => runtimeCommandCompleted('asset.addMany', { nodeIds: ['mask'] }));
  await agent.runMaskEdit({ prompt: 'A cup', maskDataUrl: 'data:' });
  expect(bridge.calls.at(-1)?.arguments).toEqual(['session-1', 'shot.final-mask.png', 'data:', ['jar']]);
  // The order carries meaning, since the prompt speaks of the first card as the picture and of the
  // second as its mask.
  const selectedNodeIds = ['jar', 'mask'];
  expect(sent).toMatchObject([
    { type: 'agent.run', prompt: maskEditPrompt('A cup', inEnglish), selectedNodeIds, generationMode: 'automatic' },
  ]);
  // The agent gets both cards, but only the picture stays selected for the user.
  expect(view.getState()).toMatchObject({ vevaviMask: null, referenceGeneration: null, selectedNodeIds: ['jar'] });
  expect(replica.getState().error).toBeNull();
});

test('opening a project returns to the canvas that was open last', async () => {
  const sample = sampleSnapshot();
  const [project, vevavi] = [sample.projects[0]!, sample.canvases[0]!];
  // The pinned canvas is the rival here: without `openVevaviId` it would be the candidate, so the
  // test shows which of the two rules goes first.
  const canvases = [
    { ...vevavi, id: 'looked-at', projectId: project.id },
    { ...vevavi, id: 'pinned', projectId: project.id, pinned: true },
  ];
  const snapshot = { ...sample, canvases, projects: [{ ...project, openVevaviId: 'looked-at' }] };
  const { navigation, sent } = startWindow({ snapshot });
  await navigation.openProject(project.id);
  expect(sent).toEqual([{ type: 'vevavi.setActive', vevaviId: 'looked-at' }]);
});

test('opening a project opens its pinned or latest canvas once, or creates the first', async () => {
  const sample = sampleSnapshot();
  const vevavi = (id: string, change: object) => ({ ...sample.canvases[0]!, id, ...change });
  // `elsewhere` is pinned but belongs to another project, so it must not be chosen. Of the other
  // two, the later `updatedAt` decides.
  const snapshot = {
    ...sample,
    canvases: [
      vevavi('older', { updatedAt: '2030-01-01T00:00:00.000Z' }),
      vevavi('newer', { updatedAt: '2030-01-02T00:00:00.000Z' }),
      vevavi('elsewhere', { projectId: 'project-2', pinned: true }),
    ],
  };
  const { navigation, sent, seen, replica } = startWindow({ snapshot });
  // Two calls at once, like a double click, may give only one command.
  await Promise.all([navigation.openProject('project-1'), navigation.openProject('project-1')]);
  expect(sent).toEqual([{ type: 'vevavi.setActive', vevaviId: 'newer' }]);
  expect(seen).toMatchObject({ view: 'workspace', initialPrompt: undefined });
  // Opening the canvas answered with `session-2`, which therefore counts as read.
  expect([...replica.getState().unreadCompletedSessionIds]).toEqual(['session-1']);

  await navigation.openProject('project-3');
  expect(sent.at(-1)).toEqual({ type: 'vevavi.create', projectId: 'project-3', title: 'Untitled canvas' });
  const before = sent.length;
  const create = () => navigation.createVevavi('project-3', ' Casting ', '/skill:casting ');
  const created = Promise.all([create(), create()]);
  // The user goes on writing before there is a composer.
  (document.activeElement as HTMLTextAreaElement).value = 'An owl';
  await created;
  expect(sent.slice(before)).toMatchObject([{ title: 'Casting' }]);
  // The title is trimmed but the prompt is not: its trailing space separates the command from what
  // the user writes next.
  expect(seen.initialPrompt).toMatchObject({ sessionId: 'session-new', value: '/skill:casting ' });
  // Yields only what was typed meanwhile, without the prefilled part. The composer joins both,
  // here to `/skill:casting An owl`.
  expect(await seen.initialPrompt?.typed()).toBe('An owl');
});

test('a canvas that cannot be opened leaves the home where it is', async () => {
  const { navigation, seen } = startWindow({ fails: ['vevavi.setActive'] });
  await navigation.selectVevavi('vevavi-1', 'text');
  // The text given along must not be kept either, or it would turn up in a canvas opened later.
  expect(seen).toMatchObject({ view: 'projects', initialPrompt: undefined });
});

test('the panel switches only between conversations of its canvas', async () => {
  const sample = sampleSnapshot();
  const session = (id: string, change = {}) => ({ ...sample.sessions[0]!, id, ...change });
  const sessions = [
    ...sample.sessions,
    session('session-2'),
    session('card', { boundNodeId: 'node-1' }),
    session('elsewhere', { vevaviId: 'vevavi-2' }),
  ];
  const { navigation, sent, seen, replica } = startWindow({ snapshot: { ...sample, sessions } });
  // Four of the five must do nothing: the conversation already open, one bound to a card, one of
  // another canvas, and an id that does not exist.
  for (const id of ['session-1', 'card', 'elsewhere', 'gone', 'session-2']) await navigation.selectAgentSession(id);
  expect(sent).toEqual([{ type: 'session.setActive', sessionId: 'session-2' }]);
  expect([...replica.getState().unreadCompletedSessionIds]).toEqual(['session-1']);

  expect(await navigation.createAgentSession('material-library')).toBe('session-new');
  expect(sent.at(-1)).toMatchObject({ agentDefinitionId: 'material-library-agent', title: 'Material library Agent' });
  expect(seen.librarySessions).toEqual([['vevavi-1', 'session-new']]);
});

test('prompts of the page are trimmed', () => {
  expect(referenceGenerationPrompt({ ...request, branchCount: 1 }, inEnglish).split('\n')).toEqual([
    'A red jar',
    'Settings: 3:2, 2K, high, auto, 1 result(s).',
  ]);
  // Only the beginning is fixed: the trimmed prompt on a line of its own, followed by the
  // instructions.
  expect(maskEditPrompt(' A cup ', inEnglish)).toMatch(/^A cup\n/);
});

test('the card that the agent creates for generating by hand is selected, unless the user has another one', async () => {
  // Its own kind is `instruction`; the requested kind `image` is what makes it a card that can be
  // generated.
  const draft = sampleNode({
    id: 'draft',
    kind: 'instruction',
    data: { title: '', draft: { requestedKind: 'image' } },
  });
  // The id lies under `details`, so finding it needs the search through the wrapped output.
  const run = {
    id: 'run',
    status: 'running',
    steps: [{ toolName: 'vevavi_create_node', status: 'completed', output: { details: { nodeId: 'draft' } } }],
  } as unknown as AgentRun;
  const answer = { runId: 'run', decision: 'allow_once', interactionResponse: { executionMode: 'manual' } };

  // Selected by the application, it is no subject of the next message.
  for (const { selected, selectedLater, atLast } of [
    { selected: [], selectedLater: [], atLast: { selectedNodeIds: ['draft'], selectionOrigin: 'agent' } },
    { selected: [], selectedLater: ['source'], atLast: { selectedNodeIds: ['source'] } },
    { selected: ['source'], selectedLater: ['source'], atLast: { selectedNodeIds: ['source'] } },
  ]) {
    // Only `source` exists when the answer is given, so `draft` later counts as new.
    const nodes = [sampleNode({ id: 'source' })];
    const replica = new HeldReplica(sampleSnapshot({ nodes }));
    const view = heldView({ selectedNodeIds: selected });
    const respond = answerApprovals({ replica, view }, async () => {});
    await respond(answer as ApprovalAnswer);
    // In the second round this selection ends the waiting. In the third, waiting never began,
    // because a card was selected before the answer.
    view.selectNodes(selectedLater);
    // The card and the step that names it arrive in one change, and the waiting listener reacts to
    // it at once.
    replica.change({ snapshot: sampleSnapshot({ nodes: [...nodes, draft], session: { runs: [run] } }) });
    expect(view.getState()).toMatchObject(atLast);
  }
});
