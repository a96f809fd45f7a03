import { type SessionManager, toolCallsOf } from '../../../packages/agent-loop/index.js';
import type { AgentToolCall } from '../../../shared/contracts/agent-execution.js';
import { canonicalizeProviderInput } from '../../kernel/canonicalize-provider-input.js';
import type { CheckpointToolScan } from '../../modules/agent-execution/domain/durable-agent-context.js';
import {
  type InterruptedToolResult,
  messagesIn,
  openPiTranscript,
  type PiTranscriptContext,
  recordToolResult,
} from './checkpoint-interrupted-pi-tool-result.js';
import { toolResultOf } from './recovered-tool-result.js';
import { readStoredToolCalls, storedOutcome } from './stored-tool-outcomes.js';

export interface InterruptedRun {
  sessionId: string;
  runId: string;
}

/**
 * Writes into the transcript, before a run goes on, what came of its tool calls, so that the model makes none of them
 * again. A call that was cut off in the middle fails. Gives the number of changes. No tool runs.
 */
export function reconcileInterruptedPiToolSteps(
  { exceptToolCallIds, ...run }: InterruptedRun & { exceptToolCallIds?: ReadonlySet<string> },
  context: PiTranscriptContext,
): number {
  const stored = readStoredToolCalls(run, context.services);
  const ofSteps = context.services.agentToolCallReads
    .listByRun(run.runId, 'tool_loop')
    .filter(({ toolCallId }) => !exceptToolCallIds?.has(toolCallId))
    .flatMap((step) => settledResult(run, step, context) ?? [])
    .map((result) => underModelToolName(result, stored));
  if (ofSteps.length === 0 && !stored?.results.size) return 0;
  const transcript = openPiTranscript(run.sessionId, context);
  return ofSteps.filter((result) => recordToolResult(transcript, result)).length + addStored(transcript, run, stored);
}

/** Nothing while the call can still go on. */
function settledResult(
  run: InterruptedRun,
  { id, status }: AgentToolCall,
  { services }: PiTranscriptContext,
): InterruptedToolResult | undefined {
  const { agentToolCallReads, agentToolCallLifecycle, conversationCopy } = services;
  if (status === 'running') {
    agentToolCallLifecycle.failAgentToolCall(id, conversationCopy('agent.recovery.toolEffectInterrupted'));
  }
  const step = agentToolCallReads.get(id);
  if (!step) throw new Error('Interrupted ToolLoop Step is missing during recovery');
  const { toolCallId, toolName, input: toolInput } = step;
  const call = { ...run, toolCallId, toolName, toolInput, repairBranch: true };
  if (step.status === 'completed') return { ...call, result: step.output, isError: false };
  if (step.status !== 'failed') return undefined;
  const result = step.error ?? step.detail ?? conversationCopy('agent.recovery.toolEffectUnsettled');
  return { ...call, result, isError: true };
}

/** Steps bear the name of their capability; the transcript has the name that the model used. */
function underModelToolName(
  result: InterruptedToolResult,
  stored: CheckpointToolScan | undefined,
): InterruptedToolResult {
  const { sessionId, runId, toolCallId, toolName: capability, toolInput = {} } = result;
  const call = stored?.calls.get(toolCallId);
  if (!call) return result;
  const { toolName } = call;
  const named = { sessionId, runId, toolCallId, toolName, capability };
  if (call.canonicalInput !== canonicalizeProviderInput(toolInput)) {
    // The receipt is bound to this run and call, so it holds all the same.
    console.warn('[Agent Runtime] Recovering terminal Tool receipt with legacy normalized input', {
      ...named,
      status: result.isError ? 'failed' : 'completed',
      recoveryPath: 'legacy_normalized_tool_input',
    });
  }
  if (toolName !== capability) {
    console.warn('[Agent Runtime] Mapping internal Durable Task capability to PI Tool name', {
      ...named,
      recoveryPath: 'durable_context_tool_name',
    });
  }
  return { ...result, toolName };
}

/**
 * Calls of durable tasks and calls that the user refused have their outcome nowhere else. A result that the transcript
 * has already is the loop's own and reads differently, so it is not compared.
 */
function addStored(transcript: SessionManager, run: InterruptedRun, stored: CheckpointToolScan | undefined): number {
  const messages = messagesIn(transcript.activeBranch()).map(({ message }) => message);
  const answered = new Set(messages.flatMap((message) => (message.role === 'toolResult' ? [message.toolCallId] : [])));
  const open = messages.flatMap(toolCallsOf).filter(({ id }) => !answered.has(id));
  const results = open.flatMap(({ id, name }) => {
    const known = stored?.results.get(id);
    return known?.toolName === name ? [{ ...run, toolCallId: id, toolName: name, ...storedOutcome(known.output) }] : [];
  });
  // The model finds a result also behind later messages. A branch at the call would hide those from it.
  for (const result of results) transcript.appendMessage(toolResultOf(result));
  return results.length;
}
