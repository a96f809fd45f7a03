// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { AuthSnapshot } from '../../../shared/contracts/authentication.js';
import type { AgentActivityRuntimeEvent, RuntimeFailure } from '../../../shared/contracts/runtime-messages.js';
import { FakeAmbrelDesktop, sampleAuth } from '../../testing/fake-ambrel-desktop.js';
import { sampleSnapshot } from '../../testing/sample-snapshot.js';
import { translate } from '../locale/translate.js';
import { SnapshotReplica } from './snapshot-replica.js';

/**
 * The clock of the replica stands still at this time, so `snapshotReceivedAt` can be compared
 * exactly; activities lie as many milliseconds after it as their sequence number.
 */
const started = Date.UTC(2030, 0, 1);
const failure = (category: RuntimeFailure['error']['category']): RuntimeFailure => ({
  diagnostic: category,
  error: { category, source: 'system' },
});

/**
 * What a test has opened, in order. It is ended in reverse, so that the replica lets go of the
 * bridge before the desktop is uninstalled.
 */
const ends: (() => void)[] = [];
function startReplica(desktop: FakeAmbrelDesktop) {
  ends.push(desktop.install());
  const replica = new SnapshotReplica({
    bridge: desktop.bridge,
    // Leaves the error out and translates the fallback key alone, so an expected text shows which
    // key the replica chose, not what the failure said.
    errorMessage: (_error, fallbackKey) => translate('en-US', fallbackKey),
    now: () => started,
  });
  ends.push(replica.start());
  return replica;
}

/**
 * Frame callbacks run in the order in which they were requested, so the replica has published by
 * then if its own request came first.
 */
const frame = () => new Promise(requestAnimationFrame);
/**
 * The timeout lets the answers that are under way come in, such as that of `bootstrap`; the frame
 * after it lets the replica publish what they brought.
 */
const settled = async () => {
  await new Promise((resolve) => setTimeout(resolve));
  await frame();
};
const bootstraps = (desktop: FakeAmbrelDesktop) => desktop.commands.filter(({ type }) => type === 'bootstrap').length;

/**
 * Names the number just before its own as the previous one, so a test makes a gap by leaving
 * numbers out: 5 after 1 says that it follows 4.
 */
function activity(sequence: number, content: string): AgentActivityRuntimeEvent {
  const at = new Date(started + sequence).toISOString();
  return {
    type: 'agent.activity',
    sessionId: 'session-1',
    runId: 'run-1',
    sequence,
    previousSequence: sequence - 1,
    activity: { id: `a${sequence}`, kind: 'assistant', status: 'completed', content, createdAt: at, updatedAt: at },
  };
}
const contents = (snapshot?: AppSnapshot) => snapshot?.activeSession?.agentActivity.map(({ content }) => content);

beforeEach(() => void vi.useRealTimers());
afterEach(() => {
  for (const end of ends.splice(0).reverse()) end();
});

test('events before the first snapshot are dropped, later ones applied in order and published once a frame', async () => {
  const desktop = new FakeAmbrelDesktop();
  // Never answers, so the only whole snapshot is the one that is pushed below.
  desktop.answerCommand('bootstrap', () => new Promise(() => {}));
  const replica = startReplica(desktop);
  desktop.push(activity(1, 'too early'));
  desktop.push({ type: 'snapshot.changed', snapshot: sampleSnapshot() });
  const heard = vi.fn();
  replica.subscribe(heard);
  // Number 1 once more: the early one left no trace, neither its content nor a cursor that would
  // make this one look old.
  desktop.push(activity(1, 'one'));
  desktop.push(activity(2, 'two'));
  // The events are applied by now, but `getState` answers what was published last, and the frame
  // has not come yet.
  expect(replica.getState().snapshot).toBeUndefined();
  await frame();
  expect(heard).toHaveBeenCalledOnce();
  expect(contents(replica.getState().snapshot)).toEqual(['one', 'two']);
  expect(replica.getState().snapshotReceivedAt).toBe(started);
  expect(replica.activeSessionId.current).toBe('session-1');
});

test('what preceded an answer is there when the command resolves', async () => {
  const desktop = new FakeAmbrelDesktop();
  const replica = startReplica(desktop);
  await settled();
  // The event arrives while the command is still being answered. No frame is awaited after it, so
  // only the publishing at the end of the command can have shown it.
  desktop.answerCommand('vevavi.undo', () => desktop.push(activity(1, 'before the answer')));
  await replica.invoke({ type: 'vevavi.undo', sessionId: 'session-1' });
  expect(contents(replica.getState().snapshot)).toEqual(['before the answer']);
});

test('a change of the canvas waits for the conversation that is being opened, and names it', async () => {
  const desktop = new FakeAmbrelDesktop();
  const replica = startReplica(desktop);
  await settled();
  let open = () => {};
  // Holds the opening until `open` is called, so that the second command is sent off in the middle
  // of it.
  desktop.answerCommand('session.setActive', () => new Promise<void>((resolve) => (open = resolve)));
  const opened = replica.invoke({ type: 'session.setActive', sessionId: 'session-2' });
  const undone = replica.invoke({ type: 'vevavi.undo', sessionId: 'session-1' });
  await settled();
  // The undo has been invoked but has not left: the last command that the desktop has seen is
  // still the opening.
  expect(desktop.commands.at(-1)?.type).toBe('session.setActive');
  // The new conversation is there before the opening resolves. The waiting undo reads its name
  // from the state afterwards, and as the canvas is still the same, session-1 becomes session-2.
  desktop.push({ type: 'snapshot.changed', snapshot: sampleSnapshot({ session: { id: 'session-2' } }) });
  open();
  await Promise.all([opened, undone]);
  expect(desktop.commands.at(-1)).toEqual({ type: 'vevavi.undo', sessionId: 'session-2' });
});

test('who opens another canvas and goes on at once means that one', async () => {
  const desktop = new FakeAmbrelDesktop();
  const replica = startReplica(desktop);
  await settled();
  let open = () => {};
  desktop.answerCommand('vevavi.setActive', () => new Promise<void>((resolve) => (open = resolve)));
  const opened = replica.invoke({ type: 'vevavi.setActive', vevaviId: 'vevavi-2' });
  // Set within `invoke` itself, before anything is awaited, so a command that follows in the same
  // turn already finds it.
  expect(replica.opening).toBeDefined();
  open();
  await opened;
  // `opening` is cleared in a callback on the same promise, so the test gives it a turn before it
  // looks.
  await settled();
  expect(replica.opening).toBeUndefined();
});

test('several gaps cost one fresh snapshot, which takes back nothing that was shown', async () => {
  const desktop = new FakeAmbrelDesktop();
  const replica = startReplica(desktop);
  await settled();
  desktop.push(activity(1, 'shown'));
  // The cursor stands at 1 and these claim to follow 4, 6 and 8. None of them is applied; each
  // asks for a fresh snapshot.
  for (const sequence of [5, 7, 9]) desktop.push(activity(sequence, 'after a gap'));
  await settled();
  // One from the start and one for all three gaps.
  expect(bootstraps(desktop)).toBe(2);
  expect(contents(replica.getState().snapshot)).toEqual(['shown']);
  // The larger of the two cursors is kept, so an older answer cannot set it back and let shown
  // events in again.
  expect(replica.getState().snapshot?.activeSession?.agentActivityCursor).toBe(1);
  expect(replica.getState().error).toBeNull();

  // From here on the refresh fails as well: that is said in the window, and what was shown stays.
  desktop.answerCommand('bootstrap', () => {
    throw failure('unknown');
  });
  desktop.push(activity(5, 'after a gap'));
  await settled();
  expect(replica.getState().error).toBe('Refreshing the Agent Activity state failed');
  expect(contents(replica.getState().snapshot)).toEqual(['shown']);
});

test('a failed command is shown where it belongs and reported', async () => {
  const desktop = new FakeAmbrelDesktop();
  const replica = startReplica(desktop);
  await settled();
  desktop.answerCommand('agent.run', () => {
    throw failure('rate_limited');
  });
  const run = { type: 'agent.run', sessionId: 'session-1', prompt: 'secret' } as const;
  const failureTarget = { kind: 'agent-transcript', sessionId: 'session-1' } as const;
  // Stands for a caller that names the conversation before the command has opened it. The failure
  // has to put back the one of the snapshot.
  replica.activeSessionId.current = 'session-ahead';
  expect(await replica.invoke(run, { failureTarget })).toBeUndefined();
  // With the transcript as its target the failure becomes an entry of that conversation, and the
  // window's own error stays empty.
  expect(replica.getState().error).toBeNull();
  expect(replica.getState().transientAgentFailures.get('session-1')).toMatchObject({
    id: 'renderer-command-failure:1',
    kind: 'system',
    error: { category: 'rate_limited' },
  });
  expect(replica.activeSessionId.current).toBe('session-1');
  expect(desktop.calls.findLast(({ method }) => method === 'trackTelemetryEvent')?.arguments).toMatchObject([
    'runtime.command.fail',
    { command_type: 'agent.run', failure_category: 'rate_limited' },
  ]);

  // The same failure without a target goes to the window. The entry in the transcript stays
  // meanwhile, as only a command with that target clears it.
  await replica.invoke(run);
  expect(replica.getState().error).toBe('The operation failed');
  // This one succeeds. Both are cleared as it is sent: the error by any command, the entry because
  // the target names its conversation.
  await replica.invoke({ type: 'vevavi.undo', sessionId: 'session-1' }, { failureTarget });
  expect(replica.getState().error).toBeNull();
  expect(replica.getState().transientAgentFailures.size).toBe(0);
});

test('a failure that a run shows at its card is not said again by the window', async () => {
  const desktop = new FakeAmbrelDesktop();
  const replica = startReplica(desktop);
  await settled();
  // Pushes a whole snapshot in which exactly these runs have failed at the card.
  const withFailedRuns = (...ids: string[]) => {
    const snapshot = sampleSnapshot();
    snapshot.activeSession!.runs = ids.map((id) => ({ id, status: 'failed', vevaviNodeId: 'card' }) as AgentRun);
    desktop.push({ type: 'snapshot.changed', snapshot });
  };
  const generate = () =>
    replica.invoke(
      { type: 'vevavi.undo', sessionId: 'session-1' },
      { failureTarget: { kind: 'card', nodeId: 'card' } },
    );
  // The failed run arrives before the command is refused. The first time it is new compared with
  // the snapshot at the start of the command, so the card already tells of it.
  desktop.answerCommand('vevavi.undo', () => {
    withFailedRuns('run-1');
    throw failure('rate_limited');
  });
  await generate();
  expect(replica.getState().error).toBeNull();
  // Refused before a run began: the one that is there tells of something else.
  await generate();
  // This time run-1 was there before the command began, so it explains nothing, and the window has
  // to speak.
  expect(replica.getState().error).toBe('The operation failed');
});

/**
 * The replica knows a crash by the code in `detail`, not by the category or the diagnostic text.
 */
const crashed: RuntimeFailure = {
  diagnostic: 'Agent Runtime exited (3)',
  error: { category: 'unknown', source: 'system', detail: { code: 'agent_runtime_exited' } },
};

// The last column is what the window shows when the command has ended but the refresh has not
// answered. After a crash the running task is set to queued on the spot, and with that its failure
// entry goes; otherwise both wait for the fresh snapshot.
test.each([
  ['after an unknown failure', failure('unknown'), { status: 'running', failures: 1 }],
  ['after a crash, at once', crashed, { status: 'queued', failures: 0 }],
])('an interrupted task is looked up again, and waits to be resumed: %s', async (_, reason, untilThen) => {
  const desktop = new FakeAmbrelDesktop();
  const withRun = (status: AgentRun['status']) => {
    const snapshot = sampleSnapshot();
    snapshot.activeSession!.runs = [{ id: 'run-1', status } as AgentRun];
    return snapshot;
  };
  desktop.answerCommand('bootstrap', async () => withRun('running'));
  const replica = startReplica(desktop);
  await settled();
  let crash = (_failure: RuntimeFailure) => {};
  desktop.answerCommand('agent.run', () => new Promise((_, reject) => (crash = reject)));
  const run = { type: 'agent.run', sessionId: 'session-1', prompt: 'A board' } as const;
  const ended = replica.invoke(run, { failureTarget: { kind: 'agent-transcript', sessionId: 'session-1' } });
  // Replaced only after the start, so the first snapshot says running and the one that the failure
  // asks for says queued.
  desktop.answerCommand('bootstrap', async () => withRun('queued'));
  crash(reason);
  await ended;
  expect(replica.getState().snapshot?.activeSession?.runs[0]?.status).toBe(untilThen.status);
  expect(replica.getState().transientAgentFailures.size).toBe(untilThen.failures);
  // Now the refresh has come in. The step from running to queued counts as interrupted, not
  // failed, so the entry is gone in both cases.
  await settled();
  expect(replica.getState().snapshot?.activeSession?.runs[0]?.status).toBe('queued');
  expect(replica.getState().transientAgentFailures.size).toBe(0);
});

test('a crash during the work for a card is looked into, without waiting for what the user does next', async () => {
  const desktop = new FakeAmbrelDesktop();
  const replica = startReplica(desktop);
  await settled();
  desktop.answerCommand('vevavi.directGenerateImage', async () => {
    throw crashed;
  });
  // The run is known only to the answer of the refresh. Finding it at the end proves that the
  // crash asked for one, though the target is a card and no other command follows.
  const after = sampleSnapshot();
  after.activeSession!.runs = [{ id: 'run-1', status: 'running', vevaviNodeId: 'node-1' } as AgentRun];
  desktop.answerCommand('bootstrap', async () => after);
  const wish = { modelId: 'z-image', prompt: 'A boat', parameters: {}, sourceNodeIds: ['node-1'] };
  const command = { type: 'vevavi.directGenerateImage', sessionId: 'session-1', ...wish } as const;
  await replica.invoke(command, { failureTarget: { kind: 'card', nodeId: 'node-1' } });
  await settled();
  expect(replica.getState().snapshot?.activeSession?.runs).toMatchObject([{ id: 'run-1', status: 'running' }]);
});

test('conversations are busy while they work and unread when they end unseen', async () => {
  const agentRun = { id: 'run-1', status: 'running' } as AgentRun;
  const withStatus = (status: 'running' | 'completed', runs: AgentRun[]) => {
    const snapshot = sampleSnapshot({ session: { runs } });
    const [open] = snapshot.sessions;
    // Adds a second conversation that is not open and so has no `runs`, only a status.
    return { ...snapshot, sessions: [...snapshot.sessions, { ...open!, id: 'session-2', status }] };
  };
  const desktop = new FakeAmbrelDesktop({ snapshot: withStatus('running', [agentRun]) });
  const replica = startReplica(desktop);
  await settled();
  // session-2 says that it is running but had no mark, and a status alone does not set one.
  expect([...replica.getState().busySessionIds]).toEqual(['session-1']);

  // With a mark, the status is enough to keep it. The run of session-1 now belongs to a card, so
  // that conversation loses its own.
  replica.setBusySessionIds((busy) => new Set([...busy, 'session-2']));
  desktop.push({
    type: 'snapshot.changed',
    snapshot: withStatus('running', [{ ...agentRun, vevaviNodeId: 'node-1' }]),
  });
  await frame();
  expect([...replica.getState().busySessionIds]).toEqual(['session-2']);

  // session-2 goes from running to completed while session-1 is open, so nobody has seen it end.
  desktop.push({ type: 'snapshot.changed', snapshot: withStatus('completed', []) });
  await frame();
  expect(replica.getState().busySessionIds.size).toBe(0);
  expect([...replica.getState().unreadCompletedSessionIds]).toEqual(['session-2']);

  // The mark is taken away by `activeSessionId` alone; the open session in this snapshot is still
  // the old one.
  const opened = { ...withStatus('completed', []), activeSessionId: 'session-2' };
  desktop.push({ type: 'snapshot.changed', snapshot: opened });
  await frame();
  expect(replica.getState().unreadCompletedSessionIds.size).toBe(0);
});

test('a pushed account beats the first read, and an empty balance is read again on focus', async () => {
  const withBalance = (powerBalanceAmount: number): AuthSnapshot => ({
    ...sampleAuth,
    account: { ...sampleAuth.account!, powerBalanceAmount },
  });
  const desktop = new FakeAmbrelDesktop({ auth: withBalance(12) });
  const replica = startReplica(desktop);
  // Arrives before the first read has answered, so the 12 of that read is thrown away.
  desktop.pushAuth(withBalance(0));
  desktop.answer('getAuthSnapshot', async () => withBalance(12));
  await settled();
  expect(replica.getState().authSnapshot.account?.powerBalanceAmount).toBe(0);
  const refreshes = () => desktop.calls.filter(({ method }) => method === 'refreshAccount').length;
  window.dispatchEvent(new Event('focus'));
  expect(refreshes()).toBe(1);
  desktop.pushAuth(withBalance(12));
  window.dispatchEvent(new Event('focus'));
  // Still the one refresh from before: with points left, coming back to the window asks for
  // nothing.
  expect(refreshes()).toBe(1);
});

test('without a bridge the window says how to start the application', () => {
  const replica = new SnapshotReplica({
    errorMessage: (_error, fallbackKey) => translate('en-US', fallbackKey),
    now: Date.now,
  });
  // Nothing is subscribed to or sent here, and the error is published at once, so no frame has to
  // be awaited.
  replica.start();
  expect(replica.getState().error).toMatch(/Ambrel Desktop/);
});
