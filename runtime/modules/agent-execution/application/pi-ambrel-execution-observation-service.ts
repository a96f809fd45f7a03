import type { VevaviDocumentIdentityService } from '../../vevavi/application/vevavi-document-identity-service.js';
import type { PendingVevaviExecution } from '../../vevavi-agent/pending-vevavi-execution.js';
import type { PiAmbrelExecutionObservationRepository } from '../ports/pi-ambrel-execution-observation-repository.js';

/** Paid generation has failed in the same way again and again: another automatic attempt would only cost money. */
export interface PiAmbrelRetryGate {
  command: string;
  provider: string;
  errorFingerprint: string;
  terminalError?: string;
  failedAttempts: number;
  /** The newest first. */
  externalExecutionIds: string[];
}

/** How many failures in a row stop the next attempt. */
const failuresBeforeGate = 3;
const maxObservations = 20;

/** What the agent must know of earlier paid executions before it starts another one. */
export class PiAmbrelExecutionObservationService {
  readonly #observations: PiAmbrelExecutionObservationRepository;
  readonly #identity: Pick<VevaviDocumentIdentityService, 'resolveVevaviId' | 'validateNodeIds'>;

  constructor(parts: {
    observations: PiAmbrelExecutionObservationRepository;
    identity: Pick<VevaviDocumentIdentityService, 'resolveVevaviId' | 'validateNodeIds'>;
  }) {
    this.#observations = parts.observations;
    this.#identity = parts.identity;
  }

  resolveRetryGate(sessionId: string, targetNodeId?: string): PiAmbrelRetryGate | undefined {
    const recent = this.#observations.listRecent(sessionId, targetNodeId, maxObservations);
    const { command, provider, errorFingerprint, terminalError } = recent[0] ?? {};
    if (!command || !provider || !errorFingerprint) return undefined;
    const firstOther = recent.findIndex(
      (execution) =>
        execution.phase !== 'terminal_failed' ||
        execution.command !== command ||
        execution.errorFingerprint !== errorFingerprint,
    );
    const failed = firstOther < 0 ? recent : recent.slice(0, firstOther);
    if (failed.length < failuresBeforeGate) return undefined;
    return {
      command,
      provider,
      errorFingerprint,
      ...(terminalError !== undefined && { terminalError }),
      failedAttempts: failed.length,
      externalExecutionIds: failed.map(({ externalExecutionId }) => externalExecutionId),
    };
  }

  /** The newest first. Fails for a node that the canvas does not have. */
  resolvePendingVevaviExecutions(sessionId: string, nodeIds: readonly string[]): PendingVevaviExecution[] {
    if (nodeIds.length === 0) return [];
    const vevaviId = this.#identity.resolveVevaviId(sessionId);
    const ownNodeIds = this.#identity.validateNodeIds(sessionId, nodeIds);
    return this.#observations.listPendingProviderExecutions(vevaviId, ownNodeIds, maxObservations).map((execution) => {
      const requiresAttention = execution.phase === 'needs_attention';
      const recoverable = execution.externalExecutionId !== undefined && !requiresAttention;
      return { source: 'provider_runtime', ...execution, recoverable, requiresAttention };
    });
  }
}
