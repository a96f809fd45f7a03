import { randomBytes, randomUUID } from 'node:crypto';
import { sha256Hex } from '../../platform/sha256-hex.js';
import {
  type AssetAccessClaim,
  type AssetAccessGrant,
  AssetAccessGrantError,
  type AssetGrantAudience,
  type AssetGrantInput,
  type AssetGrantPurpose,
  type AssetTokenUse,
  type ExportClaimUse,
} from './asset-access-grant.js';
import {
  assertExportClaimUse,
  assertGeneration,
  assertGrantInput,
  assertPageId,
  assertSessionId,
  assertTokenUse,
} from './asset-grant-input.js';

export * from './asset-access-grant.js';

interface StoredGrant extends AssetGrantInput {
  grantId: string;
  grantTokenHash: string;
  usedUses: number;
  /** `validatedAt`: when the export was about to write its file. */
  openExport?: { claimHash: string; validatedAt?: number };
}

type ExportingGrant = StoredGrant & Required<Pick<StoredGrant, 'openExport'>>;

/** A file that was written in the last moment of its grant may still be reported as written. */
const settlementGraceMs = 5_000;
const maxDraws = 8;

/** Digests of the two kinds never meet, so no token can pass for a claim. */
const grantLabel = 'ambrel-asset-access-grant-v1\0';
const claimLabel = 'ambrel-asset-export-claim-v1\0';

/**
 * Which page may use which file, and how often. It gives out tokens and keeps only their digests, so that nothing that
 * stands here opens a file.
 */
export class AssetAccessGrantRegistry {
  readonly #clock: () => number;
  /** The grants by the digest of their token. */
  readonly #grants = new Map<string, StoredGrant>();
  readonly #grantsById = new Map<string, StoredGrant>();
  /** The grants that are being exported, by the digest of their claim. */
  readonly #exporting = new Map<string, ExportingGrant>();
  /** The first to expire first. Grants of one purpose live equally long, so that a new one nearly always goes last. */
  readonly #byExpiry: Record<AssetGrantPurpose, StoredGrant[]> = { preview: [], export: [] };

  constructor(now: () => number = Date.now) {
    this.#clock = now;
  }

  issue(input: AssetGrantInput): AssetAccessGrant {
    const now = this.#now();
    assertGrantInput(input, now);
    this.#removeExpired(now);
    const { sessionId, pageId, generation, purpose, expiresAt, maxUses } = input;
    const [token, tokenHash] = drawSecret(grantLabel, this.#grants, 'Could not issue Asset capability');
    const terms = { grantId: randomUUID(), purpose, expiresAt, maxUses };
    const target = { ...input.target };
    const grant: StoredGrant = {
      ...terms,
      sessionId,
      pageId,
      generation,
      target,
      grantTokenHash: tokenHash,
      usedUses: 0,
    };
    this.#grants.set(tokenHash, grant);
    this.#grantsById.set(grant.grantId, grant);
    const queue = this.#byExpiry[purpose];
    queue.splice(queue.findLastIndex((other) => other.expiresAt <= expiresAt) + 1, 0, grant);
    return { token, ...terms };
  }

  /** Takes one use of a preview, or opens the one export that a grant may have at a time. */
  claim(input: AssetTokenUse): AssetAccessClaim {
    const grant = this.#requireGrant(input);
    if (isUsedUp(grant)) throw new AssetAccessGrantError('exhausted', 'Asset capability is exhausted');
    if (grant.purpose === 'preview') {
      grant.usedUses += 1;
      return claimOf(grant);
    }
    if (grant.openExport) throw new AssetAccessGrantError('export_busy', 'Asset export capability is in use');
    const [claimId, claimHash] = drawSecret(claimLabel, this.#exporting, 'Could not issue Asset export claim');
    this.#exporting.set(claimHash, Object.assign(grant, { openExport: { claimHash } }));
    return { ...claimOf(grant), claimId };
  }

  /** Whether a preview that was claimed may still be answered; its last use is enough. */
  validatePreviewGrant(input: AssetTokenUse): AssetAccessClaim {
    const grant = this.#requireGrant(input);
    if (grant.purpose !== 'preview') throw denied('Asset capability purpose is invalid');
    return claimOf(grant);
  }

  /** Call it right before the file is written. */
  validateExportClaim(input: ExportClaimUse): { grantId: string; valid: true; remainingUses: number | null } {
    const now = this.#now();
    const grant = this.#requireExportClaim(input, now);
    grant.openExport.validatedAt = now;
    return { grantId: grant.grantId, valid: true, remainingUses: remainingUses(grant) };
  }

  /** Call it right after the file was written. */
  completeExportClaim(input: ExportClaimUse): { grantId: string; consumed: true; remainingUses: number | null } {
    const grant = this.#requireExportClaim(input, this.#now(), { settles: true });
    if (grant.openExport.validatedAt === undefined) {
      throw invalidClaim('Asset export claim has not passed pre-commit validation');
    }
    grant.usedUses += 1;
    this.#closeExport(grant);
    return { grantId: grant.grantId, consumed: true, remainingUses: remainingUses(grant) };
  }

  /** Call it when no file was written; the grant can be claimed again. */
  releaseExportClaim(input: ExportClaimUse): { grantId: string; released: true; remainingUses: number | null } {
    const grant = this.#requireExportClaim(input, this.#now());
    this.#closeExport(grant);
    return { grantId: grant.grantId, released: true, remainingUses: remainingUses(grant) };
  }

  /** What a grant that was given out is still good for; nothing once it has expired or was revoked. */
  liveGrant(grantId: string): { expiresAt: number; remainingUses: number | null } | undefined {
    const grant = this.#grantsById.get(grantId);
    if (!grant || grant.expiresAt <= this.#now()) return undefined;
    return { expiresAt: grant.expiresAt, remainingUses: remainingUses(grant) };
  }

  revokeSession(sessionId: string): number {
    assertSessionId(sessionId);
    return this.#revoke((grant) => grant.sessionId === sessionId);
  }

  revokeWindow(pageId: number): number {
    assertPageId(pageId);
    return this.#revoke((grant) => grant.pageId === pageId);
  }

  revokeGeneration(generation: number): number {
    assertGeneration(generation);
    return this.#revoke((grant) => grant.generation === generation);
  }

  revokeAll(): number {
    const count = this.#grants.size;
    for (const grants of [this.#grants, this.#grantsById, this.#exporting]) grants.clear();
    for (const queue of Object.values(this.#byExpiry)) queue.length = 0;
    return count;
  }

  sweepExpired(): number {
    return this.#removeExpired(this.#now());
  }

  #now(): number {
    const now = this.#clock();
    if (Number.isSafeInteger(now) && now >= 0) return now;
    throw new AssetAccessGrantError('invalid_request', 'Asset capability clock is invalid');
  }

  #requireGrant(input: AssetTokenUse): StoredGrant {
    const now = this.#now();
    assertTokenUse(input);
    const grant = this.#grants.get(digest(grantLabel, input.token));
    if (!grant) throw denied('Asset capability is invalid or unavailable');
    if (grant.expiresAt <= now) {
      this.#remove(grant);
      throw new AssetAccessGrantError('expired', 'Asset capability has expired');
    }
    if (!isSameAudience(grant, input) || grant.purpose !== input.purpose) {
      throw denied('Asset capability is invalid or unavailable');
    }
    return grant;
  }

  #requireExportClaim(input: ExportClaimUse, now: number, { settles = false } = {}): ExportingGrant {
    assertExportClaimUse(input);
    const grant = this.#exporting.get(digest(claimLabel, input.claimId));
    if (!grant) throw invalidClaim('Asset export claim is invalid or unavailable');
    if (grant.expiresAt <= now && !(settles && canSettle(grant, now))) {
      this.#remove(grant);
      throw new AssetAccessGrantError('expired', 'Asset export capability has expired');
    }
    if (!isSameAudience(grant, input) || isUsedUp(grant)) {
      throw invalidClaim('Asset export claim is invalid or unavailable');
    }
    return grant;
  }

  #closeExport(grant: StoredGrant): void {
    if (!grant.openExport) return;
    this.#exporting.delete(grant.openExport.claimHash);
    delete grant.openExport;
  }

  #remove(grant: StoredGrant): boolean {
    this.#closeExport(grant);
    this.#grantsById.delete(grant.grantId);
    return this.#grants.delete(grant.grantTokenHash);
  }

  #removeExpired(now: number): number {
    let removed = 0;
    for (const queue of Object.values(this.#byExpiry)) {
      const living = queue.findIndex(({ expiresAt }) => expiresAt > now);
      if (living === 0) continue;
      const expired = queue.splice(0, living < 0 ? queue.length : living);
      const settling = expired.filter((grant) => canSettle(grant, now));
      queue.unshift(...settling);
      for (const grant of expired) if (!settling.includes(grant) && this.#remove(grant)) removed += 1;
    }
    return removed;
  }

  #revoke(concerns: (grant: StoredGrant) => boolean): number {
    const before = this.#grants.size;
    for (const grant of this.#grants.values()) if (concerns(grant)) this.#remove(grant);
    for (const purpose of ['preview', 'export'] as const) {
      this.#byExpiry[purpose] = this.#byExpiry[purpose].filter(({ grantTokenHash: tokenHash }) =>
        this.#grants.has(tokenHash),
      );
    }
    return before - this.#grants.size;
  }
}

function drawSecret(label: string, taken: ReadonlyMap<string, unknown>, refusal: string): [string, string] {
  for (let draw = 0; draw < maxDraws; draw += 1) {
    const secret = randomSecret();
    const hash = digest(label, secret);
    if (!taken.has(hash)) return [secret, hash];
  }
  throw denied(refusal);
}

const secretBytes = 32;
let randomAhead = Buffer.alloc(0);

/** A large canvas needs thousands at once, and random bytes cost by the call. */
function randomSecret(): string {
  if (randomAhead.length === 0) randomAhead = randomBytes(secretBytes * 128);
  const secret = randomAhead.toString('base64url', 0, secretBytes);
  randomAhead = randomAhead.subarray(secretBytes);
  return secret;
}

function digest(label: string, secret: string): string {
  return sha256Hex(label + secret);
}

function isSameAudience(left: AssetGrantAudience, right: AssetGrantAudience): boolean {
  return left.sessionId === right.sessionId && left.pageId === right.pageId && left.generation === right.generation;
}

function canSettle({ openExport, expiresAt }: StoredGrant, now: number): boolean {
  const { validatedAt } = openExport ?? {};
  return validatedAt !== undefined && validatedAt < expiresAt && now - validatedAt <= settlementGraceMs;
}

function remainingUses({ maxUses, usedUses }: StoredGrant): number | null {
  return maxUses === null ? null : maxUses - usedUses;
}

function isUsedUp(grant: StoredGrant): boolean {
  return remainingUses(grant) === 0;
}

function claimOf(grant: StoredGrant): AssetAccessClaim {
  const { grantId, purpose, target, expiresAt } = grant;
  return { grantId, purpose, target: { ...target }, expiresAt, remainingUses: remainingUses(grant) };
}

function denied(message: string): AssetAccessGrantError {
  return new AssetAccessGrantError('denied', message);
}

function invalidClaim(message: string): AssetAccessGrantError {
  return new AssetAccessGrantError('claim_invalid', message);
}
