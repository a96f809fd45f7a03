/*
 * Checks what the next start makes of runs and tool calls that a crash left half done. A test
 * builds the leftover state through the services of a fixture, calls one or both recovery methods
 * on that same state and reads the stored rows back. recoverInterruptedDurableTasks settles,
 * queues or fails what was under way and refreshes cards, while
 * reconcileOrphanedPiDurableTaskCheckpoints answers calls in queued contexts that were never
 * begun. Some tests recover twice, since a second start must leave settled rows alone.
 */
import { describe, expect, it, vi } from 'vitest';
import type { AgentRun } from '../../../../shared/contracts/agent-execution.js';
import { toolCallMessages } from '../../../testing/agent-execution-fixture.js';
import { openAgentRunEndings } from '../../../testing/agent-run-endings-fixture.js';
import { openApproval } from '../../../testing/approval-fixture.js';

/**
 * Tests add the toolCallId and, where it matters, maxAttempts. The toolName differs from the
 * capability behind bash, which the orphan tests below depend on.
 */
const rename = { toolName: 'vevavi_rename', kind: 'vevavi_mutation', input: {} } as const;

describe('after a crash', () => {
  // The first attempt is already used up when recovery looks. With maxAttempts 2 one is left, so
  // the call is queued; with none given the first was the last, so it fails. The third case has no
  // attempt left either, yet reports the missing checkpoint, so that reason comes first.
  it.each([
    ['one attempt left', { maxAttempts: 2 }, 'queued', 'Waiting to recover after restart'],
    ['its last attempt', {}, 'failed', 'Execution was interrupted after the maximum number of attempts'],
    ['no context', { noContext: true }, 'failed', 'Execution was interrupted without a recovery checkpoint'],
  ])('a tool call with %s says so', (_case, { noContext, maxAttempts }: Record<string, unknown>, status, error) => {
    const { startRun, toolCalls, toolCallReads, runtimeRecovery, operationNodes } = openAgentRunEndings();
    // An empty list of messages still counts as a context; leaving the messages out gives a run
    // without a checkpoint.
    const runId = startRun(noContext ? {} : { messages: [] });
    const definition = { ...rename, toolCallId: 'call', maxAttempts: maxAttempts as number };
    const { step } = toolCalls.beginAgentToolCall(runId, definition);
    // Spied on after the call has begun, so that the count below holds refreshes from recovery
    // alone.
    const refreshCard = vi.spyOn(operationNodes, 'updateAgentToolCallVevaviNode');
    runtimeRecovery.recoverInterruptedDurableTasks();
    const settled = toolCallReads.get(step.id);
    expect(settled).toMatchObject({ status, error });

    // A start that died before it could refresh the card is made up for.
    runtimeRecovery.recoverInterruptedDurableTasks();
    // One refresh for each recovery: the second finds the step by its error text, although the
    // first has already settled it.
    expect(refreshCard.mock.calls).toEqual([[step.id], [step.id]]);
    expect(toolCallReads.get(step.id)).toEqual(settled);
  });

  it('a run of the agent waits to go on, and its conversation is free', () => {
    const { startRun, runtimeRecovery, run, session } = openAgentRunEndings();
    const runId = startRun({ messages: toolCallMessages('call', {}, 'result') });
    // Read before recovery, to prove that queueing the run keeps its messages exactly as they
    // were.
    const { context_json } = run(runId);
    runtimeRecovery.recoverInterruptedDurableTasks();
    expect(run(runId)).toMatchObject({
      status: 'queued',
      progress: 0,
      tool_name: 'agent',
      context_json,
      detail: 'Waiting to recover the Agent Session after restart',
    });
    // A queued run does not hold the session, so the user can go on talking while it waits.
    expect(session()).toMatchObject({ status: 'ready' });
  });

  it('what has ended stays as it is', () => {
    const { startRun, runtimeRecovery, toolCalls, completion, cancellation, database } = openAgentRunEndings();
    const completed = startRun({ messages: [] });
    toolCalls.executeAtomicToolLoopStep(completed, { ...rename, toolCallId: 'call' }, () => 'done');
    completion.completeAgentRun({ runId: completed, message: 'A cat', detail: 'Done' });
    const cancelled = startRun();
    toolCalls.beginAgentToolCall(cancelled, { ...rename, toolCallId: 'call' });
    cancellation.cancelAgentRun(cancelled);
    // Whole rows of all three tables are compared, so a changed timestamp or revision would fail
    // the test as well as a changed status.
    const rows = () =>
      ['agent_runs', 'agent_tool_calls', 'sessions'].map((table) => database.prepare(`SELECT * FROM ${table}`).all());
    const before = rows();
    runtimeRecovery.recoverInterruptedDurableTasks();
    runtimeRecovery.reconcileOrphanedPiDurableTaskCheckpoints();
    expect(rows()).toEqual(before);
  });

  it('a question can still be answered, unless it was a command that asked', () => {
    // This approval outlives the process: recovery leaves the question in place, and the later
    // decision sets the run going again.
    const asked = openApproval();
    asked.pause();
    asked.runtimeRecovery.recoverInterruptedDurableTasks();
    asked.decide('allow_once');
    expect(asked.run(asked.runId)).toMatchObject({ status: 'running' });

    // With in_process completion, the code that would act on the answer died with the process. The
    // run therefore fails and its question is removed.
    const { pause, runtimeRecovery, run, runId } = openApproval({ vevaviNodeId: 'card', completion: 'in_process' });
    pause();
    runtimeRecovery.recoverInterruptedDurableTasks();
    expect(run(runId)).toMatchObject({
      status: 'failed',
      progress: 100,
      approval_json: null,
      detail: 'The app restart interrupted this operation. Start it again',
    });
  });

  it.each(['Direct image generation', '直接生成视频', 'Vevavi image transform'])(
    'a command (%s) is over unless it has a durable task, so that its card is free again',
    async (title) => {
      const { runCreation, sessionId, runs, timestamp, runtimeRecovery, bindTask, run } = openAgentRunEndings();
      // The three runs below take the same card in turn; each of the first two is failed by
      // recovery before the next one starts.
      const start = () => runCreation.create({ sessionId, title, kernel: 'pi', vevaviNodeId: 'card' });
      const abandoned = start();
      runtimeRecovery.recoverInterruptedDurableTasks();
      expect(run(abandoned)).toMatchObject({ status: 'failed', progress: 100 });
      const agreedTo = start();
      // A noted call without a result, and without a task bound to it. Having a context does not
      // keep a command alive.
      const question = { messages: toolCallMessages('direct-image-1', {}) };
      runs.replaceContext(agreedTo, JSON.stringify(question), timestamp);
      runtimeRecovery.recoverInterruptedDurableTasks();
      expect(run(agreedTo)).toMatchObject({ status: 'failed', progress: 100 });
      const carriedOn = start();
      // The same toolCallId as before, now bound to a durable task. This binding makes the
      // difference between failed and queued.
      await bindTask(carriedOn, 'direct-image-1', { capability: 'ambrel.cli.execute' });
      runtimeRecovery.recoverInterruptedDurableTasks();
      expect(run(carriedOn)).toMatchObject({ status: 'queued' });
    },
  );

  it('a conversation that begins with the words of a command goes on all the same', () => {
    const { runCreation, sessionId, runs, timestamp, runtimeRecovery, run } = openAgentRunEndings();
    // Worded like a command but created without a vevaviNodeId, so it is treated as a conversation
    // and queued.
    const runId = runCreation.create({ sessionId, title: '直接生成图片', kernel: 'pi' });
    runs.replaceContext(runId, '{"messages":[]}', timestamp);
    runtimeRecovery.recoverInterruptedDurableTasks();
    expect(run(runId)).toMatchObject({ status: 'queued' });
  });

  it('every card of an interrupted call is refreshed, also when the clock was set back', () => {
    const { startRun, toolCalls, runtimeRecovery, operationNodes, database } = openAgentRunEndings();
    const future = startRun({ messages: [] });
    toolCalls.beginAgentToolCall(future, { ...rename, toolCallId: 'later' });
    runtimeRecovery.recoverInterruptedDurableTasks();
    // Only the first call exists yet, so it alone moves to the future. The next recovery stamps
    // its own call with an earlier time, and a search for the latest updated_at would miss that
    // one.
    database.exec("UPDATE agent_tool_calls SET updated_at = '2999-01-01T00:00:00.000Z'");
    const { step } = toolCalls.beginAgentToolCall(startRun({ messages: [] }), { ...rename, toolCallId: 'call' });
    const refreshCard = vi.spyOn(operationNodes, 'updateAgentToolCallVevaviNode');
    runtimeRecovery.recoverInterruptedDurableTasks();
    expect(refreshCard).toHaveBeenCalledWith(step.id);
  });

  // These runs have the tool_runtime kernel. A begun write with 2 attempts waits for its second,
  // while one with a single attempt fails and asks for confirmation, because nobody knows whether
  // the write took effect. A run with a durable task is left running.
  it.each<[string, Partial<AgentRun>, { attempts?: number; durable?: boolean; noContext?: boolean }]>([
    ['waits', { status: 'queued', progress: 8, detail: 'Waiting to recover after restart' }, { attempts: 2 }],
    ['failed', { status: 'failed', detail: 'The write step was interrupted and needs confirmation' }, { attempts: 1 }],
    [
      'failed',
      { status: 'failed', detail: 'Execution was interrupted without a recovery checkpoint' },
      { noContext: true },
    ],
    ['runs on', { status: 'running' }, { durable: true }],
  ])('a run of an older version %s', async (_case, expected, { attempts, durable, noContext }) => {
    const opened = openAgentRunEndings();
    const { runCreation, sessionId, runs, toolCalls, timestamp, runtimeRecovery, runReadService, session } = opened;
    const runId = runCreation.create({ sessionId, title: 'Run', kernel: 'tool_runtime' });
    if (!noContext) runs.replaceContext(runId, '{"messages":[]}', timestamp);
    if (attempts) toolCalls.beginAgentToolCall(runId, { ...rename, toolCallId: 'call', maxAttempts: attempts });
    if (durable) {
      // The task is on attempt 1 of 1 and still is not failed, since durable tasks are carried on
      // by their own recovery.
      const { durableTaskId, itemId, capability } = await opened.bindTask(runId, 'task');
      opened.taskProjections.projectDurableTaskAgentToolCall(
        {
          agentRunId: runId,
          sessionId,
          toolCallId: 'task',
          capability,
          kind: 'read',
          durableTaskId,
          durableTaskItemId: itemId,
          input: {},
        },
        { itemId, status: 'running', attempt: 1, maxAttempts: 1, progress: 0 },
      );
    }
    runtimeRecovery.recoverInterruptedDurableTasks();
    expect(runReadService.get(runId)).toMatchObject(expected);
    // The session follows the run: it stays running only where the durable task does.
    expect(session().status).toBe(durable ? 'running' : 'ready');
  });
});

describe('a call that was noted and never begun', () => {
  const call = (toolCallId: string, toolName: string) => ({
    role: 'assistant' as const,
    content: [{ type: 'tool-call' as const, toolCallId, toolName, input: {} }],
  });

  it('gets an error for an answer', async () => {
    const { startRun, toolCalls, bindTask, runtimeRecovery, context, run } = openAgentRunEndings();
    // Only the first call is an orphan. The second has a task binding, the third has a step with
    // its toolCallId, and browser is not among the tools that recovery answers for.
    const messages = [call('lost', 'bash'), call('bound', 'edit'), call('begun', 'write'), call('asked', 'browser')];
    const runId = startRun({ status: 'queued', messages });
    await bindTask(runId, 'bound');
    // Also makes the first call eligible: an orphan is answered only if the run has a step of
    // another capability than its own.
    toolCalls.beginAgentToolCall(runId, { ...rename, toolCallId: 'begun' });
    runtimeRecovery.reconcileOrphanedPiDurableTaskCheckpoints();
    const output = { type: 'error-text', value: expect.stringContaining('The call was settled automatically') };
    const result = { type: 'tool-result', toolCallId: 'lost', toolName: 'bash', output };
    expect(context(runId)).toEqual({ messages: [...messages, { role: 'tool', content: [result] }] });
    const { context_revision } = run(runId);
    // The other three calls are still unresolved, but none is an orphan, so the context is not
    // written again and its revision stays.
    runtimeRecovery.reconcileOrphanedPiDurableTaskCheckpoints();
    expect(run(runId).context_revision).toBe(context_revision);
  });

  it('stays open while a group of calls is, when nothing else was done, and in a context that cannot be read', () => {
    const { startRun, toolCalls, addBatch, runtimeRecovery, database } = openAgentRunEndings();
    // The step gets another toolCallId, so the noted bash call itself remains without one.
    const start = (toolName: string) => {
      const runId = startRun({ status: 'queued', messages: [call('lost', 'bash')] });
      toolCalls.beginAgentToolCall(runId, { ...rename, toolName, toolCallId: 'other' });
      return runId;
    };
    // Without the batch this run would qualify, as its step is a rename and not a shell command.
    addBatch(start('vevavi_rename'), 'lost');
    // The only step has the very capability of bash, so nothing else was done and the call stays
    // open.
    start('system.shell.exec');
    // Parsing this context throws; the run is skipped and keeps its damaged text.
    database.prepare("UPDATE agent_runs SET context_json = '{' WHERE id = ?").run(start('vevavi_rename'));
    const rows = () => database.prepare('SELECT * FROM agent_runs').all();
    const before = rows();
    runtimeRecovery.reconcileOrphanedPiDurableTaskCheckpoints();
    expect(rows()).toEqual(before);
  });
});
