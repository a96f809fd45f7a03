/*
 * Checks against the fixture's database which tool call a durable task item leaves in its run,
 * which reports are refused and how a failed run is recovered. openRun starts one run and returns
 * helpers that share a binding and a snapshot, so a test passes just the members that matter to
 * it. Run states are set by plain SQL, which changes a run while its tool calls stay as they were.
 * The order of calls inside a test matters, because later calls meet the rows that earlier ones
 * wrote.
 */
import { describe, expect, it } from 'vitest';
import type { AgentRunStatus } from '../../../../shared/contracts/agent-execution.js';
import { openAgentRunEndings } from '../../../testing/agent-run-endings-fixture.js';
import type { DurableTaskProjectionBinding, DurableTaskStepSnapshot } from './durable-task-projection.js';

/**
 * The helpers close over one run and one binding, so repeated calls of show meet the same tool
 * call unless the second argument changes the identity.
 */
function openRun(status?: AgentRunStatus) {
  const opened = openAgentRunEndings();
  const { sessionId, taskProjections, database } = opened;
  const runId = opened.startRun({ status });
  const binding: DurableTaskProjectionBinding = {
    agentRunId: runId,
    sessionId,
    toolCallId: 'call',
    capability: 'vevavi.inspect',
    kind: 'read',
    durableTaskId: 'task',
    durableTaskItemId: 'item',
    input: { a: 1, b: 2 },
  };
  // Progress is rounded when it is shown, so the 40.4 given here is expected as 40 below.
  const step: DurableTaskStepSnapshot = {
    itemId: 'item',
    status: 'running',
    attempt: 1,
    maxAttempts: 2,
    progress: 40.4,
  };
  return {
    ...opened,
    runId,
    show: (snapshot: Partial<DurableTaskStepSnapshot> = {}, bound: Partial<DurableTaskProjectionBinding> = {}) =>
      taskProjections.projectDurableTaskAgentToolCall({ ...binding, ...bound }, { ...step, ...snapshot }),
    recover: (snapshot: Partial<DurableTaskStepSnapshot> = {}, detail = 'Recovered') =>
      taskProjections.recoverFailedRunCompletedDurableTask(binding, { ...step, ...snapshot }, detail),
    // There is no WHERE clause, so every run in the database takes the new state. Tool calls are
    // not touched, which is how a running call can end up under a run that has ended. A detail
    // left out is written as null.
    endRun: (next: AgentRunStatus, detail: string | null = null) =>
      void database.prepare('UPDATE agent_runs SET status = ?, detail = ?').run(next, detail),
  };
}

/**
 * The output must be present, because recovery refuses a completed snapshot whose output is
 * undefined.
 */
const completed = { status: 'completed', progress: 100, output: { nodes: 3 } } as const;

describe('the tool call of a durable task', () => {
  // Each row holds a step status, the snapshot members that go with it and what the tool call must
  // then show. A retry_wait step is queued again but keeps its error, and a skipped one appears as
  // cancelled, told apart by its detail.
  it.each([
    ['pending', {}, { status: 'queued' }],
    ['running', { detail: 'Reading' }, { status: 'running', progress: 40, detail: 'Reading' }],
    ['retry_wait', { error: 'Locked' }, { status: 'queued', error: 'Locked', attempt: 1 }],
    ['completed', completed, { status: 'completed', output: { nodes: 3 } }],
    ['failed', { error: 'No canvas' }, { status: 'failed', error: 'No canvas' }],
    ['skipped', {}, { status: 'cancelled', detail: 'Task item was skipped' }],
    ['cancelled', { detail: 'Stopped' }, { status: 'cancelled', detail: 'Stopped' }],
  ] as const)('shows a step that is %s', (status, snapshot, shown) => {
    // The run has no tool call yet, so this report is inserted.
    expect(openRun().show({ ...snapshot, status })).toMatchObject({
      executionOwner: 'durable_task',
      durableTaskId: 'task',
      durableTaskItemId: 'item',
      toolName: 'vevavi.inspect',
      kind: 'read',
      input: { a: 1, b: 2 },
      ...shown,
    });
    // The same report now has to update a call that exists. The first report carries attempt 0, so
    // the second, with attempt 1, does not count as late, and the id must survive the change.
    const { show } = openRun();
    const { id } = show({ status: 'pending', attempt: 0, progress: 0 });
    expect(show({ ...snapshot, status })).toMatchObject({ id, ...shown });
  });

  it('never goes back', () => {
    const { show } = openRun();
    // Attempt 2 is stored first. The failure of attempt 1 is then older than what is shown and
    // must change nothing, not even the error.
    const second = show({ attempt: 2 });
    expect(show({ attempt: 1, status: 'failed', error: 'Late' })).toEqual(second);
    // From here on the call has ended. An equal completion and a late failure are both ignored
    // without an error; only a completion with other output throws. That last report carries
    // attempt 1, so the outputs must be compared before late attempts are dropped.
    const done = show({ ...completed, attempt: 2 });
    expect(show({ ...completed, attempt: 2 })).toEqual(done);
    expect(show({ status: 'failed', attempt: 2 })).toEqual(done);
    expect(() => show({ ...completed, output: { nodes: 4 } })).toThrow(
      'Agent Tool Call already completed with different output',
    );
  });

  it('stays with its task, input and call', () => {
    const { show, toolCalls, runId } = openRun();
    // The first report has its input keys in the reverse order. The rows below that use the
    // default input still reach their own message, such as the one about maxAttempts, only because
    // key order does not count.
    show({}, { input: { b: 2, a: 1 } });
    const otherOwner = 'Agent Tool Call is owned by a different execution owner or Durable Task Scheduler identity';
    // The first five rows clash with the stored tool call, the next two with the run, and the rest
    // are turned down before the database is read. Attempt 3 is invalid because the snapshot
    // allows 2.
    const refusals: [Parameters<typeof show>, string][] = [
      [[{}, { durableTaskId: 'other' }], otherOwner],
      [[{}, { capability: 'vevavi.layout' }], otherOwner],
      [[{}, { input: { a: 1 } }], 'Durable Task identity is bound to different input'],
      [[{ maxAttempts: 3 }], 'Durable Task identity is bound to a different maxAttempts value'],
      [[{}, { toolCallId: 'other' }], 'Durable Task identity is bound to another Agent Tool Call'],
      [[{}, { sessionId: 'other' }], 'Durable Task binding does not belong to the parent Agent Run Session'],
      [[{}, { agentRunId: 'other' }], 'Durable Task parent Agent Run does not exist'],
      [[{}, { toolCallId: ' ' }], 'Durable Task binding identity is incomplete'],
      [[{}, { capability: 'Vevavi' }], 'Durable Task capability is invalid'],
      [[{ itemId: 'other' }], 'Durable Task item identity does not match'],
      [[{ attempt: 3 }], 'Durable Task attempt is invalid'],
      [[{ progress: Number.NaN }], 'Durable Task progress is invalid'],
    ];
    for (const [input, message] of refusals) expect(() => show(...input)).toThrow(message);
    // This call is begun without a durable task, so a task may not take it over, even under a task
    // id that nothing else uses.
    toolCalls.beginAgentToolCall(runId, { toolCallId: 'loop', toolName: 'vevavi.inspect', kind: 'read', input: {} });
    expect(() => show({}, { toolCallId: 'loop', durableTaskId: 'next' })).toThrow(otherOwner);
  });

  it('ends with a run that the user has stopped', () => {
    const { show, endRun } = openRun();
    show();
    // The tool call is still running at this point. The completed report that follows must cancel
    // it, with the run's detail as the error, and must not complete it.
    endRun('cancelled', 'Stopped at noon');
    expect(show(completed)).toMatchObject({ status: 'cancelled', error: 'Stopped at noon' });
    // A call first reported after the stop is still inserted, but as cancelled at once. Here the
    // run's detail is the call's detail, and the error is a fixed text.
    expect(show(completed, { toolCallId: 'late', durableTaskId: 'late' })).toMatchObject({
      status: 'cancelled',
      progress: 100,
      detail: 'Stopped at noon',
      error: 'Agent Run was cancelled',
    });
    // Unlike a cancelled run, a completed one accepts no report at all.
    endRun('completed');
    expect(show).toThrow('A terminal Agent Run cannot accept a new Durable Task projection');
  });
});

describe('a run that failed although its task succeeded', () => {
  it('becomes a completed one', () => {
    const { show, recover, endRun, run, runId } = openRun();
    show();
    // The tool call is still running when the run fails, so recovery has to complete both of them.
    endRun('failed', 'Network lost');
    expect(recover(completed)).toMatchObject(completed);
    expect(run(runId)).toMatchObject({ status: 'completed', progress: 100, detail: 'Recovered', context_json: null });
  });

  it('needs that success', () => {
    const { show, recover, endRun, run, runId } = openRun();
    // Both of these throw before the run is looked at, which is why it need not have failed yet.
    expect(() => recover({ status: 'failed' })).toThrow('Only a completed Durable Task with output can recover');
    expect(() => recover(completed, ' ')).toThrow('Recovered Agent Run detail is required');
    endRun('failed');
    expect(() => recover(completed)).toThrow('must already have a Durable Task Tool Call');
    // A failed run takes no reports, so the run is set back to running for as long as it takes to
    // store the failed tool call.
    endRun('running');
    show({ status: 'failed' });
    endRun('failed');
    expect(() => recover(completed)).toThrow('A failed or cancelled Agent Tool Call cannot recover');
    expect(run(runId)).toMatchObject({ status: 'failed' });
  });

  it('is left alone while it is at work', () => {
    const { recover, run, runId } = openRun();
    const before = run(runId);
    // For a run that has not failed, recovery is a plain projection: the tool call is completed,
    // and the row of the run stays exactly the same.
    expect(recover(completed)).toMatchObject(completed);
    expect(run(runId)).toEqual(before);
  });
});

it('says before a task is made whether it may be', () => {
  const { show, taskProjections, toolCalls, runId, sessionId, endRun } = openRun();
  const ask = (members: object = {}) =>
    taskProjections.assertDurableTaskAgentToolCallCanStart(runId, {
      toolCallId: 'call',
      toolName: 'vevavi.inspect',
      sessionId,
      ...members,
    });
  // Asking writes nothing. The answer changes only after show has stored the tool call.
  expect(ask()).toEqual({ reused: false });
  const step = show();
  expect(ask()).toEqual({ reused: true, step });
  const otherOwner = 'Durable Task toolCall is owned by a different execution owner or capability';
  expect(() => ask({ toolName: 'vevavi.layout' })).toThrow(otherOwner);
  toolCalls.beginAgentToolCall(runId, { toolCallId: 'loop', toolName: 'vevavi.inspect', kind: 'read', input: {} });
  expect(() => ask({ toolCallId: 'loop' })).toThrow(otherOwner);
  // The session is compared with that of the run before the tool call is looked up, hence the
  // different message.
  expect(() => ask({ sessionId: 'other' })).toThrow('does not belong to the parent Agent Run Session');
  expect(() => ask({ toolCallId: '' })).toThrow('Durable Task preflight identity is incomplete');
  // The call has its tool call already, yet the state of the run is checked first, so not even a
  // reuse is granted.
  endRun('cancelled');
  expect(ask).toThrow('A terminal Agent Run cannot start a Durable Task');
});
