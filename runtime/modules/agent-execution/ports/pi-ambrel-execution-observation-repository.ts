import type { ToolJsonObject } from '../../../kernel/tool-json.js';
import type { PendingVevaviExecution } from '../../vevavi-agent/pending-vevavi-execution.js';

/** A paid execution as far as the next one must know of it. */
export interface AmbrelExecutionObservation {
  id: string;
  sessionId: string;
  vevaviId: string;
  runId: string;
  toolCallId: string;
  targetNodeId?: string;
  provider: string;
  externalExecutionId: string;
  phase: 'submitted' | 'polling' | 'remote_succeeded' | 'staging' | 'delivered' | 'terminal_failed' | 'needs_attention';
  remoteStatus?: string;
  command?: string;
  /** Equal for equal failures. */
  errorFingerprint?: string;
  terminalError?: string;
  fallback?: ToolJsonObject;
  createdAt: string;
  updatedAt: string;
}

export interface PiAmbrelExecutionObservationRepository {
  /**
   * Lists what happened since the user has last said something, the newest first. Without a target node: the executions
   * without one.
   */
  listRecent(sessionId: string, targetNodeId: string | undefined, limit: number): AmbrelExecutionObservation[];
  listPendingProviderExecutions(
    vevaviId: string,
    nodeIds: readonly string[],
    limit: number,
  ): Omit<PendingVevaviExecution, 'source' | 'recoverable' | 'requiresAttention'>[];
}
