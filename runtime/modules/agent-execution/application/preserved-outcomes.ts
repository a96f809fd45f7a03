import {
  type CheckpointToolScan,
  type DurableAgentContext,
  type DurableTaskToolOutcome,
  normalizeDurableTaskToolOutcome,
  parseDurableAgentContext,
  scanCheckpointToolMessages,
  toolResultMessage,
} from '../domain/durable-agent-context.js';

/** The context of a run that is being stopped, which still takes the results of its tool calls. */
export class PreservedOutcomes {
  readonly #known: { context: DurableAgentContext; scan: CheckpointToolScan } | undefined;
  readonly #settledIds: Set<string>;

  constructor(contextJson: string | null) {
    this.#known = readContext(contextJson);
    this.#settledIds = new Set(this.#known?.scan.results.keys());
  }

  /** False when the context has no such call, or has its result. */
  add(toolCallId: string, outcome: DurableTaskToolOutcome | undefined, toolName?: string): boolean {
    const call = this.#known?.scan.calls.get(toolCallId);
    if (!call || !outcome || this.#settledIds.has(toolCallId)) return false;
    if (toolName !== undefined && toolName !== call.toolName) return false;
    this.#known!.context.messages.push(toolResultMessage(call, outcome));
    this.#settledIds.add(toolCallId);
    return true;
  }

  /** Nothing when there is no result to keep. */
  contextJson(): string | null {
    return this.#known && this.#settledIds.size > 0 ? JSON.stringify(this.#known.context) : null;
  }
}

/** The output of a tool call, as it is stored with the call. */
export function readJsonOutcome(outputJson: string): DurableTaskToolOutcome | undefined {
  return readOutcome(() => ({ type: 'json', value: JSON.parse(outputJson) }));
}

export function readStoredOutcome(outcomeJson: string): DurableTaskToolOutcome | undefined {
  return readOutcome(() => JSON.parse(outcomeJson));
}

/** Nothing for one that cannot be read: it is lost already, and a user who stops a run must always succeed. */
function readOutcome(read: () => unknown): DurableTaskToolOutcome | undefined {
  try {
    return normalizeDurableTaskToolOutcome(read());
  } catch {
    return undefined;
  }
}

/** Nothing for one that cannot be read, for the same reason. */
function readContext(contextJson: string | null) {
  try {
    const context = parseDurableAgentContext(contextJson);
    return { context, scan: scanCheckpointToolMessages(context.messages) };
  } catch {
    return undefined;
  }
}
