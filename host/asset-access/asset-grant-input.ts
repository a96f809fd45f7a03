/*
 * Checks the shape of what callers hand in before a grant is made or used. The exported checks go
 * through one assert, which throws an invalid_request error naming the field, so the first bad
 * field decides the message. They look up no grants: a well-formed token can still be unknown or
 * expired.
 */
import { isRecord } from '../../shared/values/is-record.js';
import {
  AssetAccessGrantError,
  type AssetGrantAudience,
  type AssetGrantInput,
  type AssetTokenUse,
  type ExportClaimUse,
} from './asset-access-grant.js';

const maxIdLength = 512;
const maxGrantUses = 1_000_000;

/** What comes here began in a page or in an answer of the runtime, so no type can be relied on. */
export function assertGrantInput(input: AssetGrantInput, now: number): void {
  // Has to come first: the audience check destructures its argument, and null would raise a plain
  // TypeError there instead of invalid_request.
  assertRecord(input, 'Grant input');
  assertAudience(input);
  assertRecord(input.target, 'target');
  for (const name of ['itemId', 'assetId', 'versionId'] as const) assertIdText(input.target[name], `target.${name}`);
  assertPurpose(input.purpose);
  assert(Number.isSafeInteger(input.expiresAt) && input.expiresAt > now, 'expiresAt');
  // Only exports may be unlimited. A count from 1 to 1_000_000 suits either purpose, so null fails
  // for a preview and 0 fails for both.
  assert(input.maxUses === null ? input.purpose === 'export' : isUseCount(input.maxUses), 'maxUses');
}

export function assertTokenUse(input: AssetTokenUse): void {
  assertRecord(input, 'Claim input');
  assertAudience(input);
  assertPurpose(input.purpose);
  assertIdText(input.token, 'capability');
}

export function assertExportClaimUse(input: ExportClaimUse): void {
  assertRecord(input, 'Export claim input');
  assertAudience(input);
  assertIdText(input.claimId, 'export claim');
}

export function assertSessionId(sessionId: unknown): void {
  assertIdText(sessionId, 'sessionId');
}

export function assertPageId(pageId: unknown): void {
  // Page ids start at 1, whereas a generation may be 0.
  assert(isCount(pageId) && pageId > 0, 'pageId');
}

export function assertGeneration(generation: unknown): void {
  assert(isCount(generation), 'generation');
}

function assertAudience({ sessionId, pageId, generation }: AssetGrantAudience): void {
  assertSessionId(sessionId);
  assertPageId(pageId);
  assertGeneration(generation);
}

function assertPurpose(purpose: unknown): void {
  assert(purpose === 'preview' || purpose === 'export', 'purpose');
}

function assertIdText(value: unknown, label: string): void {
  const isText = typeof value === 'string' && value.length > 0 && value.length <= maxIdLength;
  // Padded text is refused, not trimmed. Barring control characters also keeps out the \0 that
  // assetTargetKey puts between ids, so two different targets cannot share a key.
  assert(isText && value === value.trim() && !/[\x00-\x1f\x7f]/.test(value), label);
}

function assertRecord(value: unknown, label: string): void {
  assert(isRecord(value), label);
}

function isUseCount(value: unknown): boolean {
  return isCount(value) && value >= 1 && value <= maxGrantUses;
}

function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

function assert(condition: boolean, label: string): void {
  if (!condition) throw new AssetAccessGrantError('invalid_request', `${label} is invalid`);
}
