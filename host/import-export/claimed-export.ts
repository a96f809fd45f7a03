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

  /** The same, after the user has taken their time with a dialog. */
  async resolveAgain(before: AssetAccessDescriptor): Promise<AssetAccessDescriptor> {
    const now = await this.resolve();
    const isSame =
      now.replicaId === before.replicaId &&
      now.contentHash === before.contentHash &&
      now.totalBytes === before.totalBytes &&
      now.assetRef.versionId === before.assetRef.versionId;
    if (!isSame) throw new Error('Asset changed during export confirmation');
    return now;
  }

  /** Call it right before the file is handed out. */
  validate(): void {
    this.#audience.assertUnchanged('Asset export capability was revoked');
    this.#access.registry.validateExportClaim(this.#use());
  }

  /** Call it right after the file was handed out. */
  complete(): void {
    this.#access.registry.completeExportClaim(this.#use());
    this.#isComplete = true;
  }

  release(): void {
    if (this.#isComplete) return;
    try {
      this.#access.registry.releaseExportClaim(this.#use());
    } catch {
      // It ended with its session or window.
    }
  }

  #use(): ExportClaimUse {
    const { sessionId, pageId, generation }: AssetGrantAudience = this.#audience;
    return { sessionId, pageId, generation, claimId: this.#claim.claimId ?? '' };
  }
}
