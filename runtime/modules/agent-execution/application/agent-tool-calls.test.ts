/*
 * Runs the tool call lifecycle against a database opened afresh for each test, and checks what is
 * stored afterwards as well as what is returned. A test begins or executes a call through the
 * service, reads it back from the repository, and often compares the card's position or the
 * conversation's status too. Effects write through the same database as the service, which is how
 * the rollback tests can see both undone together. The later groups cover retries, binding to a
 * provider's execution, and how recovery reaches the run and the conversation.
 */
import { describe, expect, it, vi } from 'vitest';
import { openAgentExecution } from '../../../testing/agent-execution-fixture.js';

const rename = {
  toolCallId: 'call',
  toolName: 'vevavi_rename',
  kind: 'vevavi_mutation',
  input: { a: 1, b: 2 },
} as const;

/**
 * Gives each test its own run, with helpers already tied to it. They share the toolCallId 'call',
 * so calling `begin` again reaches the same stored call unless a test overrides the id.
 */
function openRun(run?: Parameters<ReturnType<typeof openAgentExecution>['startRun']>[0]) {
  const opened = openAgentExecution();
  const runId = opened.startRun(run);
  const { database, toolCalls, toolCallReads } = opened;
  return {
    ...opened,
    runId,
    begin: (members: object = {}) => toolCalls.beginAgentToolCall(runId, { ...rename, ...members }),
    // Reads the call anew each time, so it shows what was committed or rolled back. It is meant
    // for use after the call has begun, since the assertion hides a missing one.
    step: () => toolCallReads.findByToolCall(runId, 'call')!,
    /** An effect on the database. */
    moveCard: (x: number) => {
      database.prepare('UPDATE vevavi_nodes SET x = ?').run(x);
      return { x };
    },
    card: () => database.prepare('SELECT x FROM vevavi_nodes').get(),
  };
}

// Both ways of executing must agree on these cases. The effects here ignore `settle`, so the
// checkpointed variant completes the call with the value they return.
describe.each(['executeAtomicToolLoopStep', 'executeCheckpointedToolLoopStep'] as const)('%s', (execute) => {
  it('has its effect once, and gives the first output ever after', () => {
    const { runId, toolCalls, moveCard, step, card } = openRun();
    const effect = vi.fn(() => moveCard(5));
    expect(toolCalls[execute](runId, rename, effect)).toEqual({ x: 5 });
    // The keys are in another order, but inputs are compared in canonical form. This therefore
    // counts as the same call and gets the stored output without running the effect.
    expect(toolCalls[execute](runId, { ...rename, input: { b: 2, a: 1 } }, effect)).toEqual({ x: 5 });
    expect(effect).toHaveBeenCalledOnce();
    expect(card()).toEqual({ x: 5 });
    expect(step()).toMatchObject({ status: 'completed', progress: 100, detail: 'Step completed', output: { x: 5 } });
    expect(() => toolCalls[execute](runId, { ...rename, input: {} }, effect)).toThrow(
      'The same toolCallId is already bound to a different Tool identity or input',
    );
  });

  it('fails with its effect and is not tried again', () => {
    const { runId, toolCalls, step } = openRun();
    const effect = vi.fn(() => {
      throw new Error('No such card');
    });
    expect(() => toolCalls[execute](runId, rename, effect)).toThrow('No such card');
    expect(step()).toMatchObject({ status: 'failed', progress: 100, detail: 'No such card', error: 'No such card' });
    // Both methods force maxAttempts to 1. The failed call is already at attempt 1, so beginning
    // it again throws before the effect is reached.
    expect(() => toolCalls[execute](runId, rename, effect)).toThrow(
      'This Agent Tool Call reached its maximum attempt count',
    );
    expect(effect).toHaveBeenCalledOnce();
  });

  it('tells of both failures when the first cannot be noted', () => {
    const { runId, toolCalls, toolCallWrites } = openRun();
    const effectError = new Error('No such card');
    const stateError = new Error('Disk full');
    // Makes the write of the failure state throw, so the service has two errors to report. Both
    // must survive in the AggregateError, the effect's own error first.
    vi.spyOn(toolCallWrites, 'fail').mockImplementation(() => {
      throw stateError;
    });
    const run = () =>
      toolCalls[execute](runId, rename, () => {
        throw effectError;
      });
    // Only the common end of the message is checked, because each method opens it with its own
    // words about what became of the effect.
    const message = expect.stringContaining('the Agent Tool Call failure state could not be persisted');
    expect(run).toThrow(expect.objectContaining({ message, errors: [effectError, stateError] }));
  });
});

describe('an atomic effect', () => {
  it('leaves nothing when the call cannot be completed', () => {
    const { runId, toolCalls, moveCard, card, setStepStatus, step } = openRun();
    const run = () =>
      toolCalls.executeAtomicToolLoopStep(runId, rename, () => {
        // The cancellation happens inside the effect's transaction, so completing the call throws
        // and the rollback takes back the cancellation along with the card's move. The call is
        // then unsettled again, which is why it ends as 'failed' and not 'cancelled'.
        setStepStatus(step().id, 'cancelled');
        return moveCard(5);
      });
    expect(run).toThrow('Agent Tool Call is cancelled');
    expect(card()).toEqual({ x: 0 });
    expect(step()).toMatchObject({ status: 'failed' });
  });
});

describe('an effect with a transaction of its own', () => {
  it('settles the call in that transaction, once', () => {
    const { runId, toolCalls, unitOfWork, step } = openRun();
    const run = () =>
      toolCalls.executeCheckpointedToolLoopStep(runId, rename, (settle) => {
        // This transaction commits before the second `settle` throws. The error path then tries to
        // fail the call, but a completed call is left as it is, so 'inside' remains the output.
        unitOfWork.run(() => settle('inside'));
        settle('again');
      });
    expect(run).toThrow('Agent Tool Call cannot be completed more than once');
    expect(step()).toMatchObject({ status: 'completed', output: 'inside' });
  });

  it('fails the call when the transaction is rolled back', () => {
    const { runId, toolCalls, unitOfWork, moveCard, card, step } = openRun();
    const run = () =>
      toolCalls.executeCheckpointedToolLoopStep(runId, rename, (settle) =>
        unitOfWork.run(() => {
          // The completion joins the surrounding transaction, so the later throw undoes the output
          // together with the card's move. Only then can the failure be recorded, because the call
          // no longer reads as completed.
          settle(moveCard(5));
          throw new Error('No space for the file');
        }),
      );
    expect(run).toThrow('No space for the file');
    expect(card()).toEqual({ x: 0 });
    expect(step()).toMatchObject({ status: 'failed', error: 'No space for the file' });
    expect(step()).not.toHaveProperty('output');
  });
});

describe('a tool call', () => {
  it('begins again while attempts are left', () => {
    const { begin, toolCalls, session } = openRun();
    const { step, ...answer } = begin({ maxAttempts: 2 });
    expect(answer).toEqual({ reused: false });
    expect(step).toMatchObject({
      status: 'running',
      progress: 8,
      detail: 'Started execution',
      attempt: 1,
      maxAttempts: 2,
    });
    expect(session()).toMatchObject({ status: 'running' });
    toolCalls.failAgentToolCall(step.id, 'Busy', true);
    // No limit is passed here, yet the second attempt is allowed: a known call keeps the limit
    // stored when it first began. The next begin finds attempt 2 of 2 and throws, although the
    // call is still running.
    expect(begin().step).toMatchObject({ status: 'running', detail: 'Recovering execution', attempt: 2 });
    expect(begin).toThrow('This Agent Tool Call reached its maximum attempt count');
  });

  // The limit is held between 1 and 5, and both 0 and a missing value fall back to 1.
  it.each([
    [9, 5],
    [0, 1],
    [undefined, 1],
  ])('with %s attempts gets %s', (maxAttempts, expected) => {
    expect(openRun().begin({ maxAttempts }).step.maxAttempts).toBe(expected);
  });

  it('is refused when somebody else makes it, or the user has stopped it', () => {
    const { begin, runId, toolCalls, toolCallWrites, setStepStatus, sessionId, timestamp } = openRun();
    setStepStatus(begin().step.id, 'cancelled');
    expect(begin).toThrow('This Agent Tool Call was cancelled by the user');
    // This call is completed and has another tool name, yet the error speaks of its owner.
    // Ownership is checked first, so a durable task's output is never handed to the tool loop.
    toolCallWrites.insertDurableTaskAgentToolCall({
      id: 'step',
      runId,
      sessionId,
      toolCallId: 'task',
      toolName: 'a',
      kind: 'read',
      inputJson: '{}',
      timestamp,
      durableTaskId: 'task',
      durableTaskItemId: 'item',
      status: 'completed',
      progress: 100,
      attempt: 1,
      maxAttempts: 1,
    });
    expect(() => begin({ toolCallId: 'task' })).toThrow(
      'This Agent Tool Call is managed by a Durable Task and cannot be executed by ToolLoop',
    );
    expect(() => toolCalls.beginAgentToolCall('gone', rename)).toThrow('Agent Run does not exist');
  });

  it.each([
    [true, 1, { status: 'queued', progress: 8 }],
    [true, 3, { status: 'failed', progress: 100 }],
    [false, 1, { status: 'failed', progress: 100 }],
  ])('that fails (retryable: %s) in attempt %s of 3 is %j', (retryable, attempt, expected) => {
    const { begin, toolCalls, step } = openRun();
    // The first pass inserts the call at attempt 1 and each later pass restarts it, so three
    // passes leave it at attempt 3 of 3. With none left, even a retryable failure is final.
    for (let made = 0; made < attempt; made += 1) begin({ maxAttempts: 3 });
    toolCalls.failAgentToolCall(step().id, 'Busy', retryable);
    expect(step()).toMatchObject({ ...expected, attempt, detail: 'Busy', error: 'Busy' });
  });

  it('keeps its end', () => {
    const { begin, toolCalls, step, setStepStatus } = openRun();
    const { id } = begin().step;
    // Completing without an output stores null, which reads back as no `output` property. The
    // second completion returns early, so 'second' is not stored either.
    toolCalls.completeAgentToolCall(id);
    toolCalls.completeAgentToolCall(id, 'second');
    toolCalls.failAgentToolCall(id, 'late');
    toolCalls.markAgentToolCallProviderRecovery(id, 45, 'late');
    expect(step()).toMatchObject({ status: 'completed', detail: 'Step completed' });
    expect(step()).not.toHaveProperty('output');
    setStepStatus(id, 'cancelled');
    // Failing a cancelled call does nothing, whereas completing one throws, so that a late result
    // is not taken for a success.
    toolCalls.failAgentToolCall(id, 'late');
    expect(() => toolCalls.completeAgentToolCall(id)).toThrow('Agent Tool Call is cancelled');
    expect(() => toolCalls.completeAgentToolCall('gone')).toThrow('Agent Tool Call does not exist');
  });

  it('is bound to one execution of a provider', () => {
    const { begin, toolCalls } = openRun();
    const { id } = begin().step;
    const bind = (executionId: string) => toolCalls.checkpointAgentToolCallExternalExecution(id, executionId);
    expect(bind(' remote-1 ')).toMatchObject({
      externalExecutionId: 'remote-1',
      detail: 'The remote task was submitted and is waiting for a result',
    });
    // Binding the same id again is accepted, so a caller may repeat the checkpoint. A different id
    // is refused, as it would point the call at another execution's result.
    expect(bind('remote-1').externalExecutionId).toBe('remote-1');
    expect(() => bind('remote-2')).toThrow('Agent Tool Call is already bound to a different Provider execution ID');
    expect(() => bind(' ')).toThrow('Provider execution ID cannot be empty');
    toolCalls.completeAgentToolCall(id);
    // A late checkpoint still succeeds after completion, but must not put the waiting text back
    // over the final detail.
    expect(bind('remote-1').detail).toBe('Step completed');
  });

  it('refreshes its card on the canvas with each change of its state', () => {
    const { begin, toolCalls, operationNodes } = openRun();
    const refresh = vi.spyOn(operationNodes, 'updateAgentToolCallVevaviNode');
    const { id } = begin({ maxAttempts: 2 }).step;
    toolCalls.failAgentToolCall(id, 'Busy', true);
    toolCalls.markAgentToolCallProviderRecovery(id, 45, 'Fetching');
    toolCalls.completeAgentToolCall(id);
    // Three refreshes, for the requeue, the recovery and the completion. Beginning the call is not
    // among them, although the spy was already in place.
    expect(refresh.mock.calls).toEqual([[id], [id], [id]]);
  });
});

describe('the recovery of a paid execution', () => {
  // Progress is rounded and then held between 8 and 99: 44.6 becomes 45, 3 is raised to 8, and 120
  // is cut to 99, so a result still being fetched never shows as finished.
  it.each([
    [3, 8],
    [44.6, 45],
    [120, 99],
  ])('at %s percent shows %s, and revives a failed run', (progress, shown) => {
    const { begin, runId, runs, runReads, toolCalls, session, timestamp } = openRun();
    const { id } = begin().step;
    // A failed call does not count as settled, so recovery may set it running again, unlike a
    // completed or cancelled one.
    toolCalls.failAgentToolCall(id, 'Crashed');
    runs.persistCleanupFailure(runId, { status: 'failed', detail: 'Crashed', timestamp });
    const recovering = { status: 'running', progress: shown, detail: 'Fetching' };
    expect(toolCalls.markAgentToolCallProviderRecovery(id, progress, 'Fetching')).toMatchObject(recovering);
    expect(runReads.get(runId)).toMatchObject(recovering);
    expect(session()).toMatchObject({ status: 'running' });
  });

  it.each(['completed', 'cancelled'] as const)('leaves a run alone that was %s', (status) => {
    const { begin, runId, runReads, runUpdates, toolCalls, session } = openRun();
    const { id } = begin().step;
    runUpdates.update(runId, { status, detail: 'Ended' });
    const before = session().status;
    // The call itself goes back to running even though its run has ended. The run is read after
    // the write, and as it is not running, the conversation's status is not changed.
    expect(toolCalls.markAgentToolCallProviderRecovery(id, 45, 'Fetching').status).toBe('running');
    expect(runReads.get(runId)).toMatchObject({ status, detail: 'Ended' });
    expect(session().status).toBe(before);
  });

  it('leaves a node to the run that has begun there since', () => {
    const { begin, runId, runReads, runUpdates, toolCalls, startRun } = openRun({ vevaviNodeId: 'card' });
    const { id } = begin().step;
    runUpdates.update(runId, { status: 'failed' });
    const next = startRun({ vevaviNodeId: 'card' });
    expect(toolCalls.markAgentToolCallProviderRecovery(id, 45, 'Fetching').status).toBe('running');
    // The old run stays failed, since reviving it would leave two runs active on one node.
    expect([runId, next].map((run) => runReads.get(run)!.status)).toEqual(['failed', 'running']);
  });
});

it('does not show the tool calls of a node in the status of the conversation', () => {
  const { begin, toolCalls, session } = openRun({ vevaviNodeId: 'card' });
  const before = session().status;
  const { id } = begin().step;
  toolCalls.markAgentToolCallProviderRecovery(id, 45, 'Fetching');
  expect(session().status).toBe(before);
});
