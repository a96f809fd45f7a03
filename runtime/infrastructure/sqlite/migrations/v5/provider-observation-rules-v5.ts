/** What the agent of earlier releases had seen of a paid generation; its values as they were stored. */
export interface ProviderObservation {
  id: string;
  sessionId: string;
  vevaviId: string;
  runId: string;
  toolCallId: string;
  targetNodeId: string | null;
  command: string | null;
  provider: string;
  externalExecutionId: string;
  phase: string;
  fallbackJson: string | null;
}

/** The journal's own record that may be of the same generation. */
export interface JournalledExecution {
  provider: string;
  externalExecutionId: string | null;
  phase: string;
  sessionId: string;
  runId: string;
  toolCallId: string | null;
  vevaviId: string | null;
}

/** Where the observed tool call belongs. */
export interface ObservedToolCall {
  sessionId: string;
  vevaviId: string;
}

export type QuarantineReason =
  | 'provider_identity_conflict'
  | 'provider_phase_conflict'
  | 'provider_fallback_invalid'
  | 'provider_identity_unresolved'
  | 'provider_phase_unknown';

export type ObservationOutcome =
  { kind: 'merge' } | { kind: 'create'; phase: string } | { kind: 'quarantine'; reason: QuarantineReason };

const journalPhases = new Map([
  ['submitted', 'submitted'],
  ['polling', 'polling'],
  ['remote_succeeded', 'remote_succeeded'],
  ['staging', 'staging'],
  ['delivered', 'committed'],
  ['terminal_failed', 'failed'],
  ['delivery_failed', 'needs_attention'],
  ['needs_attention', 'needs_attention'],
]);
const finalPhases = ['committed', 'failed', 'cancelled', 'needs_attention'];

/** Decides for the estimate and for the upgrade itself, so that the two cannot differ. */
export function settleObservation(
  observation: ProviderObservation,
  known: {
    execution: JournalledExecution | undefined;
    toolCall: ObservedToolCall | undefined;
    /** The canvas of the card that the result was meant for. */
    targetVevaviId: string | undefined;
  },
): ObservationOutcome {
  const { execution, toolCall, targetVevaviId } = known;
  const phase = journalPhases.get(observation.phase);
  if (execution) {
    if (!isSameGeneration(observation, execution)) return quarantine('provider_identity_conflict');
    // The journal may have moved on from a phase that was still open, never from one that was final.
    const fits = phase !== undefined && (!finalPhases.includes(phase) || phase === execution.phase);
    if (!fits) return quarantine('provider_phase_conflict');
    return hasSoundFallback(observation) ? { kind: 'merge' } : quarantine('provider_fallback_invalid');
  }
  if (!hasSoundFallback(observation)) return quarantine('provider_fallback_invalid');
  const isResolved =
    observation.provider !== '' &&
    observation.externalExecutionId !== '' &&
    toolCall?.sessionId === observation.sessionId &&
    toolCall.vevaviId === observation.vevaviId &&
    (observation.targetNodeId === null || targetVevaviId === observation.vevaviId);
  if (!isResolved) return quarantine('provider_identity_unresolved');
  return phase === undefined ? quarantine('provider_phase_unknown') : { kind: 'create', phase };
}

const quarantine = (reason: QuarantineReason): ObservationOutcome => ({ kind: 'quarantine', reason });

function isSameGeneration(observation: ProviderObservation, execution: JournalledExecution): boolean {
  return (
    execution.provider === observation.provider &&
    (execution.externalExecutionId === null || execution.externalExecutionId === observation.externalExecutionId) &&
    execution.sessionId === observation.sessionId &&
    execution.runId === observation.runId &&
    execution.toolCallId === observation.toolCallId &&
    execution.vevaviId === observation.vevaviId
  );
}

/** The readers of the journal take a JSON object and nothing else. */
function hasSoundFallback({ fallbackJson }: ProviderObservation): boolean {
  if (fallbackJson === null) return true;
  try {
    const fallback: unknown = JSON.parse(fallbackJson);
    return typeof fallback === 'object' && fallback !== null && !Array.isArray(fallback);
  } catch {
    return false;
  }
}
