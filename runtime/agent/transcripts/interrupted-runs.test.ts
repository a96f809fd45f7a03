/*
 * Plays out stops of the application at different moments of a tool call, and checks what the
 * model, the step and the run hold after reconciliation. openInterruptedRun supplies a run with
 * its transcript, and the tests then fill the other places where an outcome may be kept: the steps
 * in the database and the stored messages of the run. One group covers plain tool steps, the other
 * calls that waited for an answer of the user, which openAnsweredCall prepares. Several tests
 * reconcile twice, since a second pass must find nothing left to do.
 */
import { expect, it, vi } from 'vitest';
import type { DurableAgentMessage } from '../../modules/agent-execution/domain/durable-agent-context.js';
import { toolResultMessage } from '../../modules/agent-execution/domain/durable-agent-context.js';
import { PiApprovalService } from '../approvals/pi-approval-service.js';
import { reconcileInterruptedApprovedPiToolCalls } from './reconcile-interrupted-approved-pi-tool-calls.js';
import { reconcileInterruptedPiToolSteps } from './reconcile-interrupted-pi-tool-steps.js';
import { openInterruptedRun } from './recovery-fixture.js';
import { answer, call, question, result } from './transcript-fixture.js';

/** What the model is told of each call, by id. */
const told = ({ branch }: Pick<ReturnType<typeof openInterruptedRun>, 'branch'>) =>
  Object.fromEntries(
    branch().flatMap((message) =>
      message.role === 'toolResult' && message.content[0]?.type === 'text'
        ? [[message.toolCallId, { text: message.content[0].text, isError: message.isError }]]
        : [],
    ),
  );

/**
 * A call as the stored context of the run holds it. The helper named call makes the counterpart in
 * the transcript, and an outcome is matched between the two by the call id.
 */
const storedCall = (toolCallId: string, toolName = 'look'): DurableAgentMessage => ({
  role: 'assistant',
  content: [{ type: 'tool-call', toolCallId, toolName, input: {} }],
});

// Seven calls, each stopped in another state. done and cut have a step in the database; paid,
// failed and refused have an outcome only in the stored messages; open has neither; live has its
// result in the transcript already.
it('gives the model every outcome that the database has, once', () => {
  const run = openInterruptedRun({
    messages: [
      answer(['done', 'cut', 'paid', 'failed', 'refused', 'open', 'live'].map((id) => call(id))),
      result('live', 'as it was'),
    ],
  });
  const { agentToolCallLifecycle } = run.services;
  const begin = (toolCallId: string) =>
    agentToolCallLifecycle.beginAgentToolCall(run.runId, {
      toolCallId,
      toolName: 'vevavi.look',
      kind: 'read',
      input: {},
    });
  agentToolCallLifecycle.completeAgentToolCall(begin('done').step.id, { found: 2 });
  begin('cut');
  const names = ['done', 'cut', 'paid', 'failed', 'refused', 'open', 'live'];
  const named = (toolCallId: string) => ({ toolCallId, toolName: 'look' });
  // The refusal has its text under error.value instead of the error-text form, and must still
  // reach the model as an error. The stored result of live differs on purpose from the one in the
  // transcript.
  run.remember(
    ...names.map((id) => storedCall(id)),
    toolResultMessage(named('paid'), { type: 'json', value: { asset: 1 } }),
    toolResultMessage(named('failed'), { type: 'error-text', value: 'No such page' }),
    toolResultMessage(named('refused'), { error: { value: 'The user chose not to' } }),
    toolResultMessage(named('live'), { type: 'json', value: 'in other words' }),
  );
  // Five results are written: done, cut, paid, failed and refused. open has no outcome to tell,
  // and live keeps what the transcript says.
  expect(reconcileInterruptedPiToolSteps(run.run, run.context)).toBe(5);
  // toEqual also proves that open is absent: a call without a known outcome stays unanswered here.
  expect(told(run)).toEqual({
    done: { text: '{"found":2}', isError: false },
    cut: { text: expect.stringContaining('The database transaction was not committed'), isError: true },
    paid: { text: '{"asset":1}', isError: false },
    failed: { text: 'No such page', isError: true },
    refused: { text: 'The user chose not to', isError: true },
    live: { text: 'as it was', isError: false },
  });
  expect(reconcileInterruptedPiToolSteps(run.run, run.context)).toBe(0);
});

it('adds a late outcome without hiding what was said since', () => {
  const run = openInterruptedRun({ messages: [answer([call('paid')]), question('Go on'), answer('I went on')] });
  run.remember(
    storedCall('paid'),
    toolResultMessage({ toolCallId: 'paid', toolName: 'look' }, { type: 'json', value: 1 }),
  );
  expect(reconcileInterruptedPiToolSteps(run.run, run.context)).toBe(1);
  // The call is still in the active branch, so its result goes to the end. A branch at the call
  // would drop the two messages that follow it.
  expect(run.branch().map(({ role }) => role)).toEqual(['assistant', 'user', 'assistant', 'toolResult']);
});

it('needs no transcript where no tool was called', () => {
  const run = openInterruptedRun();
  expect(reconcileInterruptedPiToolSteps(run.run, run.context)).toBe(0);
});

/** The user has answered the question for the call, and the application stopped before anything came of that. */
async function openAnsweredCall(
  decision: 'allow_once' | 'deny',
  executionOwner: 'tool_loop' | 'durable_task' = 'tool_loop',
) {
  const run = openInterruptedRun({ messages: [answer([call('a')])] });
  const approvals = new PiApprovalService({ services: run.services, publishState: () => {} });
  const asked = approvals.request({
    agentRunId: run.runId,
    sessionId: run.sessionId,
    toolCallId: 'a',
    modelToolName: 'look',
    input: {},
    capability: 'system.file.read.external',
    executionOwner,
    riskClass: 'R4',
    title: 'Read',
    summary: 'Read a file?',
    allowedDecisions: ['deny', 'allow_once'],
  });
  // Gives the event loop a turn before the approval is read from the run, because its id and
  // revision are needed for the answer.
  await new Promise((resolve) => setImmediate(resolve));
  const { id: approvalId, revision: expectedRevision } = run.services.agentRunReads.get(run.runId)!.approval!;
  // A durable task makes its own once it begins.
  const agentToolCallId = run.services.agentToolCallReads.findByToolCall(run.runId, 'a')?.id ?? '';
  // With complete doing nothing, a refusal gets as far as the answer and no further, as if the
  // application had stopped there.
  if (decision === 'deny') vi.spyOn(approvals, 'complete').mockReturnValue();
  approvals.respond({ ...run.run, approvalId, expectedRevision, decision });
  // The request may reject, for instance after a refusal. Here it only has to be over before the
  // test goes on.
  await asked.catch(() => {});
  // Read anew each time, so that a test sees the status after reconciliation and not the one from
  // before.
  const step = () => run.services.agentToolCallReads.get(agentToolCallId)!;
  return { ...run, approvals, approvalId, agentToolCallId, step };
}

const openApprovedCall = () => openAnsweredCall('allow_once');

it('makes no approved call again whose effect nobody knows', async () => {
  // The session is compared before anything is written for the call, so the proper reconciliation
  // below still finds it unsettled.
  const run = await openApprovedCall();
  expect(() => reconcileInterruptedApprovedPiToolCalls({ ...run.run, sessionId: 'another' }, run.context)).toThrow(
    'Session identity does not match',
  );
  reconcileInterruptedApprovedPiToolCalls(run.run, run.context);
  expect(told(run).a).toEqual({ text: expect.stringContaining('will not replay automatically'), isError: true });
  expect(run.step().status).toBe('failed');
  expect(run.services.agentRunReads.get(run.runId)).toMatchObject({ status: 'queued', progress: 8 });
  // A change to the transcript also brings its record in the database up to date, which shows in
  // the size.
  expect(run.services.sessionTranscripts.get(run.sessionId).byteSize).toBeGreaterThan(0);
  const { revision } = run.services.sessionTranscripts.get(run.sessionId);
  // The second pass counts no changes and leaves that record alone, so its revision stays the
  // same.
  reconcileInterruptedApprovedPiToolCalls(run.run, run.context);
  expect(run.services.sessionTranscripts.get(run.sessionId).revision).toBe(revision);
});

it('names the paid execution that an approved call had begun', async () => {
  const run = await openApprovedCall();
  // A recorded execution id makes the recovery choose the message that names the execution,
  // instead of the one about an unknown effect.
  run.services.agentToolCallLifecycle.checkpointAgentToolCallExternalExecution(run.agentToolCallId, 'execution-7');
  reconcileInterruptedApprovedPiToolCalls(run.run, run.context);
  expect(told(run).a!.text).toContain('Remote execution execution-7 was recorded and will not be resubmitted');
});

it('believes an approved tool that had told its outcome', async () => {
  const run = await openApprovedCall();
  // The outcome is now in the context of the run while the step is still open. Recovery takes it
  // from there and completes the step, rather than failing the call.
  run.approvals.complete({ runId: run.runId, approvalId: run.approvalId, result: 'The whole file', isError: false });
  reconcileInterruptedApprovedPiToolCalls(run.run, run.context);
  expect(told(run).a).toEqual({ text: 'The whole file', isError: false });
  expect(run.step().status).toBe('completed');
});

it.each([
  ['allow_once', { text: 'The whole file', isError: false }],
  ['deny', { text: 'The user chose not to run this operation', isError: true }],
] as const)(
  'lets a run complete that was cut off between the end of a step and its note: %s',
  async (decision, end) => {
    const run = await openAnsweredCall(decision);
    const { services, runId, agentToolCallId } = run;
    // Ends the step directly, without the approval service, so the context of the run does not
    // hear of it.
    if (decision === 'allow_once') {
      services.agentToolCallLifecycle.completeAgentToolCall(agentToolCallId, 'The whole file');
    }
    services.runtimeRecovery.recoverInterruptedDurableTasks();
    reconcileInterruptedApprovedPiToolCalls(run.run, run.context);
    expect(told(run).a).toEqual(end);
    const answer = { runId, message: 'Done', detail: 'Completed' };
    // A run with an open call in its context cannot complete. True therefore shows that
    // reconciliation has answered the call there too, not only in the transcript.
    expect(services.agentRunCompletionService.completeAgentRun(answer)).toBe(true);
  },
);

// No step exists for these calls, so their outcome cannot come from one. It is the reason the user
// was shown for a refusal, or else a general message that the call was left behind.
it.each([
  ['allow_once', 'The Host stopped before'],
  ['deny', 'The user chose not to run this operation'],
] as const)('lets a run complete whose durable call was never begun after the answer: %s', async (decision, text) => {
  const run = await openAnsweredCall(decision, 'durable_task');
  const { services, runId } = run;
  services.runtimeRecovery.recoverInterruptedDurableTasks();
  reconcileInterruptedApprovedPiToolCalls(run.run, run.context);
  expect(told(run).a).toEqual({ text: expect.stringContaining(text), isError: true });
  const answer = { runId, message: 'Done', detail: 'Completed' };
  expect(services.agentRunCompletionService.completeAgentRun(answer)).toBe(true);
});
