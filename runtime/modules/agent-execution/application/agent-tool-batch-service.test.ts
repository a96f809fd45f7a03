/*
 * Checks how AgentToolBatchService notes a tool call and its outcome in the context of a run, and
 * what it refuses. The first group covers repetition, conflicting reports, secrets in errors and
 * contexts changed by others; the second covers the status and existence of the run. The last test
 * turns to the SQLite repository and its search for the active batch. The fixture supplies runs
 * and services, and the assertions mostly compare the stored context or the text of the refusal.
 */
import { describe, expect, it } from 'vitest';
import type { AgentRunStatus } from '../../../../shared/contracts/agent-execution.js';
import { insertRow } from '../../../infrastructure/sqlite/insert-row.js';
import { agentStatuses, openAgentExecution, toolCallMessages } from '../../../testing/agent-execution-fixture.js';
import { SQLiteAgentToolBatchRepository } from '../sqlite/sqlite-agent-tool-batch-repository.js';
import type { DurableToolOutcomeCheckpoint } from './agent-tool-batch-service.js';

/**
 * Most refusals of the service begin with this text; the one for an outcome without a call does
 * not.
 */
const prefix = 'Durable Task Scheduler checkpoint';
/**
 * Two members, so that one test can pass them in the other order.
 */
const call = { toolCallId: 'call', toolName: 'vevavi_inspect', input: { x: 1, y: 2 } };
const outcome: DurableToolOutcomeCheckpoint = { ...call, output: { type: 'json', value: 'seen' } };
const [callMessage, resultMessage] = toolCallMessages('call', call.input, 'seen');

function openRun(run?: Parameters<ReturnType<typeof openAgentExecution>['startRun']>[0]) {
  const opened = openAgentExecution();
  const runId = opened.startRun(run);
  // A function, so that a test reads the stored state anew after each step.
  return { ...opened, runId, context: () => opened.runs.getContextState(runId) };
}

describe('a tool call that is handed to a durable task', () => {
  it('is noted once before and once after', () => {
    const { checkpoints, runId, context } = openRun();
    expect(checkpoints.checkpointDurableTaskToolCallStart(runId, call)).toEqual([callMessage]);
    // The input is compared in canonical form, so the order of its members makes no difference and
    // nothing is written.
    checkpoints.checkpointDurableTaskToolCallStart(runId, { ...call, input: { y: 2, x: 1 } });
    expect(checkpoints.checkpointDurableTaskToolCallOutcome(runId, outcome)).toEqual([callMessage, resultMessage]);
    checkpoints.checkpointDurableTaskToolCallOutcome(runId, outcome);
    // A start that is repeated after the outcome changes nothing either.
    checkpoints.checkpointDurableTaskToolCallStart(runId, call);
    const contextJson = JSON.stringify({ messages: [callMessage, resultMessage] });
    // Five operations led to two writes, one for the call and one for the result, hence revision
    // 2.
    expect(context()).toEqual({ revision: 2, contextJson });
  });

  it('keeps its name, input and outcome', () => {
    // The run holds both the call and its result from the beginning, so each attempt below meets
    // something already noted.
    const { checkpoints, runId, context } = openRun({ messages: toolCallMessages('call', call.input, 'seen') });
    const before = context();
    // Gives back a function because toThrow has to make the call itself.
    const start = (members: object) => () =>
      checkpoints.checkpointDurableTaskToolCallStart(runId, { ...call, ...members });
    const end = (members: object) => () =>
      checkpoints.checkpointDurableTaskToolCallOutcome(runId, { ...outcome, ...members });
    expect(start({ input: {} })).toThrow(`${prefix} Tool Call is bound to a different name or input`);
    expect(start({ toolName: 'other' })).toThrow(`${prefix} Tool Call is bound to a different name or input`);
    expect(end({ toolName: 'other' })).toThrow(`${prefix} Tool Call is bound to a different name`);
    expect(end({ output: { type: 'json', value: 2 } })).toThrow(`${prefix} Tool Result is bound to a different output`);
    expect(end({ toolCallId: 'other' })).toThrow(
      'The Tool Call for the Durable Task Scheduler checkpoint does not exist',
    );
    // The revision is part of the comparison, so even a write of the same text would show.
    expect(context()).toEqual(before);
  });

  it('fails without telling a secret, and the same failure can be noted again', () => {
    const { checkpoints, runId, context } = openRun({ messages: toolCallMessages('call') });
    // A secret in front of a text that is too long: the secret must be gone, and the whole context
    // must stay below 1,300 characters although 2,000 were reported.
    const value = `token=abcdef in ${'x'.repeat(2_000)}`;
    const fail = () =>
      checkpoints.checkpointDurableTaskToolCallOutcome(runId, { ...call, output: { type: 'error-text', value } });
    fail();
    const noted = context();
    expect(noted!.contextJson).not.toContain('abcdef');
    expect(noted!.contextJson!.length).toBeLessThan(1_300);
    // Passes the raw error again. The service normalizes it before comparing, so it matches the
    // shortened text and nothing is written.
    fail();
    expect(context()).toEqual(noted);
  });

  it('is noted beside what others have written or taken back since', () => {
    const { checkpoints, runId, runs, unitOfWork, timestamp } = openRun();
    const start = (toolCallId: string) =>
      checkpoints.checkpointDurableTaskToolCallStart(runId, { ...call, toolCallId }).map(({ content }) => content);
    // After this the service remembers the context it wrote, which the next steps make out of
    // date.
    start('a');
    const theirs = { messages: [...toolCallMessages('theirs')], version: 7 };
    // Written past the service. The stored text no longer equals the remembered one, so the
    // service has to parse it again; 'a' is gone, and the member version must survive.
    runs.replaceContext(runId, JSON.stringify(theirs), timestamp);
    expect(start('b')).toHaveLength(2);
    // The inner operation succeeds and is remembered by the service, then the outer unit of work
    // fails and the stored context goes back. The remembered text must not be used afterwards.
    const change = () =>
      unitOfWork.run(() => {
        start('taken back');
        throw new Error('Disk full');
      });
    expect(change).toThrow('Disk full');
    start('c');
    const { messages, version } = JSON.parse(runs.getContext(runId)!);
    expect(version).toBe(7);
    // Neither 'a', which was overwritten, nor 'taken back', which was rolled back, may reappear.
    expect(messages.map(({ content: [part] }: { content: [typeof call] }) => part.toolCallId)).toEqual([
      'theirs',
      'b',
      'c',
    ]);
  });

  // The checkpoint is checked before the run is looked up, so these refusals do not depend on the
  // run's state.
  it.each([
    ['no id', { toolCallId: '' }, 'Tool identity is invalid'],
    ['a list', { input: [] }, 'Tool input must be an object'],
    ['a number that is none', { input: { x: Number.NaN } }, 'Tool input is invalid'],
  ])('is refused with %s', (_name, members, problem) => {
    const { checkpoints, runId } = openRun();
    expect(() => checkpoints.checkpointDurableTaskToolCallStart(runId, { ...call, ...members })).toThrow(
      `${prefix} ${problem}`,
    );
  });
});

describe('the run of such a call', () => {
  // The wording differs by status: a run that has ended 'is already completed', another one 'has
  // status queued'.
  const conflict = (status: AgentRunStatus) =>
    `${prefix} status conflict: parent Agent Run ${['completed', 'failed', 'cancelled'].includes(status) ? 'is already' : 'has status'} ${status}`;

  // An outcome may reach a run that is queued again, while a new call may not be noted there.
  it.each<[string, AgentRunStatus[]]>([
    ['checkpointDurableTaskToolCallStart', ['running', 'waiting_approval']],
    ['checkpointDurableTaskToolCallOutcome', ['queued', 'running', 'waiting_approval']],
  ])('must be able to take it: %s', (operation, allowedStatuses) => {
    const { checkpoints, startRun } = openAgentExecution();
    for (const status of agentStatuses) {
      // A new run for each status, with the call in its context already. The start then has
      // nothing to add and the outcome finds its call, so the status alone decides.
      const runId = startRun({ status, messages: toolCallMessages('call', call.input) });
      const note = () =>
        operation === 'checkpointDurableTaskToolCallStart'
          ? checkpoints.checkpointDurableTaskToolCallStart(runId, call)
          : checkpoints.checkpointDurableTaskToolCallOutcome(runId, outcome);
      if (allowedStatuses.includes(status)) expect(note).not.toThrow();
      else expect(note).toThrow(conflict(status));
    }
  });

  it('must exist, and have a context unless it is one of the agent', () => {
    const { checkpoints, runCreation, sessionId } = openAgentExecution();
    const start = (runId: string) => () => checkpoints.checkpointDurableTaskToolCallStart(runId, call);
    expect(start('gone')).toThrow(`${prefix} parent Agent Run does not exist`);
    // A blank id differs from its trimmed form and is refused before any lookup, whereas 'gone' is
    // well formed but leads to no run.
    expect(start(' ')).toThrow(`${prefix} Agent Run identity is invalid`);
    // An empty context is assumed for just one kernel; for other runs a context that is null is
    // refused.
    expect(start(runCreation.create({ sessionId, title: 'Transform' }))).toThrow(`${prefix} context is missing`);
  });

  it('knows the call already when it goes on after a restart', () => {
    const { checkpoints, startRun } = openAgentExecution();
    // Queued is allowed here, unlike for the start of a new call.
    const runId = startRun({ status: 'queued', messages: toolCallMessages('call', call.input) });
    const check =
      (run: string, members: object = {}) =>
      () =>
        checkpoints.assertDurableTaskToolCallStarted(run, { ...call, ...members });
    expect(check(runId)()).toEqual([callMessage]);
    // One member differs at a time, so the id, the name and the input are each shown to matter.
    for (const members of [{ toolCallId: 'other' }, { toolName: 'other' }, { input: {} }]) {
      expect(check(runId, members)).toThrow(`${prefix} Tool Call is not persisted or its identity/input differs`);
    }
    expect(check('gone')).toThrow(`${prefix} parent Agent Run does not exist`);
    // This check words its refusal as 'has status' even for a run that has ended, where the
    // checkpoint operations say 'is already'.
    expect(check(startRun({ status: 'failed' }))).toThrow('parent Agent Run has status failed');
    // The run is one that could note its first call, but here nothing is assumed for a null
    // context: a call that should be known needs a context that holds it.
    expect(check(startRun())).toThrow(`${prefix} context is missing`);
  });
});

it('finds the batch of a run that is not settled', () => {
  const { database, startRun, timestamp } = openAgentExecution();
  const runId = startRun();
  const batches = new SQLiteAgentToolBatchRepository(database);
  const times = { created_at: timestamp, updated_at: timestamp };
  // Writes the row directly, so the search is tested without the rules for preparing a batch. The
  // turn number keeps id, ordinal and hash distinct.
  const insert = (turn: number, status: string) =>
    insertRow(database, 'agent_tool_batches', {
      id: `batch ${turn}`,
      run_id: runId,
      turn_ordinal: turn,
      batch_hash: `hash ${turn}`,
      status,
      ...times,
    });
  // A completed batch must not be found, or it would stand in the way of the run's next one.
  insert(0, 'completed');
  expect(batches.findActiveIdentity(runId)).toBeUndefined();
  insert(1, 'running');
  expect(batches.findActiveIdentity(runId)).toEqual({ id: 'batch 1', batchHash: 'hash 1' });
});
