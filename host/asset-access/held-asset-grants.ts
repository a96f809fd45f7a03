import type { AssetAccessGrant, AssetAccessGrantRegistry, AssetGrantPurpose } from './asset-access-grant-registry.js';

export const DESKTOP_PREVIEW_GRANT_TTL_MS = 24 * 60 * 60 * 1000;

export const assetGrantTerms: Readonly<Record<AssetGrantPurpose, { lifetimeMs: number; maxUses: number | null }>> = {
  preview: { lifetimeMs: DESKTOP_PREVIEW_GRANT_TTL_MS, maxUses: 512 },
  // Each export is claimed by itself.
  export: { lifetimeMs: 10 * 60 * 1000, maxUses: null },
};

/**
 * The grants that the page knows already. It is given them again as long as half of their time and uses is left: with a
 * new address it would load every picture again, at every change of the canvas.
 */
export class HeldAssetGrants {
  readonly #registry: Pick<AssetAccessGrantRegistry, 'liveGrant'>;
  readonly #now: () => number;
  readonly #grants: Record<AssetGrantPurpose, Map<string, AssetAccessGrant>> = {
    preview: new Map(),
    export: new Map(),
  };

  constructor(registry: Pick<AssetAccessGrantRegistry, 'liveGrant'>, now: () => number) {
    this.#registry = registry;
    this.#now = now;
  }

  find(purpose: AssetGrantPurpose, target: string): AssetAccessGrant | undefined {
    const grant = this.#grants[purpose].get(target);
    const live = grant && this.#registry.liveGrant(grant.grantId);
    if (!live) return undefined;
    const { lifetimeMs, maxUses } = assetGrantTerms[purpose];
    const isFresh = live.expiresAt - this.#now() > lifetimeMs / 2;
    return isFresh && (live.remainingUses ?? 0) >= (maxUses ?? 0) / 2 ? grant : undefined;
  }

  hold(target: string, grant: AssetAccessGrant): void {
    const grants = this.#grants[grant.purpose];
    grants.delete(target);
    grants.set(target, grant);
    // They stand in the order in which they were issued, so the expired ones come first.
    for (const [oldest, { expiresAt }] of grants) {
      if (expiresAt > this.#now()) break;
      grants.delete(oldest);
    }
  }

  clear(): void {
    for (const grants of Object.values(this.#grants)) grants.clear();
  }
}
