import { sha256Hex } from '../../platform/sha256-hex.js';
import { canonicalizeProviderInput } from '../kernel/canonicalize-provider-input.js';

/**
 * Where each phase may lead. What was sent is never sent again, and paid twice, unless the provider has said that nothing
 * was ordered with its key: then it is `prepared` once more.
 */
export const allowedTransitions = {
  prepared: ['submitting', 'submitted', 'failed', 'cancelled', 'needs_attention'],
  submitting: ['prepared', 'submission_unknown', 'submitted', 'failed', 'cancelled', 'needs_attention'],
  submission_unknown: ['prepared', 'submitted', 'failed', 'cancelled', 'needs_attention'],
  submitted: ['polling', 'remote_succeeded', 'failed', 'cancelled', 'needs_attention'],
  polling: ['polling', 'remote_succeeded', 'failed', 'cancelled', 'needs_attention'],
  remote_succeeded: ['staging', 'failed', 'cancelled', 'needs_attention'],
  staging: ['staged', 'failed', 'cancelled', 'needs_attention'],
  staged: ['finalizing', 'failed', 'cancelled', 'needs_attention'],
  finalizing: ['committed', 'failed', 'cancelled', 'needs_attention'],
  committed: [],
  failed: [],
  cancelled: [],
  needs_attention: ['submitted', 'failed', 'cancelled'],
} as const satisfies Record<string, readonly string[]>;

export type ProviderExecutionPhase = keyof typeof allowedTransitions;

/**
 * Nothing leaves them but an order that was missed and arrives late. `needs_attention` is none of them: the user can have
 * such a result fetched again.
 */
export const terminalPhases: ReadonlySet<ProviderExecutionPhase> = new Set(['committed', 'failed', 'cancelled']);

/** One order of paid work, written down before anything is sent. */
export interface ProviderExecution {
  id: string;
  sessionId: string;
  runId: string;
  agentToolCallId: string;
  attempt: number;
  provider: string;
  capability: string;
  /** Absent when the row is damaged. */
  input?: unknown;
  inputHash: string;
  /** Orders that are placed with the same key are the same order to the provider. */
  idempotencyKey: string;
  /** The account whose points it costs. Nobody else can fetch it. */
  accountId?: string;
  phase: ProviderExecutionPhase;
  /** The provider's own id, once it has named one. */
  externalExecutionId?: string;
  remoteStatus?: string;
  result?: unknown;
  errorCode?: string;
  errorMessage?: string;
  leaseOwner?: string;
  leaseExpiresAt?: string;
  submitStartedAt?: string;
  submittedAt?: string;
  lastPolledAt?: string;
  targetNodeId?: string;
  fallback?: unknown;
  errorFingerprint?: string;
  createdAt: string;
  updatedAt: string;
}

export type ProviderExecutionAction = 'submit' | 'query' | 'reconcile' | 'none';

const reconciledPhases: ReadonlySet<ProviderExecutionPhase> = new Set([
  'remote_succeeded',
  'staging',
  'staged',
  'finalizing',
]);

/** What is still to do for it. */
export function providerExecutionAction({
  phase,
  externalExecutionId,
}: Pick<ProviderExecution, 'phase' | 'externalExecutionId'>): ProviderExecutionAction {
  if (phase === 'prepared' && !externalExecutionId) return 'submit';
  if ((phase === 'submitted' || phase === 'polling') && externalExecutionId) return 'query';
  return reconciledPhases.has(phase) ? 'reconcile' : 'none';
}

export const providerInputHash = (value: unknown): string => sha256Hex(canonicalizeProviderInput(value));

export function providerIdempotencyKey({
  agentToolCallId,
  attempt,
  provider,
  capability,
  inputHash,
}: Pick<ProviderExecution, 'agentToolCallId' | 'attempt' | 'provider' | 'capability' | 'inputHash'>): string {
  checkAttempt(attempt);
  const parts = ['ambrel.provider-execution.v1', agentToolCallId, String(attempt), provider, capability, inputHash];
  return sha256Hex(parts.join('\0'));
}

export function checkAttempt(attempt: number): void {
  if (Number.isInteger(attempt) && attempt >= 1) return;
  throw new Error('Provider execution attempt must be a positive integer');
}

export function requireText(value: string, label: string): void {
  if (!value.trim()) throw new Error(`${label} must not be empty`);
}
