import type { AssetAccessDescriptor } from '../../shared/contracts/assets.js';
import type {
  AssetAccessClaim,
  AssetAccessGrantRegistry,
  AssetGrantAudience,
  ExportClaimUse,
} from '../asset-access/asset-access-grant-registry.js';
import type { AssetDescriptorResolver } from '../asset-access/asset-descriptor-resolver.js';
import type { AssetGrantSession } from '../asset-access/asset-grant-session.js';
import { type ActionAudience, takeActionAudience } from './action-audience.js';

export interface ExportAccess {
  registry: AssetAccessGrantRegistry;
  grants: AssetGrantSession;
  descriptors: AssetDescriptorResolver;
}

/**
 * Lets the work hand out the files for which a page holds tokens. A token whose file was not handed out, because the user
 * changed their mind or something failed, can be used again.
 */
export async function withClaimedExports<Answer>(
  access: ExportAccess,
  tokens: readonly string[],
  work: (exports: ClaimedExport[]) => Promise<Answer>,
): Promise<Answer> {
  const audience = takeActionAudience(access.grants);
  const { sessionId, pageId, generation } = audience;
  const claims: ClaimedExport[] = [];
  try {
    for (const token of tokens) {
      const claim = access.registry.claim({ sessionId, pageId, generation, purpose: 'export', token });
      claims.push(new ClaimedExport(access, audience, claim));
    }
    return await work(claims);
  } finally {
    for (const claim of claims) claim.release();
  }
}

/** A file that may be written to the place that the user has chosen. */
export interface AdmittedExport {
  descriptor: AssetAccessDescriptor;
  /** Call it right after the file was written. */
  complete(): void;
}

export class ClaimedExport {
  readonly #access: ExportAccess;
  readonly #audience: ActionAudience;
  readonly #claim: AssetAccessClaim;
  #isComplete = false;

  constructor(access: ExportAccess, audience: ActionAudience, claim: AssetAccessClaim) {
    this.#access = access;
    this.#audience = audience;
    this.#claim = claim;
  }

  /** The file as the runtime knows it now. */
  resolve(): Promise<AssetAccessDescriptor> {
    return this.#access.descriptors.resolveClaimDescriptor(this.#claim);
  }

  /**
   * Call it when the user has chosen a place. From here on the file is theirs: a long copy ends also when they go on to
   * another canvas meanwhile, or when the token expires. It must be the one that they were shown before.
   */
  async admit(shown?: AssetAccessDescriptor): Promise<AdmittedExport> {
    const descriptor = shown ? await this.#resolveAgain(shown) : await this.resolve();
    this.#audience.assertUnchanged('Asset export capability was revoked');
    this.#access.registry.validateExportClaim(this.#use());
    return { descriptor, complete: () => this.#complete() };
  }

  async #resolveAgain(before: AssetAccessDescriptor): Promise<AssetAccessDescriptor> {
    const now = await this.resolve();
    const isSame =
      now.replicaId === before.replicaId &&
      now.contentHash === before.contentHash &&
      now.totalBytes === before.totalBytes &&
      now.assetRef.versionId === before.assetRef.versionId;
    if (!isSame) throw new Error('Asset changed during export confirmation');
    return now;
  }

  #complete(): void {
    this.#isComplete = true;
    this.#settle(() => this.#access.registry.completeExportClaim(this.#use()));
  }

  release(): void {
    if (!this.#isComplete) this.#settle(() => this.#access.registry.releaseExportClaim(this.#use()));
  }

  #settle(end: () => void): void {
    try {
      end();
    } catch {
      // It ended before, with its time, session or window.
    }
  }

  #use(): ExportClaimUse {
    const { sessionId, pageId, generation }: AssetGrantAudience = this.#audience;
    return { sessionId, pageId, generation, claimId: this.#claim.claimId ?? '' };
  }
}
