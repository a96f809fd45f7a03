import type { ToolStepKind } from '../../shared/contracts/agent-execution.js';

/** The agent tool call that shows an item. An effect completes it together with the item. */
export interface EffectToolCallWrites {
  /** False, and nothing written, unless the call is open and is the one described. */
  completeDurableTaskEffectProjection(call: {
    stepId: string;
    agentRunId: string;
    durableTaskId: string;
    itemId: string;
    sessionId: string;
    toolCallId: string;
    capability: string;
    kind: ToolStepKind;
    outputJson: string;
    detail: string;
    attempt: number;
    /** An ISO time. */
    timestamp: string;
  }): boolean;
}
