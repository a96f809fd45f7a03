/*
 * Exercises the writes and reads of tool calls together against a real SQLite database.
 * openToolCall stores one call owned by a durable task, a test changes it through the write
 * repository or by plain SQL, and the read repository shows the result. The first group checks
 * from which statuses a write may start and what it leaves behind. The second checks how a stored
 * row is mapped, refused and listed.
 */
import { describe, expect, it } from 'vitest';
import type { AgentToolCallStatus } from '../../../../shared/contracts/agent-execution.js';
import { insertRow } from '../../../infrastructure/sqlite/insert-row.js';
import { agentStatuses, openAgentExecution } from '../../../testing/agent-execution-fixture.js';
import type { AgentToolCallWriteRepository } from '../ports/agent-tool-call-repository.js';

/**
 * Lies later than the times the fixture gives to calls begun through toolCalls, and the listing
 * test relies on this for its order.
 */
const timestamp = '2031-01-01T00:00:00.000Z';
const identity = { toolCallId: 'call', toolName: 'vevavi.inspect', kind: 'read', timestamp } as const;
const task = { durableTaskId: 'task', durableTaskItemId: 'item' };
/**
 * The statuses from which a call can still be paused or cancelled. Completing the effect of a
 * durable task allows just the first two.
 */
const active: AgentToolCallStatus[] = ['queued', 'running', 'waiting_approval'];

/**
 * The starting progress of 30 and the detail 'Working' differ from what the writes in the table
 * below set, so a changed call can be told from an untouched one.
 */
function openToolCall(status: AgentToolCallStatus = 'running') {
  const opened = openAgentExecution();
  const { sessionId, toolCallWrites } = opened;
  const runId = opened.startRun();
  const inputJson = '{"depth":2}';
  toolCallWrites.insertDurableTaskAgentToolCall({
    ...identity,
    ...task,
    id: 'step',
    runId,
    sessionId,
    inputJson,
    status,
    progress: 30,
    detail: 'Working',
    attempt: 1,
    maxAttempts: 3,
  });
  return { ...opened, runId };
}

describe('a write of a tool call', () => {
  // The result is unknown because cancelByToolCall returns an object or undefined where the other
  // writes return a boolean; the test turns both into a truth value.
  type Write = (writes: AgentToolCallWriteRepository, call: { runId: string; sessionId: string }) => unknown;
  // The capability repeats the tool name of the stored call, since the update compares it with
  // tool_name.
  const effect = { ...identity, stepId: 'step', durableTaskId: 'task', itemId: 'item', capability: 'vevavi.inspect' };
  const outcome = { outputJson: '[1]', detail: 'Done', attempt: 2 };

  // Each entry holds a name, the write, the statuses it may start from and the fields expected
  // afterwards. A completed call may be completed again and a failed one may still complete, but a
  // cancelled one stays cancelled; fail also leaves completed calls alone.
  it.each<[string, Write, AgentToolCallStatus[], object]>([
    [
      'complete',
      (writes) => writes.complete('step', '[1]', timestamp),
      [...active, 'completed', 'failed'],
      { status: 'completed', progress: 100, detail: 'Step completed', output: [1] },
    ],
    [
      'fail',
      (writes) => writes.fail({ stepId: 'step', status: 'queued', progress: 8, error: 'Busy', timestamp }),
      [...active, 'failed'],
      { status: 'queued', progress: 8, detail: 'Busy', error: 'Busy' },
    ],
    [
      'failInterruptedApproval',
      (writes) => writes.failInterruptedApproval('step', 'Interrupted', timestamp),
      active,
      { status: 'failed', progress: 100, detail: 'Interrupted', error: 'Interrupted' },
    ],
    [
      'cancelByToolCall',
      (writes, { runId }) => writes.cancelByToolCall({ runId, toolCallId: 'call', reason: 'Denied', timestamp }),
      active,
      { status: 'cancelled', progress: 100, detail: 'Denied', error: 'Denied' },
    ],
    [
      'completeDurableTaskEffectProjection',
      (writes, { runId, sessionId }) =>
        writes.completeDurableTaskEffectProjection({ ...effect, ...outcome, agentRunId: runId, sessionId }),
      ['queued', 'running'],
      { status: 'completed', progress: 100, detail: 'Done', attempt: 2, output: [1] },
    ],
  ])('%s changes it only where it may', (_name, write, allowedStatuses, expected) => {
    // Goes through the statuses with a new fixture for each, because the stored call has the same
    // id 'step' every time. The status is passed to expect as its message, so a failure names it.
    for (const status of agentStatuses) {
      const call = openToolCall(status);
      const before = call.toolCallReads.get('step');
      const isAllowed = allowedStatuses.includes(status);
      expect(Boolean(write(call.toolCallWrites, call)), status).toBe(isAllowed);
      // A refused write must leave the call as it was read before, not merely report false.
      expect(call.toolCallReads.get('step')).toMatchObject(isAllowed ? { ...expected, updatedAt: timestamp } : before!);
    }
  });

  // Each case changes one field of an otherwise matching effect. The stored call is running, a
  // status that may complete, so the differing field alone causes the refusal.
  it.each([
    { capability: 'vevavi.layout' },
    { kind: 'creative' as const },
    { itemId: 'other' },
    { sessionId: 'other' },
  ])('completes no other call than the one of its effect: %j', (difference) => {
    const { toolCallWrites, runId, sessionId } = openToolCall();
    const call = { ...effect, ...outcome, agentRunId: runId, sessionId, ...difference };
    expect(toolCallWrites.completeDurableTaskEffectProjection(call)).toBe(false);
  });

  it('pauses a call for approval, or begins one that waits', () => {
    const { toolCallWrites, toolCallReads, runId, sessionId, setStepStatus } = openToolCall();
    const waiting = { status: 'waiting_approval', progress: 0, detail: 'Waiting for user confirmation' };
    // The pause swaps the input from depth 2 to depth 3 and sets progress from 30 to 0, but
    // attempt stays 1, as waiting is not a new try.
    toolCallWrites.pauseForApproval('step', '{"depth":3}', timestamp);
    expect(toolCallReads.get('step')).toMatchObject({ ...waiting, input: { depth: 3 }, attempt: 1 });
    setStepStatus('step', 'completed');
    // The call has ended by now, so the pause matches no row and the input stays at depth 3
    // instead of becoming an empty object.
    toolCallWrites.pauseForApproval('step', '{}', timestamp);
    expect(toolCallReads.get('step')).toMatchObject({ status: 'completed', input: { depth: 3 } });

    const step = { ...identity, id: 'new', toolCallId: 'new', runId, sessionId, inputJson: '{}' };
    toolCallWrites.insertWaitingApprovalStep(step);
    // Nothing has been carried out yet, hence attempt 0 of 1.
    expect(toolCallReads.get('new')).toMatchObject({ ...waiting, attempt: 0, maxAttempts: 1 });
  });

  it('follows its durable task', () => {
    const { toolCallWrites, toolCallReads } = openToolCall();
    const step = { stepId: 'step', status: 'queued', progress: 40, attempt: 2, maxAttempts: 3, timestamp } as const;
    toolCallWrites.updateDurableTaskProjection({ ...step, error: 'Busy', detail: 'Again' });
    expect(toolCallReads.get('step')).toMatchObject({ status: 'queued', progress: 40, attempt: 2, error: 'Busy' });
    // The same update without error and detail. Both columns are cleared rather than kept, so the
    // keys vanish from the call that is read.
    toolCallWrites.updateDurableTaskProjection(step);
    expect(toolCallReads.get('step')).not.toHaveProperty('error');
    expect(toolCallReads.get('step')).not.toHaveProperty('detail');
  });
});

describe('a stored tool call', () => {
  it('is read with all that is known of it', () => {
    const { database, toolCallReads, runId, sessionId, timestamp: now } = openToolCall();
    insertRow(database, 'agent_approval_decisions', {
      approval_id: 'approval',
      run_id: runId,
      session_id: sessionId,
      tool_call_id: 'call',
      model_tool_name: 'vevavi_inspect',
      capability: 'vevavi.inspect',
      execution_owner: 'durable_task',
      input_hash: '0'.repeat(64),
      approved: 1,
      approval_scope: 'session',
      decided_at: now,
    });
    // The output cannot be parsed, so the expected call below has no output key although the
    // column is filled.
    database.exec("UPDATE agent_tool_calls SET vevavi_node_id = 'card', output_json = 'no JSON'");
    // toStrictEqual also fails on keys that are present but undefined, which proves that error and
    // output are left out entirely.
    expect(toolCallReads.findByToolCall(runId, 'call')).toStrictEqual({
      id: 'step',
      runId,
      sessionId,
      toolCallId: 'call',
      toolName: 'vevavi.inspect',
      kind: 'read',
      executionOwner: 'durable_task',
      ...task,
      status: 'running',
      progress: 30,
      detail: 'Working',
      attempt: 1,
      maxAttempts: 3,
      input: { depth: 2 },
      vevaviNodeId: 'card',
      approvalScope: 'session',
      dependsOnStepIds: [],
      createdAt: timestamp,
      updatedAt: timestamp,
    });
  });

  // Each change breaks one column of a valid durable-task call: an item id is lost, the owner
  // becomes 'tool_loop' while the task ids remain, or the owner is unknown. The problems are
  // matched as part of the message.
  it.each([
    ["durable_task_item_id = ''", 'Scheduler-owned Agent Tool Call is missing its Durable Task Scheduler identity'],
    ["execution_owner = 'tool_loop'", 'ToolLoop-owned Agent Tool Call cannot carry a Durable Task Scheduler identity'],
    ["execution_owner = 'nobody'", 'Agent Tool Call execution owner is invalid: nobody'],
  ])('is refused when it is not clear who makes it: %s', (change, problem) => {
    const { database, toolCallReads } = openToolCall();
    // CHECK constraints are ignored first, so that none in the schema turns the row away before
    // the reader can refuse it.
    database.exec(`PRAGMA ignore_check_constraints = ON; UPDATE agent_tool_calls SET ${change}`);
    expect(() => toolCallReads.get('step')).toThrow(problem);
  });

  it('is listed under its run', () => {
    const { toolCalls, toolCallReads, startRun, runId } = openToolCall();
    const begin = (toolCallId: string, toolName: string) =>
      toolCalls.beginAgentToolCall(runId, { toolCallId, toolName, kind: 'read', input: {} });
    begin('first', 'look');
    begin('second', 'move');
    begin('third', 'look');
    // A second run without calls, to show that it still gets a list of its own.
    const empty = startRun();
    const ids = (calls: { toolCallId: string }[] = []) => calls.map(({ toolCallId }) => toolCallId);
    const lists = toolCallReads.listByRunIds([empty, runId]);
    expect([...lists.keys()]).toEqual([empty, runId]);
    expect(ids(lists.get(empty))).toEqual([]);
    // 'call' was stored before the others but comes last, because its created_at is later and the
    // list sorts by that before rowid.
    expect(ids(lists.get(runId))).toEqual(['first', 'second', 'third', 'call']);
    expect(toolCallReads.listByRunIds([])).toEqual(new Map());
    expect(ids(toolCallReads.listByRun(runId, 'durable_task'))).toEqual(['call']);
    // The newest 'look' comes first, and the 'move' between them is left out.
    expect(ids(toolCallReads.listByToolName(runId, 'look'))).toEqual(['third', 'first']);
    expect([runId, empty].map((run) => toolCallReads.hasNonTerminal(run))).toEqual([true, false]);
  });
});
