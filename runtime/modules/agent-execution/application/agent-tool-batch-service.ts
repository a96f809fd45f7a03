import type { AgentRunStatus } from '../../../../shared/contracts/agent-execution.js';
import { isRecord } from '../../../../shared/values/is-record.js';
import { canonicalizeProviderInput } from '../../../kernel/canonicalize-provider-input.js';
import { normalizeAgentToolBatchError } from '../../../kernel/normalize-agent-tool-batch-error.js';
import type { ToolJson } from '../../../kernel/tool-json.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import { isActiveAgentStatus } from '../domain/agent-run.js';
import {
  assertDurableTaskCheckpointIdentity,
  type CheckpointToolCall,
  type CheckpointToolScan,
  canonicalCheckpointJson,
  type DurableAgentContext,
  type DurableAgentMessage,
  type DurableTaskToolOutcome,
  normalizeDurableTaskToolOutcome,
  parseDurableAgentContext,
  refuseCheckpoint,
  scanCheckpointToolMessages,
  toolResultMessage,
} from '../domain/durable-agent-context.js';
import type { AgentRunInputState, AgentRunRepository } from '../ports/agent-run-repository.js';
import { RecentEntries } from './recent-entries.js';

export interface DurableToolCallCheckpoint {
  toolCallId: string;
  /** The name by which the model knows the tool. */
  toolName: string;
  /** An object. */
  input: ToolJson;
}

export interface DurableToolOutcomeCheckpoint {
  toolCallId: string;
  toolName: string;
  output: DurableTaskToolOutcome;
}

/** The messages of the run's context afterwards. */
type Messages = readonly DurableAgentMessage[];

/**
 * Notes in the context of a run which tool calls were handed to durable tasks and what came of them. Every operation can
 * be repeated after a crash: what is noted already is not noted again, and never changed.
 */
export class AgentToolBatchService {
  readonly #unitOfWork: UnitOfWork;
  readonly #runs: AgentRunRepository;
  readonly #now: () => string;
  /**
   * What was written last for the runs at work, with its text. A long context takes much longer to read than to compare.
   */
  readonly #written = new RecentEntries<{ contextJson: string; context: DurableAgentContext }>(4);

  constructor(parts: { unitOfWork: UnitOfWork; runs: AgentRunRepository; now: () => string }) {
    this.#unitOfWork = parts.unitOfWork;
    this.#runs = parts.runs;
    this.#now = parts.now;
  }

  /** Notes a call before it is made. */
  checkpointDurableTaskToolCallStart(runId: string, checkpoint: DurableToolCallCheckpoint): Messages {
    const call = checkedCall(checkpoint);
    return this.#append(runId, ['running', 'waiting_approval'], ({ calls }) => {
      const known = calls.get(call.toolCallId);
      if (!known) {
        const { toolCallId, toolName, input } = call;
        return { role: 'assistant', content: [{ type: 'tool-call', toolCallId, toolName, input }] };
      }
      if (!isSameCall(known, call)) refuseCheckpoint('Tool Call is bound to a different name or input');
      return undefined;
    });
  }

  /** A run that goes on after a restart makes no call that it had not noted before. */
  assertDurableTaskToolCallStarted(runId: string, checkpoint: DurableToolCallCheckpoint): Messages {
    const call = checkedCall(checkpoint);
    const run = this.#runs.getExecutionState(runId) ?? refuseCheckpoint(missingRun);
    if (run.status !== 'running' && run.status !== 'queued') refuseStatus('has status', run.status);
    const { messages } = parseDurableAgentContext(run.contextJson);
    const known = scanCheckpointToolMessages(messages).calls.get(call.toolCallId);
    if (!known || !isSameCall(known, call))
      refuseCheckpoint('Tool Call is not persisted or its identity/input differs');
    return messages;
  }

  /** The first outcome stays; another one is refused. */
  checkpointDurableTaskToolCallOutcome(runId: string, checkpoint: DurableToolOutcomeCheckpoint): Messages {
    const { toolCallId, toolName } = checkpoint;
    assertDurableTaskCheckpointIdentity(toolCallId, toolName);
    return this.#append(runId, ['running', 'queued', 'waiting_approval'], ({ calls, results }) => {
      const outcome = shownOutcome(checkpoint.output);
      const call = calls.get(toolCallId);
      if (!call) throw new Error('The Tool Call for the Durable Task Scheduler checkpoint does not exist');
      if (call.toolName !== toolName) refuseCheckpoint('Tool Call is bound to a different name');
      const known = results.get(toolCallId);
      if (!known) return toolResultMessage(call, outcome);
      if (known.canonicalOutput !== canonicalizeProviderInput(outcome)) {
        refuseCheckpoint('Tool Result is bound to a different output');
      }
      return undefined;
    });
  }

  /** Adds the message that follows from what the context holds, if any. */
  #append(
    runId: string,
    statuses: readonly AgentRunStatus[],
    nextMessage: (scan: CheckpointToolScan) => DurableAgentMessage | undefined,
  ): Messages {
    if (!runId || runId !== runId.trim()) refuseCheckpoint('Agent Run identity is invalid');
    return this.#unitOfWork.run(() => {
      const run = this.#runs.getInputState(runId) ?? refuseCheckpoint(missingRun);
      if (!statuses.includes(run.status)) {
        refuseStatus(isActiveAgentStatus(run.status) ? 'has status' : 'is already', run.status);
      }
      const context = this.#contextOf(runId, run);
      const message = nextMessage(scanCheckpointToolMessages(context.messages));
      if (!message) return context.messages;
      const nextContext = { ...context, messages: [...context.messages, message] };
      const contextJson = JSON.stringify(nextContext);
      this.#runs.replaceContext(runId, contextJson, this.#now());
      this.#written.set(runId, { contextJson, context: nextContext });
      return nextContext.messages;
    });
  }

  #contextOf(runId: string, { kernel, contextJson }: AgentRunInputState): DurableAgentContext {
    // Only runs of the agent itself begin without a context.
    if (contextJson === null && kernel === 'pi') return { messages: [] };
    const written = this.#written.get(runId);
    return written?.contextJson === contextJson ? written.context : parseDurableAgentContext(contextJson);
  }
}

const missingRun = 'parent Agent Run does not exist';

function checkedCall({ toolCallId, toolName, input }: DurableToolCallCheckpoint): CheckpointToolCall {
  assertDurableTaskCheckpointIdentity(toolCallId, toolName);
  if (!isRecord(input)) refuseCheckpoint('Tool input must be an object');
  const canonicalInput = canonicalCheckpointJson(input, 'Tool input is invalid');
  return { toolCallId, toolName, input: JSON.parse(canonicalInput), canonicalInput };
}

function isSameCall(known: CheckpointToolCall, { toolName, canonicalInput }: CheckpointToolCall): boolean {
  return known.toolName === toolName && known.canonicalInput === canonicalInput;
}

/** The model reads it, and it is stored: without secrets. */
function shownOutcome(output: DurableTaskToolOutcome): DurableTaskToolOutcome {
  const outcome = normalizeDurableTaskToolOutcome(output);
  return outcome.type === 'json' ? outcome : { ...outcome, value: normalizeAgentToolBatchError(outcome.value) };
}

function refuseStatus(relation: string, status: AgentRunStatus): never {
  refuseCheckpoint(`status conflict: parent Agent Run ${relation} ${status}`);
}
