/*
 * Checks two readings of the journal of paid executions: whether repeated failures block another
 * attempt, and which unfinished executions belong to given cards. record writes one execution
 * directly into the table, each under a run and a tool call of its own, and defaults to a failure
 * with the same fingerprint. Tests therefore name only what differs. The order of the record calls
 * is the order in time, on which both readings depend.
 */
import { describe, expect, it } from 'vitest';
import { openAgentRunEndings } from '../../../testing/agent-run-endings-fixture.js';

type Execution = Partial<Record<string, string | null>>;

function openJournal() {
  const opened = openAgentRunEndings();
  const { startRun, toolCalls, insert, sessionId, database } = opened;
  let count = 0;
  return {
    ...opened,
    /** A paid execution of a run, newer than all before it; `nodeId` is the node of the run. */
    record: (execution: Execution = {}, nodeId?: string) => {
      // The counter rises here, before the time is built from it: execution-0 is dated one minute
      // past midnight and execution-3 four minutes past.
      const id = `execution-${count++}`;
      const runId = startRun({ vevaviNodeId: nodeId });
      // All of them belong to what the user said long ago.
      database.prepare("UPDATE agent_runs SET created_at = '2020' WHERE id = ?").run(runId);
      // The call id can be the same each time because every execution gets a new run.
      const call = { toolCallId: 'call', toolName: 'ambrel_cli', kind: 'creative', input: {} } as const;
      const { step } = toolCalls.beginAgentToolCall(runId, call);
      const time = new Date(Date.UTC(2030, 0, 1, 0, count)).toISOString();
      // The given members are spread last, so they replace the defaults, and a null clears a
      // column.
      insert('provider_executions', {
        id,
        session_id: sessionId,
        run_id: runId,
        agent_tool_call_id: step.id,
        attempt: 1,
        provider: 'ambrel.cli.flux',
        capability: 'ambrel.cli.execute',
        input_json: '{}',
        input_hash: '',
        idempotency_key: id,
        external_execution_id: `remote-${id}`,
        phase: 'failed',
        error_fingerprint: 'nsfw',
        error_message: 'Refused',
        created_at: time,
        updated_at: time,
        ...(execution as Record<string, string | null>),
      });
      // The run is over by the time the journal is read, so what the tests find does not hang on a
      // run still at work.
      opened.runUpdates.update(runId, { status: 'completed' });
    },
  };
}

describe('another paid attempt', () => {
  it('is stopped after three equal failures in a row', () => {
    const { record, executions, sessionId } = openJournal();
    // The success is the oldest entry and ends the row of failures when counting back. The two
    // failures after it are still one too few.
    record({ phase: 'committed' });
    record();
    record();
    expect(executions.resolveRetryGate(sessionId)).toBeUndefined();
    // A cancelled execution with the same fingerprint counts as the third failure.
    record({ phase: 'cancelled' });
    // The ids run from the newest to the oldest and stop before execution-0, the success. The
    // command is the last part of the provider name.
    expect(executions.resolveRetryGate(sessionId)).toEqual({
      command: 'flux',
      provider: 'ambrel.cli.flux',
      errorFingerprint: 'nsfw',
      terminalError: 'Refused',
      failedAttempts: 3,
      externalExecutionIds: ['remote-execution-3', 'remote-execution-2', 'remote-execution-1'],
    });
    // These runs were recorded without a node, so their failures do not block an attempt for the
    // card.
    expect(executions.resolveRetryGate(sessionId, 'card')).toBeUndefined();
  });

  it.each<[string, Execution]>([
    ['a success', { phase: 'committed' }],
    ['another failure', { error_fingerprint: 'timeout' }],
    ['a failure of another command', { provider: 'ambrel.cli.veo' }],
    ['a failure that nobody has named', { error_fingerprint: null }],
  ])('is free after %s', (_case, last) => {
    // Three equal failures would be enough to block. The fourth and newest entry breaks the row,
    // whatever lies behind it.
    const { record, executions, sessionId } = openJournal();
    for (const execution of [{}, {}, {}, last]) record(execution);
    expect(executions.resolveRetryGate(sessionId)).toBeUndefined();
  });

  it('is free once the user has said something', () => {
    const { record, executions, sessionId, startRun, database } = openJournal();
    for (const execution of [{}, {}, {}]) record(execution);
    expect(executions.resolveRetryGate(sessionId)).toBeDefined();
    // The new run is dated after the failures of 2030, whereas the runs that record makes are
    // dated 2020. The failures thus lie before the latest run and no longer count.
    database.prepare("UPDATE agent_runs SET created_at = '2031' WHERE id = ?").run(startRun({}));
    expect(executions.resolveRetryGate(sessionId)).toBeUndefined();
  });

  it('does not start on a damaged journal', () => {
    const { record, executions, sessionId } = openJournal();
    // An empty array is valid JSON but not an object. One such entry is enough to throw, although
    // a single failure would never block.
    record({ fallback_json: '[]' });
    expect(() => executions.resolveRetryGate(sessionId)).toThrow('Ambrel fallback must be a JSON object');
  });
});

it('lists what still works for the given cards, the newest first', () => {
  const { record, executions, sessionId, insert } = openJournal();
  insert('vevavi_nodes', { id: 'other', vevavi_id: 'canvas', kind: 'artifact', x: 0, y: 0, data_json: '{}' });
  // The card is reached in two ways: through the node of the run here, and through the target on
  // the execution itself in the next record, whose run has no node.
  record({ phase: 'needs_attention' }, 'card');
  record({ phase: 'submission_unknown', target_node_id: 'card', remote_status: 'running' });
  record({ phase: 'prepared', external_execution_id: null }, 'card');
  record({ phase: 'committed' }, 'card');
  record({ phase: 'polling' }, 'other');
  const shown = { source: 'provider_runtime', targetNodeId: 'card', provider: 'ambrel.cli.flux' };
  // The list must have exactly these three entries, so the committed execution and the one of the
  // other node are proved absent. The prepared one has no remote id and is not recoverable; the
  // one that needs attention has such an id and still is not.
  expect(executions.resolvePendingVevaviExecutions(sessionId, ['card'])).toMatchObject([
    { ...shown, phase: 'prepared', recoverable: false, requiresAttention: false },
    { ...shown, phase: 'submission_unknown', remoteStatus: 'running', recoverable: true, requiresAttention: false },
    { ...shown, phase: 'needs_attention', recoverable: false, requiresAttention: true },
  ]);
  // No cards means no executions, not those of all cards.
  expect(executions.resolvePendingVevaviExecutions(sessionId, [])).toEqual([]);
});
