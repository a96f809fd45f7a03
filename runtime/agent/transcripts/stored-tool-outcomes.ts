import { isRecord } from '../../../shared/values/is-record.js';
import { messageOf } from '../../../shared/values/message-of.js';
import {
  type CheckpointToolScan,
  parseDurableAgentContext,
  scanCheckpointToolMessages,
} from '../../modules/agent-execution/domain/durable-agent-context.js';
import type { Services } from '../../store/store-services.js';

/** The tool calls that the run has stored apart from its transcript. Nothing when it has none, or they cannot be read. */
export function readStoredToolCalls(
  { sessionId, runId }: { sessionId: string; runId: string },
  { agentRuns }: Services<'agentRuns'>,
): CheckpointToolScan | undefined {
  const contextJson = agentRuns.getContext(runId);
  if (contextJson === null) return undefined;
  try {
    return scanCheckpointToolMessages(parseDurableAgentContext(contextJson).messages);
  } catch (error) {
    // The steps of the run tell almost the same.
    console.warn('[Agent Runtime] Unable to read durable Tool Call names during PI recovery', {
      sessionId,
      runId,
      recoveryPath: 'agent_tool_call_name_fallback',
      error: messageOf(error),
    });
    return undefined;
  }
}

/** What the model is told of a stored output, in whichever of its forms that is. */
export function storedOutcome(output: object): { result: unknown; isError: boolean } {
  const { type, value, error } = output as { type?: unknown; value?: unknown; error?: unknown };
  if (error !== undefined) return { result: withoutWrapper(error), isError: true };
  if (type === 'json' || type === 'error-text') return { result: value, isError: type === 'error-text' };
  return { result: withoutWrapper(output), isError: false };
}

/** A text is stored as a record with the one member `value`. */
function withoutWrapper(output: unknown): unknown {
  return isRecord(output) && Object.keys(output).join() === 'value' ? output.value : output;
}
