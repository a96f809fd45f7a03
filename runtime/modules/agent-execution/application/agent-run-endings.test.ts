/*
 * Checks the three ways a run ends here: with an answer, through a session that could not be
 * released, and by being stopped. Each test opens a fresh fixture, brings a run into some state,
 * ends it through one of the services and reads back the run, its tool calls, its context and the
 * conversation. The recurring rules are that a run ends once, that finished work is kept, and that
 * a run of a node does not change the conversation.
 */
import { describe, expect, it, vi } from 'vitest';
import type { AgentRunStatus } from '../../../../shared/contracts/agent-execution.js';
import { toolCallMessages } from '../../../testing/agent-execution-fixture.js';
import { openAgentRunEndings } from '../../../testing/agent-run-endings-fixture.js';

/**
 * Lacks a toolCallId on purpose: each use adds its own, which is what tells the calls of a run
 * apart.
 */
const rename = { toolName: 'vevavi_rename', kind: 'vevavi_mutation', input: {} } as const;

describe('completing a run', () => {
  // The spaces around the message are there to show that it is trimmed before it is stored.
  const answer = { message: ' Here is your cat. ', detail: 'Done' };

  it('ends it once, with its answer in the conversation', () => {
    const { startRun, completion, run, messages, session } = openAgentRunEndings();
    // The call already has its result, so nothing in the context holds the completion back.
    const runId = startRun({ messages: toolCallMessages('call', {}, 'result') });
    expect(completion.completeAgentRun({ runId, ...answer })).toBe(true);
    expect(run(runId)).toMatchObject({ status: 'completed', progress: 100, detail: 'Done', context_json: null });
    expect(messages()).toEqual([{ role: 'assistant', kind: 'message', content: 'Here is your cat.' }]);
    expect(session()).toMatchObject({ status: 'completed' });

    // Repeating the same message and detail is accepted as a retry and answers false. A change in
    // either one is an error, as the run would then have two final results.
    expect(completion.completeAgentRun({ runId, ...answer })).toBe(false);
    for (const other of [{ message: 'Another cat' }, { detail: 'Another detail' }]) {
      expect(() => completion.completeAgentRun({ runId, ...answer, ...other })).toThrow(
        'Agent Run already completed with a different final result',
      );
    }
    // Neither the retry nor the two refused attempts added a second answer.
    expect(messages()).toHaveLength(1);
  });

  // A retry is recognised here as well, although no answer was written to the conversation that it
  // could be compared with.
  it('of a node leaves the conversation alone', () => {
    const { startRun, completion, run, messages, session } = openAgentRunEndings();
    const before = session();
    const runId = startRun({ vevaviNodeId: 'card' });
    expect(completion.completeAgentRun({ runId, ...answer })).toBe(true);
    expect(completion.completeAgentRun({ runId, ...answer })).toBe(false);
    expect(run(runId)).toMatchObject({ status: 'completed' });
    expect([messages(), session()]).toEqual([[], before]);
  });

  // Quotation marks around a generated title are dropped. One that holds nothing but spaces and an
  // ellipsis counts as no title, so the provisional one stays, as it does when none is given. The
  // title ends up settled in all three cases.
  it.each([
    ['“A cat on a chair”', 'A cat on a chair'],
    [' … ', 'Draw a cat'],
    [undefined, 'Draw a cat'],
  ])('names a new conversation: %s', (generatedSessionTitle, title) => {
    const { startRun, completion, database, session } = openAgentRunEndings();
    database.exec("UPDATE sessions SET title = 'Draw a cat', title_state = 'provisional'");
    completion.completeAgentRun({ runId: startRun(), ...answer, generatedSessionTitle });
    expect(session()).toMatchObject({ title, title_state: 'settled' });
  });

  // Text that is still queued makes the completion answer false instead of throwing: the run stays
  // at work, can take the text in, and may then complete with the very same answer.
  it('waits for what the user has added', () => {
    const { startRun, completion, steering, sessionId, run } = openAgentRunEndings();
    const runId = startRun();
    steering.queue({ runId, sessionId, userText: 'Make it black' });
    expect(completion.completeAgentRun({ runId, ...answer })).toBe(false);
    expect(run(runId)).toMatchObject({ status: 'running' });
    steering.consumeQueued(runId);
    expect(completion.completeAgentRun({ runId, ...answer })).toBe(true);
  });

  it('is refused while something is open, and once it has ended otherwise', () => {
    const { startRun, completion, toolCalls, cancellation, addBatch, run } = openAgentRunEndings();
    const complete =
      (runId: string, message = 'Done') =>
      () =>
        completion.completeAgentRun({ runId, detail: '', message });
    // Three runs, each held open by one thing: a batch, a begun tool call, or a call in the
    // context that has no result. That way each refusal can be traced to its own cause.
    const withBatch = startRun();
    addBatch(withBatch);
    const withToolCall = startRun();
    toolCalls.beginAgentToolCall(withToolCall, { ...rename, toolCallId: 'call' });
    const withUnansweredCall = startRun({ messages: toolCallMessages('call') });
    expect(complete(withBatch)).toThrow('Agent Tool batch is not settled, so the Run cannot complete');
    expect(complete(withToolCall)).toThrow('Agent Tool Call is not settled, so the Agent Run cannot complete');
    expect(complete(withUnansweredCall)).toThrow('Agent Run context still contains an unfinished Tool Call');
    // The same run gives a different error for a blank message, so the message is judged before
    // the context is.
    expect(complete(withUnansweredCall, ' ')).toThrow('Agent final message cannot be empty');
    expect(complete('gone')).toThrow('Agent Run does not exist');
    expect(run(withUnansweredCall)).toMatchObject({ status: 'running' });
    // Stopping the run also settles its open call, so the refusal that follows is about the ended
    // run and no longer about the call.
    cancellation.cancelAgentRun(withToolCall);
    expect(complete(withToolCall)).toThrow('An ended Agent Run cannot be completed again');
  });
});

describe('a session that could not be released', () => {
  it('fails its run and the open tool calls, and is told of once', () => {
    const { startRun, cleanupFailures, toolCalls, toolCallReads, run, session } = openAgentRunEndings();
    const runId = startRun();
    const { step } = toolCalls.beginAgentToolCall(runId, { ...rename, toolCallId: 'call' });
    // Reasons are trimmed before they are compared, so the second record is the same as the first
    // and adds nothing. The third differs and is appended to the detail after '；'.
    expect(cleanupFailures.record(runId, ' The browser hangs ')).toBe('failed');
    expect(cleanupFailures.record(runId, 'The browser hangs')).toBe('failed');
    cleanupFailures.record(runId, 'So does the shell');
    expect(run(runId)).toMatchObject({ status: 'failed', detail: 'The browser hangs；So does the shell' });
    // The call was closed by the first failure and keeps that reason; the later one reaches the
    // run's detail alone.
    expect(toolCallReads.get(step.id)).toMatchObject({ status: 'failed', error: 'The browser hangs' });
    expect(session()).toMatchObject({ status: 'ready' });
  });

  it('leaves a result that the run has reached', () => {
    const { startRun, completion, cleanupFailures, run } = openAgentRunEndings();
    const runId = startRun();
    completion.completeAgentRun({ runId, message: 'A cat', detail: 'Done' });
    // The run stays completed and the answer tells the caller so. The reason is still added to the
    // detail, cut from 3,000 to 2,000 characters.
    expect(cleanupFailures.record(runId, 'x'.repeat(3_000))).toBe('completed');
    expect(run(runId)).toMatchObject({ status: 'completed', detail: `Done；${'x'.repeat(2_000)}` });
  });
});

describe('stopping a run', () => {
  /** Carries the call out in the tool loop. */
  const finish = (opened: ReturnType<typeof openAgentRunEndings>, runId: string, toolCallId: string, output: unknown) =>
    opened.toolCalls.executeAtomicToolLoopStep(runId, { ...rename, toolCallId }, () => output);

  it('keeps what its tools have finished, says so, and ends the rest', async () => {
    const opened = openAgentRunEndings();
    const { startRun, toolCalls, toolCallReads, cancellation, taskProjections, bindTask, operationNodes } = opened;
    // Four calls in four states: 'told' has its result in the context, 'looped' is finished by the
    // tool loop, 'task' by a durable task, and 'open' never finishes. Their results are passed as
    // undefined except for 'told', so the context starts with three unanswered calls.
    const runId = startRun({
      messages: ['told', 'looped', 'task', 'open'].flatMap((id) =>
        toolCallMessages(id, {}, id === 'told' ? 1 : undefined),
      ),
    });
    finish(opened, runId, 'looped', { renamed: true });
    // A call that a durable task carries out gets its outcome by projection from the task's item,
    // not from the tool loop, so it has to be bound to a task first.
    const { durableTaskId, itemId, sessionId, capability } = await bindTask(runId, 'task');
    taskProjections.projectDurableTaskAgentToolCall(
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
      { itemId, status: 'completed', attempt: 1, maxAttempts: 1, progress: 100, output: { nodes: 3 } },
    );
    const { step: open } = toolCalls.beginAgentToolCall(runId, { ...rename, toolCallId: 'open' });
    // Set up after the calls have begun and finished, so it records just the cards that the
    // cancellation itself refreshes.
    const refreshCard = vi.spyOn(operationNodes, 'updateAgentToolCallVevaviNode');

    expect(cancellation.cancelAgentRun(runId)).toBe(true);
    // The count is 2 for 'looped' and 'task'. 'told' is left out, as its result was already in the
    // context, and 'open' has no outcome.
    expect(opened.run(runId)).toMatchObject({
      status: 'cancelled',
      progress: 100,
      detail: 'The user stopped the task; 2 atomic Tool outcomes completed and were preserved',
    });
    const result = (toolCallId: string, value: unknown) => toolCallMessages(toolCallId, {}, value)[1];
    // Existing messages keep their place and the recovered results go to the end, here 'task'
    // before 'looped'. 'open' stays without a result, because it belongs to no batch.
    expect(opened.context(runId)).toEqual({
      messages: [
        ...toolCallMessages('told', {}, 1),
        ...['looped', 'task', 'open'].flatMap((id) => toolCallMessages(id)),
        result('task', { nodes: 3 }),
        result('looped', { renamed: true }),
      ],
    });
    expect(toolCallReads.get(open.id)).toMatchObject({ status: 'cancelled', error: 'The user stopped the task' });
    expect(toolCallReads.findByToolCall(runId, 'looped')).toMatchObject({ status: 'completed' });
    expect(refreshCard.mock.calls).toEqual([[open.id]]);
    expect(opened.session()).toMatchObject({ status: 'ready' });
  });

  // A late stop answers false and leaves the rows as they are, while an unknown run is an error. A
  // caller can thus tell a run that has already ended from one that never was.
  it.each<AgentRunStatus>(['completed', 'failed', 'cancelled'])('changes nothing once it has %s', (status) => {
    const { startRun, cancellation, database } = openAgentRunEndings();
    const runId = startRun({ status });
    const rows = () => database.prepare('SELECT * FROM agent_runs, sessions').all();
    const before = rows();
    expect(cancellation.cancelAgentRun(runId)).toBe(false);
    expect(rows()).toEqual(before);
    expect(() => cancellation.cancelAgentRun('gone')).toThrow('Agent Run does not exist');
  });

  it('of a node leaves the conversation at work', () => {
    const { startRun, cancellation, session } = openAgentRunEndings();
    // The conversation has a run of its own, which set its status to running. Stopping the node's
    // run must not turn that into ready.
    startRun();
    cancellation.cancelAgentRun(startRun({ vevaviNodeId: 'card' }));
    expect(session()).toMatchObject({ status: 'running' });
  });

  it('always succeeds, whatever stored text is damaged', () => {
    const opened = openAgentRunEndings();
    const { startRun, cancellation, database, run, context } = opened;
    const damagedOutput = startRun({ messages: [...toolCallMessages('bad'), ...toolCallMessages('good')] });
    for (const id of ['bad', 'good']) finish(opened, damagedOutput, id, {});
    // A lone brace cannot be parsed. That output is skipped and the other one kept, so the detail
    // counts 1 outcome where two calls had finished.
    database.exec("UPDATE agent_tool_calls SET output_json = '{' WHERE tool_call_id = 'bad'");
    cancellation.cancelAgentRun(damagedOutput, 'Stop');
    expect(run(damagedOutput).detail).toBe('Stop; 1 atomic Tool outcome completed and was preserved');

    const damagedContext = startRun();
    // With a context that cannot be read there is nothing to add results to, so it is emptied and
    // the run still ends as cancelled.
    database.prepare("UPDATE agent_runs SET context_json = '{' WHERE id = ?").run(damagedContext);
    cancellation.cancelAgentRun(damagedContext);
    expect([run(damagedContext).status, context(damagedContext)]).toEqual(['cancelled', null]);
    // A call without a result is no reason to keep a context.
    const unanswered = startRun({ messages: toolCallMessages('call') });
    cancellation.cancelAgentRun(unanswered);
    expect(context(unanswered)).toBeNull();
  });

  // Items count as succeeded from the start of the group up to the first gap. With 'first' alone
  // finished the second is cancelled; with 'second' alone finished both are, because its
  // predecessor never ran.
  it.each([
    ['completed', ['first', 'second'], ['succeeded', 'succeeded']],
    ['cancelled', ['first'], ['succeeded', 'cancelled']],
    ['cancelled', ['second'], ['cancelled', 'cancelled']],
  ])('settles a group of tool calls as %s when it has finished %j', (status, finished, itemStatuses) => {
    const opened = openAgentRunEndings();
    const { startRun, cancellation, addBatch, database, context } = opened;
    const runId = startRun({ messages: ['first', 'second'].flatMap((id) => toolCallMessages(id)) });
    // The order of the ids sets the ordinals by which the items are read back below.
    addBatch(runId, 'first', 'second');
    for (const id of finished) finish(opened, runId, id, { id });
    // The reason holds something that looks like a secret, to check further down that its value
    // does not reach the stored context with the results of the cancelled calls.
    cancellation.cancelAgentRun(runId, 'Stop: token=abc');
    expect(database.prepare('SELECT status, revision FROM agent_tool_batches').get()).toEqual({ status, revision: 1 });
    const items = database.prepare('SELECT status FROM agent_tool_batch_items ORDER BY ordinal').pluck().all();
    expect(items).toEqual(itemStatuses);
    // Every call has its one result, those that never ran too.
    expect((context(runId) as { messages: unknown[] }).messages).toHaveLength(4);
    expect(JSON.stringify(context(runId))).not.toContain('abc');
  });
});
