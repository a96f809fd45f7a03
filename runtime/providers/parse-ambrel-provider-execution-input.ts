/*
 * Checks untyped order input and rebuilds it field by field, either as a plain request or as an
 * order read back from the journal. The hash is taken over the rebuilt copy, so two values that
 * differ only in other properties hash alike. The journal path makes the same copy first and then
 * compares the recorded routes with the current constants. A mismatch there becomes an
 * AmbrelProviderRecoveryAttentionError, while the plain path throws an ordinary Error. The
 * duplicate search rests on the same test and hash.
 */
import {
  type FieldTests,
  list,
  optional,
  record,
  text,
  wholeNumber,
  words,
} from '../../shared/contracts/value-tests.js';
import { isRecord } from '../../shared/values/is-record.js';
import {
  ambrelOpenApiDestination,
  externalDataUsePolicyVersion,
  tovinGatewayDestination,
} from '../infrastructure/network/ambrel-market-routing.js';
import type { ExternalMultimodalApproval } from '../modules/artifact-verification/artifact-verification.js';
import { type ProviderExecution, providerInputHash, terminalPhases } from './provider-execution.js';

/** What the user has asked for. */
export interface AmbrelGenerationBusinessInput {
  prompt: string;
  aspectRatio: string;
  batchCount: number;
  /** Cards and items that the prompt refers to. */
  sourceNodeIds: string[];
  sourceItemIds: string[];
  targetNodeId?: string;
}

/** An order with the ways that the user has allowed the data to go, as they were when it was written down. */
export interface AmbrelProviderExecutionInput extends AmbrelGenerationBusinessInput {
  generatorRoute: { approvalId: string; destination: string; policyVersion: string };
  verifierRoute: ExternalMultimodalApproval;
}

/** Only a person can help with the order. Recovery knows this error by its name. */
export class AmbrelProviderRecoveryAttentionError extends Error {
  override name = 'AmbrelProviderRecoveryAttentionError';
}

const anyLength = Number.POSITIVE_INFINITY;
const says = words(anyLength);
const texts = list(text(anyLength), 0, anyLength);

/**
 * The satisfies clause makes the compiler refuse a field that is added to the interface without a
 * test here.
 */
const isBusinessInput = record({
  prompt: says,
  aspectRatio: says,
  batchCount: wholeNumber(1),
  sourceNodeIds: texts,
  sourceItemIds: texts,
  targetNodeId: optional(says),
} satisfies FieldTests & Record<keyof AmbrelGenerationBusinessInput, unknown>);

/**
 * Journal input arrives here whole, externalRoutes included, so properties without a test have to
 * pass and are then left out of the copy.
 */
export function normalizeAmbrelGenerationBusinessInput(value: unknown): AmbrelGenerationBusinessInput {
  if (!isRecord(value)) throw new Error('Ambrel generation business input is invalid');
  if (!isBusinessInput(value)) throw new Error('Ambrel generation business input contains invalid fields');
  const input = value as unknown as AmbrelGenerationBusinessInput;
  // The lists are copied, so later changes to the caller's arrays do not reach the result. An
  // undefined targetNodeId leaves no key behind.
  return {
    prompt: input.prompt,
    aspectRatio: input.aspectRatio,
    batchCount: input.batchCount,
    sourceNodeIds: [...input.sourceNodeIds],
    sourceItemIds: [...input.sourceItemIds],
    ...(input.targetNodeId !== undefined && { targetNodeId: input.targetNodeId }),
  };
}

export function ambrelGenerationBusinessInputHash(value: unknown): string {
  return providerInputHash(normalizeAmbrelGenerationBusinessInput(value));
}

/** The input of an order in the journal. */
export function parseAmbrelProviderExecutionInput(value: unknown): AmbrelProviderExecutionInput {
  // Comes first because it also proves that value is an object, which the cast below relies on.
  const business = readBusinessInput(value);
  const { externalRoutes } = value as Record<string, unknown>;
  const routes = requireRecord(externalRoutes, 'Provider execution is missing its fixed external-data route');
  const generate = requireRecord(routes.generate, 'Provider execution is missing its fixed external-generation route');
  const verify = requireRecord(routes.verify, 'Provider execution is missing its fixed external-verification route');
  const { approvalId } = generate;
  const { model } = verify;
  const destination = ambrelOpenApiDestination();
  // An order recorded under another policy version or destination is refused, and so is one whose
  // approval ids differ, such as 'a' for generate and 'b' for verify. As approvalId and model are
  // constants, this check also narrows them to string.
  const isKnown =
    isText(approvalId) &&
    generate.destination === destination &&
    generate.policyVersion === externalDataUsePolicyVersion &&
    verify.approvalId === approvalId &&
    verify.provider === 'tovin' &&
    verify.destination === tovinGatewayDestination &&
    isText(model) &&
    verify.policyVersion === externalDataUsePolicyVersion;
  if (!isKnown) throw new AmbrelProviderRecoveryAttentionError('Provider execution has an invalid external route');
  const policyVersion = externalDataUsePolicyVersion;
  return {
    ...business,
    generatorRoute: { approvalId, destination, policyVersion },
    verifierRoute: { approvalId, provider: 'tovin', destination: tovinGatewayDestination, model, policyVersion },
  };
}

function readBusinessInput(value: unknown): AmbrelGenerationBusinessInput {
  try {
    return normalizeAmbrelGenerationBusinessInput(value);
  } catch (cause) {
    throw new AmbrelProviderRecoveryAttentionError('Provider execution business input is corrupted', { cause });
  }
}

function requireRecord(value: unknown, refusal: string): Record<string, unknown> {
  if (isRecord(value)) return value;
  throw new AmbrelProviderRecoveryAttentionError(refusal);
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';

/** Whether another tool call of the conversation has ordered the same, and still waits for it. */
export function hasActiveAmbrelGenerationDuplicate(
  executions: readonly ProviderExecution[],
  current: ProviderExecution,
): boolean {
  // Throws when the current order's own input is invalid; invalid input of other orders is merely
  // skipped below.
  const hash = ambrelGenerationBusinessInputHash(current.input);
  // The input test must stand before the hash, which throws on invalid input. Routes are not
  // hashed, so the same request under another approval still counts. A committed order with equal
  // input does not, as its phase is terminal.
  return executions.some(
    ({ agentToolCallId, sessionId, provider, capability, phase, input }) =>
      agentToolCallId !== current.agentToolCallId &&
      sessionId === current.sessionId &&
      provider === 'ambrel' &&
      capability === 'image.generate' &&
      !terminalPhases.has(phase) &&
      isBusinessInput(input) &&
      ambrelGenerationBusinessInputHash(input) === hash,
  );
}
