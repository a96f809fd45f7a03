/*
 * Checks how a run is created and updated against a real database from the fixture. The first
 * group covers what a new run records and when its node is free, the second how an update reaches
 * the columns and the conversation. The last covers the context, which may grow but not lose a
 * call or result, even when two writers meet. Where a change must be refused, the tests compare
 * the stored state before and after.
 */
import { describe, expect, it, vi } from 'vitest';
import type { AgentRunStatus } from '../../../../shared/contracts/agent-execution.js';
import { openAgentExecution, toolCallMessages } from '../../../testing/agent-execution-fixture.js';

describe('a new run', () => {
  it('belongs to the canvas of its conversation, which shows it', () => {
    const { runCreation, runReadService, sessionId, database, session, timestamp } = openAgentExecution();
    const runId = runCreation.create({ sessionId, title: 'Draw a cat' });
    // Strict equality also fails on a member that is present but undefined, so a run without a
    // node must not carry a vevaviNodeId at all.
    expect(runReadService.get(runId)).toStrictEqual({
      id: runId,
      sessionId,
      kernel: 'tool_runtime',
      title: 'Draw a cat',
      status: 'running',
      progress: 8,
      createdAt: timestamp,
      updatedAt: timestamp,
      steps: [],
    });
    // The caller gives just the conversation; the project and canvas that own the run are derived
    // from it.
    const owner = database.prepare('SELECT owner_project_id, owner_vevavi_id FROM agent_runs').get();
    expect(owner).toEqual({ owner_project_id: 'project', owner_vevavi_id: 'canvas' });
    expect(session()).toMatchObject({ status: 'running' });
  });

  it('has its node for itself until it ends, and leaves the conversation alone', () => {
    const { runCreation, runUpdates, sessionId, session } = openAgentExecution();
    const start = () => runCreation.create({ sessionId, title: 'Run', vevaviNodeId: 'card' });
    const before = session();
    const runId = start();
    expect(start).toThrow(expect.objectContaining({ code: 'agent_node_run_active', details: { nodeId: 'card' } }));
    // Waiting for an approval does not free the node, since the run may still go on and work on
    // it. A run that has failed does free it, so the last start succeeds.
    runUpdates.update(runId, { status: 'waiting_approval' });
    expect(start).toThrow('An Agent Run is already active for the target Node');
    runUpdates.update(runId, { status: 'failed' });
    start();
    expect(session()).toEqual(before);
  });

  it('needs its conversation and its node', () => {
    const { runCreation, sessionId, database } = openAgentExecution();
    expect(() => runCreation.create({ sessionId: 'gone', title: 'Run' })).toThrow(
      'Agent Run owner identity does not exist',
    );
    // The row is still there, but a node in the trash is no target.
    database.exec("UPDATE vevavi_nodes SET trashed_at = 'now'");
    expect(() => runCreation.create({ sessionId, title: 'Run', vevaviNodeId: 'card' })).toThrow(
      'Target Node for the Agent Run does not exist',
    );
  });
});

describe('an update of a run', () => {
  // The conversation has no failed or cancelled status of its own: after either it is ready for
  // the next message.
  it.each<[AgentRunStatus, string]>([
    ['queued', 'running'],
    ['waiting_approval', 'waiting_approval'],
    ['completed', 'completed'],
    ['failed', 'ready'],
    ['cancelled', 'ready'],
  ])('to %s shows the conversation as %s', (status, sessionStatus) => {
    const { startRun, runUpdates, session } = openAgentExecution();
    runUpdates.update(startRun(), { status });
    expect(session()).toMatchObject({ status: sessionStatus });
  });

  it('writes what it names and leaves the rest', () => {
    const { startRun, runUpdates, runReads } = openAgentExecution();
    const runId = startRun();
    runUpdates.update(runId, { toolName: 'shell_exec', detail: 'Working', progress: 40 });
    // Null empties the tool name, while undefined counts as not named and leaves the detail as it
    // was.
    runUpdates.update(runId, { toolName: null, detail: undefined });
    const run = runReads.get(runId)!;
    expect(run).toMatchObject({ status: 'running', detail: 'Working', progress: 40 });
    expect(run).not.toHaveProperty('toolName');
  });

  it.each<AgentRunStatus>(['completed', 'failed', 'cancelled'])('never touches one that has %s', (status) => {
    const { startRun, runUpdates, database, session } = openAgentExecution();
    // The context has an unanswered call, so clearing it would throw on an active run. Here the
    // update returns before that check, and even this patch passes in silence.
    const runId = startRun({ status, messages: toolCallMessages('open') });
    const rows = () => [database.prepare('SELECT * FROM agent_runs').all(), session()];
    const before = rows();
    for (const patch of [{ status: 'running' }, { progress: 1 }, { context: null }, { status: 'cancelled' }] as const) {
      runUpdates.update(runId, patch);
    }
    expect(rows()).toEqual(before);
  });

  it('needs a run', () => {
    expect(() => openAgentExecution().runUpdates.update('gone', {})).toThrow('Operation Run does not exist');
  });
});

describe('the context of a run', () => {
  // Two messages, the call and its result; the tests below cut or repeat them to break the rule
  // one way at a time.
  const done = toolCallMessages('done', { x: 1 }, 'result');

  it('may grow, and go once every call has its result', () => {
    const { startRun, runUpdates, runs } = openAgentExecution();
    const runId = startRun({ messages: done });
    runUpdates.update(runId, { context: { messages: [...done, ...toolCallMessages('open')] } });
    expect(() => runUpdates.update(runId, { context: null })).toThrow(
      'Agent Run context still contains an unfinished Tool Call and cannot be cleared',
    );
    // The open call is repeated unchanged and now has its result, after which nothing stops the
    // context from being cleared.
    runUpdates.update(runId, { context: { messages: [...done, ...toolCallMessages('open', {}, 'late')] } });
    runUpdates.update(runId, { context: null });
    // Revision 4 comes from a start at 1 and three accepted writes. The refused clearing adds
    // nothing, because it throws before anything is written.
    expect(runs.getContextState(runId)).toEqual({ revision: 4, contextJson: null });
  });

  it('never loses or changes a call or result', () => {
    const { startRun, runUpdates, runs } = openAgentExecution();
    const runId = startRun({ messages: done });
    const before = runs.getContextState(runId);
    const replace = (messages: typeof done) => () => runUpdates.update(runId, { context: { messages } });
    const refusal = 'Agent Run context cannot omit or rewrite Tool';
    // With both messages gone the call is what gets reported; the result is named when the call is
    // still there, as in the third case.
    expect(replace([])).toThrow(`${refusal} Call: done`);
    expect(replace(toolCallMessages('done', { x: 2 }, 'result'))).toThrow(`${refusal} Call: done`);
    expect(replace(done.slice(0, 1))).toThrow(`${refusal} Result: done`);
    // A repeated call is rejected while the new context is being read, before it is compared with
    // the stored one.
    expect(replace([...done, ...done])).toThrow('toolCallId is duplicated: done');
    expect(runs.getContextState(runId)).toEqual(before);
  });

  it('from before there were checkpoints may be replaced', () => {
    const { startRun, runUpdates, runs, timestamp } = openAgentExecution();
    const runId = startRun();
    // Written through the repository, past the checks of the service. It has no messages, so there
    // are no calls that the next context would have to continue.
    runs.replaceContext(runId, '{"plan":[]}', timestamp);
    runUpdates.update(runId, { context: { messages: done } });
    expect(runs.getContext(runId)).toBe(JSON.stringify({ messages: done }));
  });

  it.each<[AgentRunStatus, boolean]>([
    ['running', true],
    ['cancelled', false],
  ])('that somebody else writes meanwhile is kept; with the run %s the loser hears of it: %s', (status, isTold) => {
    const { startRun, runUpdates, runs, timestamp } = openAgentExecution();
    const runId = startRun({ messages: done });
    const theirs = JSON.stringify({ messages: [...done, ...toolCallMessages('theirs', {}, 'result')] });
    const getContextState = runs.getContextState.bind(runs);
    // Puts another writer exactly between the read and the write: the service gets the state from
    // before, while the database already holds the other context and status. The mock works once,
    // so later reads see the real state.
    vi.spyOn(runs, 'getContextState').mockImplementationOnce((id) => {
      const state = getContextState(id);
      runs.replaceContext(id, theirs, timestamp);
      runs.updateActive({ runId: id, patch: { status }, timestamp });
      return state;
    });
    // Leaves out the call 'theirs', yet passes the comparison, because it is held against the
    // older context. The outdated revision is what stops the write.
    const update = () => runUpdates.update(runId, { context: { messages: done } });
    if (isTold) expect(update).toThrow('Agent Run context was updated concurrently; retry the operation');
    else expect(update).not.toThrow();
    // The other writer's context stands in both cases; the status of the run just decides whether
    // the loser gets an error.
    expect(runs.getContext(runId)).toBe(theirs);
  });
});
