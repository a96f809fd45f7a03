/*
 * Checks how a request for approval stops a run, how an answer lets it go on, and how an approved
 * call is closed after a restart. The cases take their run, services and row readers from
 * openApproval(), pause the run, then answer or recover, and read back what changed in the run,
 * tool call, decisions and messages. Several refusals compare the rows before and after, so a
 * half-finished write would show. Order matters within a case: decide() needs an earlier pause(),
 * and settling needs a call that was approved first.
 */
import { describe, expect, it } from 'vitest';
import { toolCallMessages } from '../../../testing/agent-execution-fixture.js';
import { openApproval, responseTo } from '../../../testing/approval-fixture.js';

describe('a request', () => {
  it('stops the run until it is answered, and shows in the conversation once', () => {
    const { runId, pause, runReadService, runs, toolCallReads, messages, session } = openApproval();
    const stepId = pause();
    expect(runReadService.get(runId)).toMatchObject({
      status: 'waiting_approval',
      progress: 24,
      detail: 'Waiting',
      toolName: 'system.file.write.external',
      approval: { id: 'approval', revision: 2 },
    });
    // The call is stored before it has ever been tried, hence attempt 0: the wait for the user
    // does not use up its single attempt.
    expect(toolCallReads.get(stepId!)).toMatchObject({ status: 'waiting_approval', attempt: 0, maxAttempts: 1 });
    expect(session()).toMatchObject({ status: 'waiting_approval' });

    // Asked again after a restart, for instance.
    expect(pause()).toBe(stepId);
    // One message after two pauses: its id is a hash of the run id and the approval id, so asking
    // again names the same message.
    expect(messages()).toEqual([{ role: 'assistant', kind: 'approval', content: 'Write a file?' }]);
    // The revision in the request is that of the run's context after the pause. An answer can
    // therefore be checked against the very state that the user saw.
    expect(runReadService.get(runId)?.approval?.revision).toBe(runs.getContextState(runId)?.revision);
  });

  it('of a node leaves the conversation alone', () => {
    // With a node id on the run, the service skips both the message and the touch of the session,
    // so the session must look the same after a whole round of question and answer.
    const { pause, decide, messages, session } = openApproval({ vevaviNodeId: 'card' });
    const before = session();
    pause();
    decide('allow_once');
    expect([messages(), session()]).toEqual([[], before]);
  });

  // Each row spoils one part of an otherwise valid request. The last column names the check that
  // must catch it, so a refusal for some other reason fails the case.
  it.each([
    ['another input', { approval: { input: {} } }, 'Approval identity does not match the Agent Tool Call'],
    ['another capability', { definition: { toolName: 'x' } }, 'Approval identity does not match the Agent Tool Call'],
    ['an old revision', { approval: { revision: 1 } }, 'Approval request revision does not match the Agent Run'],
    [
      'an unknown destination',
      { approval: { externalDataUse: [{ purpose: 'generate', destination: 'x' }] as never } },
      'Approval contains an invalid external-data usage',
    ],
    [
      'another tool than the agent has called',
      { approval: { toolName: 'read' } },
      'Approval context must contain the current unresolved Tool Call',
    ],
  ])('for %s is refused', (_case, asked, message) => {
    const { runId, pause, run } = openApproval();
    const before = run(runId);
    expect(() => pause(asked)).toThrow(message);
    // The whole row is compared, not just the status: a refused request must leave context,
    // progress and revision as they were.
    expect(run(runId)).toEqual(before);
  });

  it('keeps what the agent has done', () => {
    const { pause, earlier, call } = openApproval();
    // The context ends before the call that needs approval, so there is nothing for the answer to
    // belong to.
    expect(() => pause({ messages: earlier })).toThrow(
      'Approval context must contain the current unresolved Tool Call',
    );
    // The current call is there, but the earlier call is gone. Keeping the earlier call without
    // its result is refused too, as the next expectation shows.
    expect(() => pause({ messages: [call] })).toThrow('Approval context cannot omit or modify Tool Call earlier');
    expect(() => pause({ messages: [earlier[0]!, call] })).toThrow(
      'Approval context cannot omit or modify Tool Result earlier',
    );
  });

  // The obstacles pile up from the innermost check to the outermost. pauseAgentRunForApproval
  // looks at the run first, then the batch, the request and the context, and last at the tool
  // call, so each new obstacle hides the ones before it. Added in another order, the later
  // messages would never appear.
  it('waits for no other, and for nothing that has begun', async () => {
    const { runId, pause, setStepStatus, addBatch, cancellation } = openApproval();
    const stepId = pause()!;
    expect(() => pause({ approval: { id: 'other' } })).toThrow(
      'Agent Run is already bound to a different approval request',
    );
    // The id of the call is the same but its kind is not, so the stored step may not be reused.
    expect(() => pause({ definition: { kind: 'read' } })).toThrow(
      'Approval Agent Tool Call identity or input conflicts with persisted state',
    );
    setStepStatus(stepId, 'completed');
    expect(pause).toThrow('A terminal Agent Tool Call cannot enter approval');
    addBatch(runId);
    expect(pause).toThrow('An unsettled Agent Tool batch cannot enter approval');
    cancellation.cancelAgentRun(runId);
    expect(pause).toThrow('A terminal Agent Run cannot enter approval');

    // A durable task must not be bound to the call before the user has been asked, so the pause
    // itself refuses here.
    const durable = openApproval({ executionOwner: 'durable_task' });
    await durable.bindTask(durable.runId, 'call');
    expect(durable.pause).toThrow('Durable Task Scheduler binding must not exist before approval');
  });
});

describe('an answer', () => {
  // The booleans behave like words: true is allow_once and false is deny. Only allow_session has
  // the scope "session"; a refusal is kept with the scope "once".
  it.each([
    ['allow_once', 1, 'once'],
    [true, 1, 'once'],
    ['allow_session', 1, 'session'],
    ['deny', 0, 'once'],
    [false, 0, 'once'],
  ] as const)('%s is kept for good, and the run goes on', (decision, approved, scope) => {
    const { runId, pause, decide, run, decisions, grants, session, database } = openApproval();
    pause();
    decide(decision, { expectedRevision: 2 });
    // Pausing left the context at revision 2 and the answer, which adds a message, moves it to 3.
    // The request is cleared in the same update.
    expect(run(runId)).toMatchObject({
      status: 'running',
      progress: 28,
      detail: 'Decided',
      approval_json: null,
      context_revision: 3,
    });
    expect(session()).toMatchObject({ status: 'running' });
    // The grant '[]' is an approval that lets no data out, the value that the approval gates
    // expect when no other grant is named.
    expect(decisions()).toMatchObject([{ approved, approval_scope: scope, tool_call_id: 'call', grant_json: '[]' }]);
    expect(grants()).toHaveLength(scope === 'session' ? 1 : 0);
    // Raw SQL goes round the service on purpose: the database itself has to refuse a change to a
    // decision.
    expect(() => database.exec('UPDATE agent_approval_decisions SET approved = 1')).toThrow('decision is immutable');
    // The pending request was cleared by the first answer, so a second one finds nothing to match,
    // whatever it says.
    expect(() => decide('allow_once')).toThrow('Approval request is stale; start the operation again');
  });

  it('for the conversation covers that capability and place alone', () => {
    const { pause, decide, approvalService, sessionId, runId, database } = openApproval();
    pause();
    decide('allow_session');
    const capability = 'system.file.write.external';
    expect(approvalService.hasSessionGrant(sessionId, capability, 'write:/art')).toBe(true);
    // The grant key is compared whole, not as a path prefix: leave for write:/art does not reach
    // write:/art/cats.
    expect(approvalService.hasSessionGrant(sessionId, capability, 'write:/art/cats')).toBe(false);
    expect(approvalService.hasSessionGrant(sessionId, 'system.file.read.external', 'write:/art')).toBe(false);
    expect(approvalService.hasSessionGrant('other', capability, 'write:/art')).toBe(false);
    // The grant lives no longer than the run in which it was given, even though it is looked up by
    // session.
    database.prepare('DELETE FROM agent_runs WHERE id = ?').run(runId);
    expect(approvalService.hasSessionGrant(sessionId, capability, 'write:/art')).toBe(false);
  });

  it.each([
    ['to an old revision', { expectedRevision: 1 }, 'Approval request revision is stale; refresh and try again'],
    ['to another request', { approvalId: 'other' }, 'Approval request is stale; start the operation again'],
  ])('%s changes nothing', (_case, answer, message) => {
    const { runId, pause, decide, run, decisions, toolCallReads } = openApproval();
    const stepId = pause()!;
    // The three places that an answer writes to are read together, so a change in any of them
    // breaks the comparison.
    const rows = () => [run(runId), decisions(), toolCallReads.get(stepId)];
    const before = rows();
    expect(() => decide('allow_once', answer)).toThrow(message);
    expect(rows()).toEqual(before);
  });

  it('adds itself to the context and nothing else', () => {
    const { pause, decide, storedMessages, earlier, runs, runId, timestamp } = openApproval();
    pause();
    const response = responseTo('approval', true);
    const answer =
      (...messages: ReturnType<typeof storedMessages>) =>
      () =>
        decide('allow_once', { messages });
    const appendOne = 'Approval decision context must append exactly one response message';
    // The earlier messages are repeated before the response, so more than the one response has
    // been added.
    expect(answer(...storedMessages(), ...earlier, response)).toThrow(appendOne);
    expect(answer(...earlier, ...toolCallMessages('call'), response)).toThrow(appendOne);
    const missing = 'Approval decision context is missing the matching approval response';
    // The response must name this approval and say the same as the decision: a response of false
    // does not go with allow_once.
    expect(answer(...storedMessages(), responseTo('other', true))).toThrow(missing);
    expect(answer(...storedMessages(), responseTo('approval', false))).toThrow(missing);
    // The response is put into the stored context beforehand, as if it had been consumed already.
    // The request still waits, yet the answer is refused.
    runs.replaceContext(runId, JSON.stringify({ messages: [...storedMessages(), response] }), timestamp);
    expect(() => decide('allow_once')).toThrow('Approval decision already exists and cannot be consumed again');
  });

  it('is undone as a whole when it cannot be kept', () => {
    // Without a session grant in the request, there is nothing that allow_session could store. The
    // service inserts the decision before the grant, so a failure at the grant must take the
    // decision back as well.
    const { runId, pause, decide, run, decisions } = openApproval({ sessionGrant: undefined });
    pause();
    const before = run(runId);
    expect(() => decide('allow_session')).toThrow('Approval Session grant is invalid');
    expect([run(runId), decisions()]).toEqual([before, []]);
  });

  // The first two texts come from the table of reasons by capability. The third capability is not
  // in that table, so its text is the general one from the conversation copy.
  it.each([
    ['image.generate', 'The user declined paid generation and external visual verification'],
    ['system.shell.exec', 'The user chose not to run the current system command'],
    ['system.file.write.external', 'The user chose not to run this operation'],
  ])('against %s ends its tool call with the reason', (capability, error) => {
    const { pause, decide, toolCallReads } = openApproval({ capability });
    const stepId = pause()!;
    decide('deny');
    expect(toolCallReads.get(stepId)).toMatchObject({ status: 'cancelled', error });
  });

  it('comes before any durable task', async () => {
    // A durable task has no step while it waits, so pause() gives no id. After a refusal the
    // decision is the only record, and the list of tool calls stays empty.
    const denied = openApproval({ executionOwner: 'durable_task' });
    expect(denied.pause()).toBeUndefined();
    denied.decide('deny');
    expect(denied.decisions()).toMatchObject([{ approved: 0, execution_owner: 'durable_task' }]);
    expect(denied.toolCallReads.listByRun(denied.runId)).toEqual([]);

    // Here the binding appears between question and answer, so the pause succeeds and the check
    // has to be made again when the user decides.
    const early = openApproval({ executionOwner: 'durable_task' });
    early.pause();
    await early.bindTask(early.runId, 'call');
    expect(() => early.decide('allow_once')).toThrow(
      'Durable Task Scheduler execution record must not exist before approval',
    );
  });
});

describe('an approved call that a restart cut off', () => {
  // Brings a call to the state that recovery deals with: approved, then overtaken by a restart
  // before it had a result. The members given to settle() replace single arguments, so that a case
  // can spoil just one.
  function interrupt() {
    const opened = openApproval();
    const { runId, pause, decide, runtimeRecovery, approvalService } = opened;
    const stepId = pause()!;
    decide('allow_once');
    runtimeRecovery.recoverInterruptedDurableTasks();
    const settle = (members: object = {}) =>
      approvalService.settleInterruptedApprovedPiToolCall({
        runId,
        stepId,
        toolCallId: 'call',
        toolName: 'write',
        error: 'Nobody knows',
        ...members,
      });
    return { ...opened, stepId, settle, list: () => approvalService.listInterruptedApprovedPiToolCalls(runId) };
  }

  it('is found with the paid execution that it had begun', () => {
    const { list, stepId, sessionId, runId, toolCalls, insert, timestamp } = interrupt();
    const found = {
      stepId,
      sessionId,
      toolCallId: 'call',
      toolName: 'write',
      capability: 'system.file.write.external',
      input: { path: '/art', access: 'write' },
      contextHasResult: false,
    };
    expect(list()).toStrictEqual([found]);
    toolCalls.checkpointAgentToolCallExternalExecution(stepId, 'noted');
    // toStrictEqual also tells a member that is undefined from one that is absent, so the first
    // result must have no externalExecutionId at all.
    expect(list()).toStrictEqual([{ ...found, externalExecutionId: 'noted' }]);
    for (const attempt of [1, 2]) {
      insert('provider_executions', {
        id: `${attempt}`,
        session_id: sessionId,
        run_id: runId,
        agent_tool_call_id: stepId,
        attempt,
        provider: 'ambrel',
        capability: '',
        input_json: '{}',
        input_hash: '',
        idempotency_key: `${attempt}`,
        phase: 'polling',
        external_execution_id: `paid-${attempt}`,
        created_at: timestamp,
        updated_at: timestamp,
      });
    }
    // The paid execution with the highest attempt wins over the id noted on the call: of "noted",
    // "paid-1" and "paid-2", the last is given.
    expect(list()).toStrictEqual([{ ...found, externalExecutionId: 'paid-2' }]);
  });

  it('fails, and its run waits to go on', () => {
    const { settle, list, stepId, runId, run, toolCallReads, storedMessages } = interrupt();
    expect(settle()).toBe(true);
    expect(toolCallReads.get(stepId)).toMatchObject({ status: 'failed', error: 'Nobody knows' });
    expect(run(runId)).toMatchObject({ status: 'queued', progress: 8 });
    const output = { error: { value: 'Nobody knows' } };
    // The error is added as the result of the call, since the model must see an answer to each
    // call before it can go on.
    expect(storedMessages().at(-1)?.content).toEqual([
      { type: 'tool-result', toolCallId: 'call', toolName: 'write', output },
    ]);
    const before = run(runId);
    // A second settlement reports false and leaves the run as it is, so recovery may be repeated.
    expect([settle(), list(), run(runId)]).toEqual([false, [], before]);
  });

  it.each([
    ["input_json = '{}'", 'Interrupted-approval recovery input identity is corrupted'],
    ['input_json = NULL', 'Interrupted-approval recovery record is corrupted'],
  ])('is not trusted with %s', (damage, message) => {
    const { list, settle, database } = interrupt();
    // Read or made with the wrong tool name, a settlement stops before it writes, which is why the
    // list can still find the call below.
    expect(() => settle({ toolName: 'read' })).toThrow('Interrupted-approval recovery identity is stale');
    database.exec(`UPDATE agent_tool_calls SET ${damage}`);
    // An input of '{}' can be read but no longer fits the approved one; NULL cannot be read at
    // all. Hence the two different messages.
    expect(list).toThrow(message);
  });

  it('must be the one that the agent made', () => {
    const { list, runs, runId, timestamp } = interrupt();
    // Only the context is replaced; the stored step stays as it was. The two no longer agree, and
    // the list refuses to choose between them.
    runs.replaceContext(runId, JSON.stringify({ messages: toolCallMessages('call') }), timestamp);
    expect(list).toThrow('Interrupted-approval recovery checkpoint does not match the Tool Call');
  });
});
