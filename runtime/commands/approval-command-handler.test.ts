/*
 * Plays through answers to an agent's question after a restart, from the stored question to the
 * text the model finally reads. `openQuestion` stores a question through one approval service and
 * answers it through another, so the handler has to carry out the decision itself. The tests then
 * compare three places: the run record with its steps, the transcript branch, and whether the
 * agent was resumed. Only the tool and the resumption are replaced by mocks with results of their
 * own.
 */
import { expect, it, vi } from 'vitest';
import type { ApprovalRequestInput } from '../agent/approvals/pi-approval-service.js';
import { PiApprovalService } from '../agent/approvals/pi-approval-service.js';
import { checkpointInterruptedPiToolResult } from '../agent/transcripts/checkpoint-interrupted-pi-tool-result.js';
import { reconcileInterruptedApprovedPiToolCalls } from '../agent/transcripts/reconcile-interrupted-approved-pi-tool-calls.js';
import { openInterruptedRun } from '../agent/transcripts/recovery-fixture.js';
import { answer, call } from '../agent/transcripts/transcript-fixture.js';
import { runtimeStopped } from '../modules/durable-task/runtime-stopped.js';
import { createApprovalCommandHandler } from './approval-command-handler.js';

/** A question of an agent that a restart has left without anybody who waits for the answer. */
function openQuestion(request: Partial<ApprovalRequestInput> = {}, messages = [answer([call('call')])]) {
  const run = openInterruptedRun({ messages });
  const { services, context, sessionId, runId } = run;
  const publishState = vi.fn();
  // The promise of this request is left alone, because its answer arrives at the other service
  // instance below. That instance has nobody waiting in memory, which is what sends the handler
  // down its restart path.
  void new PiApprovalService({ services, publishState }).request({
    agentRunId: runId,
    sessionId,
    toolCallId: 'call',
    modelToolName: 'look',
    capability: 'test.look',
    input: {},
    title: 'Look?',
    summary: 'Look',
    riskClass: 'R1',
    allowedDecisions: ['deny', 'allow_once'],
    executionOwner: 'tool_loop',
    ...request,
  });
  const resumeAgent = vi.fn(async () => {});
  const executeApprovedTool = vi.fn<() => Promise<unknown>>(async () => ({ seen: 2 }));
  const handle = createApprovalCommandHandler({
    services,
    resumeAgent,
    executeApprovedTool,
    approvals: new PiApprovalService({ services, publishState }),
    publisher: { publishAgentState: publishState, publishDurableAgentActivity: publishState },
    // The real checkpoint writes into the transcript of this run, so `told` and `branch` show its
    // effect, and it can fail as it does for a transcript without the call.
    checkpoint: (result) => checkpointInterruptedPiToolResult(result, context),
  });
  return {
    ...run,
    resumeAgent,
    executeApprovedTool,
    // The id and revision come from the stored question, so the command answers the question as it
    // stands at that moment.
    respond: async (decision: 'deny' | 'allow_once') => {
      // The question is stored as soon as its turn has come.
      const { id, revision } = await vi.waitUntil(() => services.agentRunReads.get(runId)!.approval);
      const command = {
        type: 'approval.respond',
        sessionId,
        runId,
        approvalId: id,
        expectedRevision: revision,
      } as const;
      await handle({ ...command, decision });
    },
    stored: () => services.agentRunReads.get(runId)!,
    /** What the model reads of the call once the run goes on. */
    told() {
      // Reconciling first brings in a result that is stored only with the run. Where the
      // checkpoint has already written it, the tests still expect a single entry, so this must not
      // add a second one.
      reconcileInterruptedApprovedPiToolCalls({ sessionId, runId }, context);
      const results = run.branch().flatMap((message) => (message.role === 'toolResult' ? [message] : []));
      // Gives one pair for each tool result, its text and its error flag, such as ['{"seen":2}',
      // false]. A first part that is not text gives false in place of the text.
      return results.map(({ content: [part], isError }) => [part?.type === 'text' && part.text, isError]);
    },
  };
}

it('carries out what the user allows after a restart, and lets the agent go on', async () => {
  const { respond, stored, told, resumeAgent } = openQuestion();
  await respond('allow_once');
  // The step keeps the output as an object, while the model gets the same value as JSON text
  // further down.
  expect(stored()).toMatchObject({ status: 'queued', steps: [{ status: 'completed', output: { seen: 2 } }] });
  expect(resumeAgent).toHaveBeenCalledTimes(1);
  expect(told()).toEqual([['{"seen":2}', false]]);
});

it('tells the agent that the tool has failed', async () => {
  const { respond, stored, told, executeApprovedTool, resumeAgent } = openQuestion();
  executeApprovedTool.mockRejectedValue(new Error('The page is closed'));
  // The command resolves although the tool has failed: the failure is a result for the agent,
  // which is resumed to deal with it.
  await respond('allow_once');
  expect(stored().steps).toMatchObject([{ status: 'failed', error: 'The page is closed' }]);
  expect(resumeAgent).toHaveBeenCalled();
  expect(told()).toEqual([['The page is closed', true]]);
});

it('tells the agent nothing when the runtime stops, so that the next start finds out what came of the call', async () => {
  const { respond, stored, branch, executeApprovedTool, resumeAgent } = openQuestion();
  // The handler recognises this error and returns before it settles the step or writes a
  // checkpoint. Hence the step still waits for approval and the branch holds just the assistant
  // message.
  executeApprovedTool.mockRejectedValue(new Error(runtimeStopped));
  await respond('allow_once');
  expect(stored()).toMatchObject({ status: 'running', steps: [{ status: 'waiting_approval' }] });
  expect(branch().map(({ role }) => role)).toEqual(['assistant']);
  expect(resumeAgent).not.toHaveBeenCalled();
});

// The first two capabilities have refusal texts of their own. The third has none and gets the
// general one.
it.each([
  ['system.shell.exec.elevated', 'The user chose not to run this system command.'],
  ['asset.catalog.collect', 'The user chose not to collect this asset.'],
  ['system.file.read.external', 'The user chose not to run this operation'],
])('tells the agent that %s was refused', async (capability, text) => {
  const { respond, told, executeApprovedTool } = openQuestion({ capability });
  await respond('deny');
  expect(executeApprovedTool).not.toHaveBeenCalled();
  expect(told()).toEqual([[text, true]]);
});

it('keeps a result that the transcript cannot take, for when the run goes on', async () => {
  // The transcript holds plain text and no call, so the checkpoint throws. The step was settled
  // before that, which is why the output survives and the run can be queued for another try.
  const { respond, stored, told, resumeAgent, branch } = openQuestion({}, [answer('Nothing was called')]);
  await expect(respond('allow_once')).rejects.toThrow('PI transcript has no Tool Call to recover');
  expect(stored()).toMatchObject({ status: 'queued', detail: expect.stringContaining('will retry') });
  expect(resumeAgent).not.toHaveBeenCalled();
  // Called for its reconciliation alone; the returned pairs are not needed. The output must then
  // turn up in the last message, whatever form it has there.
  told();
  expect(JSON.stringify(branch().at(-1)?.content)).toContain('seen');
});

it('ends a run that only the window could have gone on with', async () => {
  // With this completion the handler fails the run before it looks at the decision, so even an
  // allowed tool is not executed.
  const { respond, stored, executeApprovedTool } = openQuestion({ completion: 'in_process' });
  await respond('allow_once');
  const detail = 'The app restart interrupted this operation. Start it again';
  expect(stored()).toMatchObject({ status: 'failed', detail });
  expect(executeApprovedTool).not.toHaveBeenCalled();
});
