/*
 * Runs the repository against the database that the fixture opens. A table of writes is tried on a
 * run in each status, which checks both the allowed changes and that a refused write leaves the
 * row alone. The other tests cover the match on approval and revision, the failing of open tool
 * calls, and the state reads.
 */
import { describe, expect, it } from 'vitest';
import type { AgentRunStatus } from '../../../../shared/contracts/agent-execution.js';
import { agentStatuses, openAgentExecution } from '../../../testing/agent-execution-fixture.js';
import type { AgentRunRepository } from '../ports/agent-run-repository.js';

const timestamp = '2031-01-01T00:00:00.000Z';
/**
 * Spread into the arguments of several writes; a write that needs fewer members ignores the rest.
 */
const step = { progress: 50, detail: 'Now', contextJson: '{"next":1}', timestamp };
const cleared = { approval_json: null, context_json: null };

/** Each write with the statuses in which it changes a run, and what it then leaves. */
const writes: [string, (runs: AgentRunRepository, runId: string) => boolean, AgentRunStatus[], object][] = [
  [
    'updateRunningContext',
    (runs, runId) => runs.updateRunningContext(runId, step.contextJson, timestamp),
    ['running'],
    { context_json: step.contextJson, context_revision: 2, progress: 8 },
  ],
  [
    'replaceContext',
    (runs, runId) => runs.replaceContext(runId, step.contextJson, timestamp),
    [...agentStatuses],
    { context_json: step.contextJson, context_revision: 2, progress: 8 },
  ],
  [
    'pauseForApproval',
    (runs, runId) => runs.pauseForApproval({ ...step, runId, toolName: 'shell', approvalJson: '{"id":2}' }),
    ['queued', 'running', 'waiting_approval'],
    { status: 'waiting_approval', progress: 50, tool_name: 'shell', approval_json: '{"id":2}', context_revision: 2 },
  ],
  [
    'resumeFromApproval',
    (runs, runId) =>
      runs.resumeFromApproval({ ...step, runId, expectedApprovalJson: '{"id":1}', expectedContextRevision: 1 }),
    ['waiting_approval'],
    { status: 'running', progress: 50, approval_json: null, context_json: step.contextJson, context_revision: 2 },
  ],
  [
    'queueAfterInterruptedApproval',
    (runs, runId) => runs.queueAfterInterruptedApproval({ ...step, runId }),
    ['queued', 'running'],
    { status: 'queued', progress: 8, approval_json: null, context_json: step.contextJson, context_revision: 2 },
  ],
  [
    'completeActive',
    (runs, runId) => runs.completeActive(runId, 'Now', timestamp),
    ['queued', 'running', 'waiting_approval'],
    { status: 'completed', progress: 100, detail: 'Now', context_revision: 2, ...cleared },
  ],
  [
    'recoverFailedRun',
    (runs, runId) => runs.recoverFailedRun(runId, step),
    ['failed'],
    { status: 'completed', progress: 100, detail: 'Now', context_revision: 2, ...cleared },
  ],
  [
    'persistCleanupFailure',
    (runs, runId) => runs.persistCleanupFailure(runId, { ...step, status: 'failed' }),
    [...agentStatuses],
    { status: 'failed', progress: 100, detail: 'Now', approval_json: null, context_revision: 1 },
  ],
];

describe('a write of a run', () => {
  // The expected context_revision shows which writes touch the context: these runs start at 1, so
  // a write that stores or clears it leaves 2, while persistCleanupFailure leaves 1.
  it.each(writes)('%s changes it only where it may', (_name, write, allowedStatuses, expected) => {
    const { startRun, runs, database } = openAgentExecution();
    const row = (runId: string) => database.prepare('SELECT * FROM agent_runs WHERE id = ?').get(runId);
    for (const status of agentStatuses) {
      const runId = startRun({ status, messages: [] });
      // Gives the run a pending approval in every status. resumeFromApproval expects exactly this
      // text, and the writes that clear the approval need something to clear.
      database.prepare(`UPDATE agent_runs SET approval_json = '{"id":1}' WHERE id = ?`).run(runId);
      const before = row(runId);
      const isAllowed = allowedStatuses.includes(status);
      // The status is passed as the message, so a failure inside the loop names the status that
      // caused it.
      expect(write(runs, runId), status).toBe(isAllowed);
      // For a refused write the whole earlier row is the expectation, so a change to any column,
      // updated_at included, fails the test.
      expect(row(runId)).toMatchObject(isAllowed ? { ...expected, updated_at: timestamp } : before!);
    }
    expect(write(runs, 'gone')).toBe(false);
  });

  // The run starts without a context at revision 0, and the pause stores one and raises it to 1.
  it('takes up an approval only as its decider has seen it', () => {
    const { startRun, runs } = openAgentExecution();
    const runId = startRun();
    runs.pauseForApproval({ ...step, runId, toolName: 'shell', approvalJson: '{"id":1}' });
    const resume = (expectedApprovalJson: string, expectedContextRevision: number) =>
      runs.resumeFromApproval({ ...step, runId, expectedApprovalJson, expectedContextRevision });
    // The first attempt has the wrong approval and the second an old revision. Both must leave the
    // pause intact, or the third could not succeed.
    expect(resume('{"id":2}', 1)).toBe(false);
    expect(resume('{"id":1}', 0)).toBe(false);
    expect(resume('{"id":1}', 1)).toBe(true);
    // The revision is 2 by now and matches, but the run is running and its approval is cleared, so
    // the same decision cannot be taken up twice.
    expect(resume('{"id":1}', 2)).toBe(false);
  });
});

it('fails the active tool calls of one run', () => {
  const { startRun, runs, toolCalls, setStepStatus, toolCallReads } = openAgentExecution();
  const definition = { toolName: 'look', kind: 'read', input: {} } as const;
  const runIds = [startRun(), startRun()];
  for (const runId of runIds) {
    // Each status also serves as the id of the tool call that is put into it, so later lookups can
    // ask for a call by its status.
    for (const toolCallId of agentStatuses) {
      setStepStatus(toolCalls.beginAgentToolCall(runId, { ...definition, toolCallId }).step.id, toolCallId);
    }
  }
  runs.failActiveAgentToolCalls(runIds[0]!, 'Crashed', timestamp);
  const statuses = runIds.map((runId) => toolCallReads.listByRun(runId).map(({ status }) => status));
  // In the first run the three active calls become failed, and the other three keep completed,
  // failed and cancelled. The second run must keep its original list, which shows that the update
  // is limited to one run.
  expect(statuses).toEqual([['failed', 'failed', 'failed', 'completed', 'failed', 'cancelled'], agentStatuses]);
  expect(toolCallReads.findByToolCall(runIds[0]!, 'queued')).toMatchObject({
    detail: 'Crashed',
    error: 'Crashed',
    progress: 100,
  });
  // This call had failed before, so it must not receive the new reason as its error.
  expect(toolCallReads.findByToolCall(runIds[0]!, 'failed')).not.toHaveProperty('error');
});

it('tells each service what it must know of a run', () => {
  const { startRun, runs, sessionId } = openAgentExecution();
  const runId = startRun({ vevaviNodeId: 'card', messages: [] });
  const contextJson = '{"messages":[]}';
  const run = { sessionId, status: 'running' };
  expect(runs.getExecutionState(runId)).toEqual({ status: 'running', contextJson });
  expect(runs.getInputState(runId)).toEqual({ ...run, kernel: 'pi', contextJson });
  // The strict comparison also rejects a member that is present but undefined. The run has no
  // detail, so this checks that detail is left out altogether.
  expect(runs.getCleanupState(runId)).toStrictEqual({ ...run, vevaviNodeId: 'card', kernel: 'pi' });
  expect(runs.getApprovalState(runId)).toStrictEqual({
    ...run,
    vevaviNodeId: 'card',
    contextJson,
    approvalJson: null,
    contextRevision: 1,
  });
  expect(runs.getCompletionState(runId)).toStrictEqual({
    ...run,
    vevaviNodeId: 'card',
    contextJson,
    sessionTitle: 'Conversation',
    sessionTitleState: 'settled',
  });
  // An unknown run gives null here but undefined from the state reads.
  expect(runs.getContext('gone')).toBeNull();
  expect(runs.getCompletionState('gone')).toBeUndefined();
});
