// @vitest-environment happy-dom
import { act } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { ActiveSession, ModelOption } from '../../../shared/contracts/application.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { keptTexts } from '../../app/bridge/kept-texts.js';
import type { WorkspaceState } from '../../app/replica/workspace-state.js';
import { approval, approvals, done, plan, run, said } from '../../testing/conversation-states.js';
import { FakeAmbrelDesktop, sampleAuth } from '../../testing/fake-ambrel-desktop.js';
import { HeldReplica, heldLibrary, heldView, InWindow } from '../../testing/in-window.js';
import { pageUser } from '../../testing/page-user.js';
import { renderPage } from '../../testing/render-page.js';
import { sampleNode, sampleSnapshot } from '../../testing/sample-snapshot.js';
import type { AgentPrompt } from '../../vevavi/context/agent-commands.js';
import type { MaterialLibraryState } from '../../vevavi/context/material-library.js';
import type { WindowParts } from '../../vevavi/context/window-parts.js';
import { AgentWorkspace } from './agent-workspace.js';

afterEach(() => void vi.useRealTimers());

const nodes = [sampleNode({ id: 'a', data: { title: 'Jar' } }), sampleNode({ id: 'b', data: { title: 'Cup' } })];
/**
 * Is not set back between tests, so the first panel opens session-1, the next session-2, and so on
 * through the file.
 */
let conversations = 0;

/**
 * Made anew for each panel, so that call counts begin at zero. By default everything succeeds:
 * sendPrompt resolves to true, and cancelRun hands back one text that the agent had not heard.
 */
const windowCalls = () => ({
  sendPrompt: vi.fn(async (_prompt: AgentPrompt) => true),
  resumeRun: vi.fn(async () => {}),
  retryRun: vi.fn(async () => {}),
  cancelRun: vi.fn(async () => ['And a film']),
  respondApproval: vi.fn(async () => {}),
  setSessionApprovalMode: vi.fn(async () => {}),
  setSessionModel: vi.fn(async () => {}),
  selectAgentSession: vi.fn(async () => {}),
});

/**
 * Mixes replacements for the window calls with what the panel is shown. openPanel takes the named
 * fields out, and the rest overrides the default mocks.
 */
type PanelChange = Partial<ReturnType<typeof windowCalls>> & {
  /**
   * A function, because the id of the session exists only once openPanel has made it.
   */
  state?(sessionId: string): Partial<WorkspaceState>;
  selectedNodeIds?: string[];
  onVevavi?: VevaviNode[];
  models?: ModelOption[];
  library?: Partial<MaterialLibraryState>;
};

/** Each has a conversation of its own: what is written outlives the panel. */
function openPanel(
  session: Partial<ActiveSession> = {},
  { state, selectedNodeIds = [], onVevavi = nodes, models, library, ...change }: PanelChange = {},
  bridge = new FakeAmbrelDesktop(),
) {
  conversations += 1;
  const id = `session-${conversations}`;
  // The change comes last, so a mock passed by a test replaces the default one and is also the one
  // that the returned panel exposes.
  const calls = { ...windowCalls(), ...change };
  const { sessions, providers } = sampleSnapshot();
  const tovin = { ...providers.tovin, models: models ?? providers.tovin.models };
  const listed = [
    { ...sessions[0]!, id },
    { ...sessions[0]!, id: 'other', title: 'Other' },
  ];
  // Built at each call, not once: it reads onVevavi at that moment, so a test can alter its array
  // in place and publish the result with update. The copy gives every snapshot an array of its
  // own. As shown is spread after id, a test can also reopen an earlier session or move to another
  // one.
  const snapshotWith = (shown: Partial<ActiveSession>) =>
    sampleSnapshot({
      nodes: [...onVevavi],
      session: { id, ...shown },
      sessions: listed,
      providers: { ...providers, tovin },
    });
  const replica = new HeldReplica(snapshotWith(session), state?.(id));
  // Agent and navigation are the same object, so a call is recorded by the same mock whichever
  // part the panel reaches it through. The cast is needed because only these three parts are
  // supplied.
  const parts = { agent: calls, navigation: calls, library: heldLibrary(library) } as unknown as WindowParts;
  const view = heldView({ selectedNodeIds });
  const page = renderPage(
    <InWindow replica={replica} view={view} parts={parts}>
      <AgentWorkspace />
    </InWindow>,
    { bridge },
  );
  // Looked up at each use, so that no element is held on to after a render has replaced it.
  const editor = () => page.container.querySelector<HTMLElement>('.composer__editor')!;
  return {
    ...calls,
    id,
    view,
    user: pageUser(),
    // Describes the session from scratch: messages or runs given at opening do not carry over and
    // must be repeated to stay. The second argument changes workspace state beside the snapshot,
    // such as the failures of a session.
    update: (shown: Partial<ActiveSession>, change?: Partial<WorkspaceState>) =>
      act(() => replica.change({ snapshot: snapshotWith(shown), ...change })),
    text: () => page.container.textContent,
    written: () => editor().textContent,
    unmount: page.unmount,
    error: () => replica.getState().error,
    // Replaces the whole text. Setting textContent fires no event by itself, so the input event is
    // sent by hand, and it must bubble to reach the listeners that React keeps at the root. The
    // async act also lets promises started by the handler settle before the test goes on.
    write: (text: string) =>
      act(async () => {
        editor().textContent = text;
        editor().dispatchEvent(new Event('input', { bubbles: true }));
      }),
    enter: (change: KeyboardEventInit = {}) =>
      act(async () => {
        // The change is spread last so that a test can add a modifier or isComposing. The event is
        // cancelable so that a handler's preventDefault takes effect, as with a real key press.
        const event = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true, ...change });
        editor().dispatchEvent(event);
      }),
    container: page.container,
  };
}

test('Enter sends the message with its cards; a selection goes along once', async () => {
  const panel = openPanel({}, { selectedNodeIds: ['b'] });
  await panel.write('Put it on @Ja');
  await panel.enter({ isComposing: true });
  await panel.enter();
  expect([panel.written(), panel.sendPrompt.mock.calls.length]).toEqual(['Put it on Jar ', 0]);
  // With Shift, Enter does not send: the single call expected below comes from the plain Enter
  // after it.
  await panel.enter({ shiftKey: true });
  await panel.enter();
  // The selected card comes first and the named one after it, giving b, a. Jar is therefore
  // second, and its mention is written as [^2]. The space left by the completion is trimmed.
  expect(panel.sendPrompt.mock.calls).toEqual([
    [{ prompt: 'Put it on [^2]', model: 'studio-4', selectedNodeIds: ['b', 'a'] }],
  ]);
  expect([panel.written(), panel.container.querySelector('.composer__references')]).toEqual(['', null]);
  await panel.write('Again');
  await panel.enter();
  // Nothing has changed the selection in between, yet b is not sent a second time.
  expect(panel.sendPrompt.mock.lastCall?.[0].selectedNodeIds).toEqual([]);
});

test('a half-written message comes back with its cards, but for those that nobody sees any longer', async () => {
  const panel = openPanel({}, { selectedNodeIds: ['b', 'a'] });
  await panel.write('Make it blue');
  panel.unmount();
  const folded = sampleNode({ id: 'g', kind: 'group', data: { title: 'Glass', collapsed: true } });
  // Jar moves into the collapsed group and is thereby hidden, while Cup stays in the open. Both
  // are still on the canvas, so being present is not enough to be sent along.
  const onVevavi = [folded, { ...nodes[0]!, groupId: 'g' }, nodes[1]!];
  // Takes the id of the first panel in order to find its draft. No selection is passed, so the b
  // that is sent can only come from what was kept.
  const next = openPanel({ id: panel.id }, { onVevavi });
  await next.enter();
  expect(next.sendPrompt.mock.lastCall?.[0]).toMatchObject({ prompt: 'Make it blue', selectedNodeIds: ['b'] });
});

test('a way to cards out of sight is offered while one of them is on the canvas', async () => {
  // A copy, since the loop below empties and refills the array in place.
  const onVevavi = [...nodes];
  const session = { messages: [said('user', 1, 'Two jars')] };
  const panel = openPanel(session, { onVevavi });
  await act(async () => panel.view.update({ unseenResults: { runId: 'run', nodeIds: ['a', 'b'], show() {} } }));
  const isOffered = () => panel.text()?.includes('Show on the canvas');
  const offered = [isOffered()];
  for (const left of [nodes.slice(1), [], nodes]) {
    // Must change this very array, because the snapshot is built from it at each update. A new
    // array would not be seen.
    onVevavi.splice(0, onVevavi.length, ...left);
    panel.update(session);
    offered.push(isOffered());
  }
  // In order: both cards there, only b, none, both again. One card is enough for the offer, and
  // losing all of them only hides it, so it returns with the cards.
  expect(offered).toEqual([true, true, false, true]);
});

test('what the agent has not heard when it is stopped comes back, before what was written since', async () => {
  const panel = openPanel({ runs: [run('running', 9)] });
  await panel.write('In blue');
  await panel.user.press('Stop');
  // The text returned by cancelRun goes first, then a blank line, then what stood in the editor,
  // so nothing typed meanwhile is overwritten.
  expect(panel.written()).toBe('And a film\n\nIn blue');
});

test('Enter completes a command, and sends one that is complete, which leaves the selection for a message', async () => {
  const panel = openPanel({}, { selectedNodeIds: ['b'] });
  // Only the beginning of a command, so Enter fills it up to "/help" and sends nothing.
  // "/sessions" below is already whole and goes out at the first Enter.
  await panel.write('/hel');
  await panel.enter();
  expect([panel.written(), panel.sendPrompt.mock.calls.length]).toEqual(['/help', 0]);
  await panel.write('/sessions');
  await panel.enter();
  expect(panel.sendPrompt.mock.lastCall?.[0].prompt).toBe('/sessions');
  await panel.write('Make it blue');
  await panel.enter();
  // The command before this message has not used up the selection, unlike a message, which takes
  // it along once.
  expect(panel.sendPrompt.mock.lastCall?.[0].selectedNodeIds).toEqual(['b']);
});

test('a message takes along the cards that it names and as many selected ones as there is room for', async () => {
  // More than fit in one message. The expected numbers show a limit of 40 cards: 45 selected less
  // 40 leaves the 5 that are reported as not sent.
  const many = Array.from({ length: 45 }, (_, index) => sampleNode({ id: `card-${index}` }));
  const selected = many.map(({ id }) => id);
  const panel = openPanel({}, { onVevavi: [...many, ...nodes], selectedNodeIds: selected });
  expect(panel.text()).toContain('and 5 more selected, not sent');
  await panel.write('Like @Ja');
  await panel.enter();
  // The named card takes one of the 40 places, so 39 selected ones remain and 45 less 39 leaves 6
  // behind.
  expect(panel.text()).toContain('and 6 more selected, not sent');
  await panel.enter();
  // It is the end of the selection that gives way, never the card named in the text. The order
  // stays selected first, named last.
  expect(panel.sendPrompt.mock.lastCall?.[0].selectedNodeIds).toEqual([...selected.slice(0, 39), 'a']);
});

test('a message goes without a card that has left the canvas, and says so', async () => {
  const onVevavi = [...nodes];
  const panel = openPanel({}, { onVevavi });
  await panel.write('Like @Ja');
  await panel.enter();
  // Takes Jar away after its mention was completed. The panel learns of it only through the update
  // that follows.
  onVevavi.shift();
  panel.update({});
  await panel.enter();
  // The mention falls back to the title in quotation marks, so the sentence still reads well, and
  // no id of a card that is gone is sent.
  expect(panel.sendPrompt.mock.lastCall?.[0]).toMatchObject({ prompt: 'Like “Jar”', selectedNodeIds: [] });
  const told = 'Jar is no longer on the canvas. The message was sent without it.';
  // Waited for, because the notice need not be there yet when the Enter has been handled.
  await vi.waitFor(() => expect(panel.error()).toBe(told));
});

test('a skill chosen in the library waits in the composer for its task, and undo brings back what stood there', async () => {
  const bridge = new FakeAmbrelDesktop();
  const skill = { id: 'cut', name: 'cut', description: '', source: 'custom', locationLabel: '' } as const;
  const capabilities = { skills: [skill], featuredSkills: [], skillPackage: { updating: false } };
  // Has to be set before the panel opens with this bridge. The answer carries the id of the
  // session that asked, so it fits whichever id openPanel makes up.
  bridge.answer('getWorkspaceCapabilities', async (sessionId) => ({ ...capabilities, sessionId }) as never);
  const panel = openPanel({}, {}, bridge);
  await panel.write('Go on');
  await panel.user.press('Open Skills');
  await panel.user.press('Use Skill: cut');
  // The skill takes the place of the text instead of being added to it, which is why undo has
  // something to bring back.
  expect(panel.written()).toBe('cut ');
  // The library stays in the document after the choice and is merely made inert, so looking for
  // its absence would fail.
  expect(panel.container.querySelector('.skill-library')?.closest('[inert]')).toBeTruthy();
  await act(async () => {
    const undo = new KeyboardEvent('keydown', { key: 'z', ctrlKey: true, bubbles: true, cancelable: true });
    panel.container.querySelector('[role=textbox]')?.dispatchEvent(undo);
  });
  // One undo reverts the whole replacement: the skill goes and the former text returns together.
  expect(panel.written()).toBe('Go on');
});

test('a message that fails comes back, also before the next one, unless it is in the conversation', async () => {
  let fail = (_sent: boolean) => {};
  // Leaves every send pending until the test decides. Each call puts its own resolver into fail,
  // so fail always settles the latest send.
  const sendPrompt = vi.fn(() => new Promise<boolean>((resolve) => (fail = resolve)));
  const panel = openPanel({}, { sendPrompt });
  const send = async (text: string) => {
    await panel.write(text);
    await panel.enter();
    // The editor is emptied before the outcome is known, so what a failure returns is really put
    // back and not just left standing.
    expect(panel.written()).toBe('');
  };
  await send('Never lost');
  await act(async () => fail(false));
  expect(panel.written()).toBe('Never lost');

  await send('Stored');
  // The message turns up in the conversation before the send reports false. Putting it back then
  // would invite the user to send it twice.
  panel.update({ messages: [said('user', 0, 'Stored')] });
  await act(async () => fail(false));
  expect(panel.written()).toBe('');

  await send('First');
  await panel.write('Second');
  await act(async () => fail(false));
  // The failed text goes before the newer one with a blank line between them, which keeps the
  // order of writing and loses neither.
  expect(panel.written()).toBe('First\n\nSecond');
});

test('a message that nobody has heard of when the window closed is there again, but not one that was stored', async () => {
  const panel = openPanel();
  // The same time is used for the kept texts and for the stored message. Only the text then tells
  // the two kept ones apart, and "Stored" alone has its counterpart in the conversation.
  const sentAt = new Date(0).toISOString();
  const left = (text: string) => ({ id: text, text, sentAt, draft: { text, caret: 0, attachments: [] } });
  // The key holds the id of the session opened below. The texts must be kept before that panel
  // opens, as it takes them up when it starts.
  keptTexts.keep('sent:another', [left('Stored'), left('Lost')]);
  panel.unmount();
  const next = openPanel({ id: 'another', messages: [{ ...said('user', 0, 'Stored'), createdAt: sentAt }] });
  expect(next.written()).toBe('Lost');
  // The record is cleared once it has been dealt with, or "Lost" would return again at every
  // opening.
  expect(keptTexts.read('sent:another')).toBeUndefined();
});

/**
 * Marks the session itself as busy. The set needs the generated id, hence the function.
 */
const busy: PanelChange = { state: (id) => ({ busySessionIds: new Set([id]) }) };
const poor: PanelChange = {
  state: () => ({ authSnapshot: { ...sampleAuth, account: { ...sampleAuth.account!, powerBalanceAmount: 0 } } }),
};

// Each row gives a name, the session, the panel's circumstances, the text and the number of sends
// expected. Two rows share the busy state and differ only in the run: with a running one the
// message still goes through, without it the text has to wait.
test.each<[string, Partial<ActiveSession>, PanelChange, string, number]>([
  ['an empty message', {}, {}, '  ', 0],
  ['during a command', {}, busy, 'Hello', 0],
  ['to a run that works', { runs: [run('running', 9)] }, busy, 'Hello', 1],
  ['without points', {}, poor, 'Hello', 0],
  ['before the library is read', {}, { library: { libraryOpen: true } }, 'Hello', 0],
])('%s: sent %#', async (_name, session, props, text, times) => {
  const panel = openPanel(session, props);
  await panel.write(text);
  await panel.enter();
  expect(panel.sendPrompt).toHaveBeenCalledTimes(times);
  // A text that was not sent stays exactly as typed, even the two spaces of the first row. Only a
  // send empties the editor.
  expect(panel.written()).toBe(times ? '' : text);
});

test('while the agent asks for one thing after the other, its whole task can be stopped', async () => {
  // The run is waiting and not running, but Stop must still be there, or the only way out would be
  // to answer each question in turn.
  const panel = openPanel({ runs: [run('waiting_approval', 9, { approval: approvals[0] })] });
  expect(panel.text()).toContain('Waiting for your answer');
  await panel.user.press('Stop');
  expect(panel.cancelRun).toHaveBeenCalledExactlyOnceWith('run-1');
});

test('a question is answered once, and can be answered again after a refusal', async () => {
  let settle = () => {};
  const respondApproval = vi.fn(() => new Promise<void>((resolve) => (settle = resolve)));
  const asking: AgentRun = run('waiting_approval', 9, { approval: approvals[0] });
  const panel = openPanel({ runs: [asking] }, { respondApproval });
  const allow = panel.user.button('Just this once');
  // Both clicks fall into one act, so the second can arrive before the disabled button has been
  // rendered. The single call expected shows that the guard does not depend on that render.
  await act(async () => {
    allow.click();
    allow.click();
  });
  // The revision goes along with the decision, so the answer names the state of the question that
  // it was given to.
  expect(respondApproval.mock.calls).toEqual([
    [{ runId: 'run-1', approvalId: approvals[0]?.id, expectedRevision: 1, decision: 'allow_once' }],
  ]);
  expect((allow as HTMLButtonElement).disabled).toBe(true);
  // The call has ended but the replica still holds the question, which is how a refusal looks from
  // here. The buttons must work again, and the other answer makes the second call.
  await act(async () => settle());
  await panel.user.press('Not now');
  expect(respondApproval).toHaveBeenCalledTimes(2);
});

test('a question stands below the message for which it is asked, and above what was written since', () => {
  // A larger number lies further back: the fox at 21, this run at 20, its call at 19, the owl at
  // 9. The question therefore belongs between the two messages.
  const asking = run('waiting_approval', 20, { approval: approvals[0] });
  // The id repeats the toolCallId of the approval, which ties the question to this entry of the
  // timeline.
  const call = done(19, 0, { id: `tool:${approvals[0]?.toolCallId}`, status: 'running', toolName: 'ambrel_cli' });
  const messages = [said('user', 21, 'Draw a fox'), said('user', 9, 'Draw an owl')];
  const text = openPanel({ runs: [asking], agentActivity: [call], messages }).text() ?? '';
  const places = ['Draw a fox', 'Just this once', 'Draw an owl'].map((words) => text.indexOf(words));
  expect(places).toEqual(places.toSorted((one, other) => one - other));
  // Needed beside the sorted order, since indexOf gives -1 for words that are not found and -1
  // would sort first. With the first place at 0 or more, the order proves that the others were
  // found too.
  expect(places[0]).toBeGreaterThanOrEqual(0);
});

test('a plan can be answered in words, which come back when they do not arrive', async () => {
  const request = approval({ capability: 'agent.request_user_interaction', input: plan });
  const waiting = { runs: [run('waiting_approval', 9, { approval: request })] };
  const panel = openPanel(waiting, { selectedNodeIds: ['b'] });
  // Opens one of the plan's choices. The ×4 picked next must reach the answer as the value "4" of
  // pour.batch, although the answer itself is given in words.
  await panel.user.press('Count');
  await panel.user.press('×4');
  // Only the first answer fails, and it does so without rejecting: the call resolves, and the
  // failure appears in the workspace state under the id of the session. The run is passed again so
  // that the question stays open.
  panel.respondApproval.mockImplementationOnce(async () => {
    const failure = done(0, 0, { kind: 'system', status: 'failed' });
    panel.update(waiting, { transientAgentFailures: new Map([[panel.id, failure]]) });
  });
  await panel.write('Without steam');
  await panel.enter();
  // While a plan waits, the text answers it and does not go out as a message of its own.
  expect(panel.sendPrompt).not.toHaveBeenCalled();
  // The answer has a field for text but none for cards, so the selected card is added on a new
  // line with its title and id. What had been chosen in the form goes along in values.
  expect(panel.respondApproval).toHaveBeenCalledWith(
    expect.objectContaining({
      decision: 'allow_once',
      interactionResponse: {
        source: 'message',
        message: 'Without steam\n“Cup” (b)',
        values: expect.objectContaining({ 'pour.batch': '4' }),
      },
    }),
  );
  expect(panel.written()).toBe('Without steam');
  // A command is none.
  await panel.write('/fork ');
  await panel.enter();
  expect(panel.sendPrompt.mock.lastCall?.[0]).toMatchObject({ prompt: '/fork' });
  // Still the one answer from before: a command goes to sendPrompt even while the plan is open.
  expect(panel.respondApproval).toHaveBeenCalledTimes(1);
  // Or it can be given up, without a word.
  await panel.user.press('Not now');
  expect(panel.respondApproval).toHaveBeenLastCalledWith(expect.objectContaining({ decision: 'deny' }));
  // What was chosen is kept as long as the question stands.
  const isKept = () => keptTexts.read(`plan:${request.id}`) !== undefined;
  // The denial alone does not clear the choices, because the run in the replica is still waiting
  // with the same request.
  expect(isKept()).toBe(true);
  // This run no longer carries the approval, so the question is gone and the kept choices go with
  // it.
  panel.update({ runs: [run('running', 9)] });
  expect(isKept()).toBe(false);
});

test('a plan that was stopped, or answered in words, is not called submitted', () => {
  // All three entries below share this input, so their different labels can come only from status,
  // output and error.
  const asked = { kind: 'tool', toolName: 'request_user_interaction', input: JSON.stringify(plan) } as const;
  const error = { category: 'cancelled', source: 'tool' } as const;
  const inWords = { source: 'message', message: 'Draw an owl', values: {} };
  const panel = openPanel({
    agentActivity: [
      done(9, 1, { ...asked, status: 'completed' }),
      done(7, 1, { ...asked, status: 'completed', output: JSON.stringify(inWords) }),
      done(5, 1, { ...asked, status: 'failed', error }),
    ],
  });
  const states = [...panel.container.querySelectorAll('.decision__context')].map(({ textContent }) => textContent);
  // The first is completed with no answer in words, the second has an output whose source is
  // "message", and the third failed with the category "cancelled". Completed alone is thus not
  // enough to be called submitted.
  expect(states).toEqual(['Workflow submitted', 'Answered in words', 'Workflow cancelled']);
});

test('a conversation that was begun in another language has its own name, and the usual one in this language', async () => {
  // This is the usual title in Chinese, so it is recognised and shown in English. The title set
  // further down was chosen for this conversation and stays as written.
  const panel = openPanel({ title: '素材库 Agent' });
  expect(panel.container.querySelector('.session-selector')?.textContent).toBe('Material library Agent');
  panel.update({ title: '春天的茶' });
  expect(panel.container.querySelector('.session-selector')?.textContent).toBe('春天的茶');
});

test('a new conversation is written beside the shown one, and both drafts stay', async () => {
  const used = { messages: [said('user', 9, 'Hello'), said('assistant', 8, 'Good day')] };
  const panel = openPanel(used);
  await panel.write('Half a thought');
  await panel.user.press('New conversation');
  // The replica still holds the old session here. The panel alone has switched to an empty
  // conversation, with an editor of its own.
  expect([panel.written(), panel.text().includes('Good day')]).toEqual(['', false]);
  await panel.write('Something else');
  // By now this is the name of what is shown, too: the press opens the list.
  await panel.user.press('New conversation');
  await panel.user.press('Three places');
  // Going back needs no selectAgentSession, because the conversation picked from the list is the
  // one that the replica has held all along.
  expect([panel.written(), panel.selectAgentSession.mock.calls.length]).toEqual(['Half a thought', 0]);

  await act(async () => {
    // The shortcut is heard on the window, so it works without focus in the editor. It returns to
    // the draft begun earlier and does not start an empty one.
    window.dispatchEvent(new KeyboardEvent('keydown', { key: 'N', ctrlKey: true, cancelable: true }));
  });
  expect(panel.written()).toBe('Something else');
  // A look at another canvas changes nothing here.
  panel.update({ id: 'elsewhere', vevaviId: 'vevavi-elsewhere' });
  expect(panel.written()).toBe('');
  // The unsent new conversation belongs to its canvas: the other one showed an empty editor, and
  // coming back finds the draft again.
  panel.update(used);
  expect(panel.written()).toBe('Something else');
  await panel.enter();
  // newSession is what separates this from a message to the shown conversation, which would
  // otherwise receive it.
  expect(panel.sendPrompt.mock.lastCall?.[0]).toMatchObject({ prompt: 'Something else', newSession: 'vevavi' });
  // The created session arrives under an id of its own. The panel must now leave the draft and
  // follow it, with an empty editor.
  panel.update({ id: 'created', messages: [said('user', 0, 'Something else')] });
  expect([panel.written(), panel.text().includes('Good day')]).toEqual(['', false]);
  // Such as by "/resume".
  panel.update(used);
  expect([panel.written(), panel.text().includes('Good day')]).toEqual(['Half a thought', true]);
});

test('the model chosen for a new conversation stays when the shown one ends its task meanwhile', async () => {
  // Two are needed, so that the chosen studio-5 can be told from the studio-4 that is set at
  // first.
  const models = [
    { id: 'studio-4', label: 'Studio 4' },
    { id: 'studio-5', label: 'Studio 5' },
  ];
  const panel = openPanel({ runs: [run('running', 9)] }, { models });
  await panel.user.press('New conversation');
  await panel.user.press('Model: Studio 4');
  await panel.user.press('Studio 5');
  // The change concerns the conversation in the background. It must not set the model of the draft
  // back to that of the session.
  panel.update({ runs: [run('completed', 9)] });
  await panel.write('Begin');
  await panel.enter();
  expect(panel.sendPrompt.mock.lastCall?.[0]).toMatchObject({ model: 'studio-5', newSession: 'vevavi' });
});

test('the list of conversations stays open when a task ends, and the choice of a model does not', async () => {
  const panel = openPanel({ title: 'Jars', runs: [run('waiting_approval', 9)] });
  // Reads the text of every control that is expanded, so an empty list means that nothing is open.
  const lists = () =>
    [...panel.container.querySelectorAll('[aria-expanded=true]')].map(({ textContent }) => textContent);
  await panel.user.press('Jars');
  // The title is given again because an update does not keep it, and the list is recognised by it.
  panel.update({ title: 'Jars', runs: [run('completed', 9)] });
  expect(lists()).toEqual(['Jars']);
  await panel.user.press('Model: Studio 4');
  expect(lists()).toEqual(['Studio 4']);
  // A run that starts closes the choice of a model, whereas the list of conversations above
  // outlasted a change of its run.
  panel.update({ title: 'Jars', runs: [run('running', 9)] });
  expect(lists()).toEqual([]);
});

test('of work for a single card only its question is shown, and of a broken record nothing', () => {
  // Both runs are bound to a card. This one just works and shows no strip, while the next asks for
  // approval and must appear.
  const bound = run('running', 9, { vevaviNodeId: 'a' });
  const asking = run('waiting_approval', 9, { id: 'run-2', vevaviNodeId: 'a', approval: approvals[0] });
  // Broken in three ways together with the changes below: its input is an object where text is
  // expected, it belongs to no run, and its time is not a date.
  const broken = done(5, 1, { kind: 'tool', status: 'denied', input: { not: 'text' } as never });
  // Keeps errors logged for the broken record out of the test output.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const panel = openPanel({
    runs: [bound, asking],
    agentActivity: [{ ...broken, runId: undefined, createdAt: 'x' }],
    messages: [said('assistant', 3, 'Still here')],
  });
  expect(panel.container.querySelector('.run-strip')).toBeNull();
  // Its card has no room for one, and the agent would wait for ever.
  expect(panel.container.querySelectorAll('.decision')).toHaveLength(1);
  // The broken entry may drop out, but it must not take the rest of the conversation with it.
  expect(panel.text()).toContain('Still here');
});

test('a message that came to nothing is sent again at a press; one after which something was done is not', async () => {
  const messages = [said('user', 9, 'Add a card')];
  // The failure is the only activity of the run, so nothing was done yet and a repeat cannot do
  // anything twice.
  const failure = done(8, 0, { kind: 'system', status: 'failed' });
  const panel = openPanel({ messages, runs: [run('failed', 9)], agentActivity: [failure] });
  await panel.user.press('Try again');
  expect(panel.retryRun.mock.calls).toEqual([['run-1']]);
  // The same failure, now preceded by a tool call. Even one that only reads takes the offer away.
  await panel.update({
    messages,
    runs: [run('failed', 9)],
    agentActivity: [done(8, 0, { toolName: 'read' }), failure],
  });
  expect(panel.text()).not.toContain('Try again');
  // A newer message and run have followed, so the failed one is no longer the last and repeating
  // it would be out of place.
  await panel.update({
    messages: [...messages, said('user', 1, 'Hello')],
    runs: [run('running', 1), run('failed', 9)],
  });
  expect(panel.text()).not.toContain('Try again');
});
