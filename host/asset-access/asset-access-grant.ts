import type { AssetRef } from '../../shared/contracts/assets.js';

export type AssetGrantPurpose = 'preview' | 'export';

/** Who may use a grant: one page, for the files of one session, until the session or the page changes. */
export interface AssetGrantAudience {
  sessionId: string;
  pageId: number;
  generation: number;
}

export interface AssetGrantTarget {
  itemId: string;
  assetId: string;
  versionId: string;
}

export function assetAccessTarget(itemId: string, { assetId, versionId }: AssetRef): AssetGrantTarget {
  return { itemId, assetId, versionId };
}

export function assetTargetKey({ itemId, assetId, versionId }: AssetGrantTarget): string {
  return `${itemId}\0${assetId}\0${versionId}`;
}

export interface AssetAccessGrant {
  /** Whoever is in the audience and names it may use the grant. */
  token: string;
  grantId: string;
  purpose: AssetGrantPurpose;
  expiresAt: number;
  /** `null`: as often as wanted. */
  maxUses: number | null;
}

export interface AssetAccessClaim {
  grantId: string;
  purpose: AssetGrantPurpose;
  /** Only of exports. */
  claimId?: string;
  target: AssetGrantTarget;
  expiresAt: number;
  remainingUses: number | null;
}

export interface AssetGrantInput extends AssetGrantAudience {
  target: AssetGrantTarget;
  purpose: AssetGrantPurpose;
  expiresAt: number;
  maxUses: number | null;
}

export type AssetTokenUse = AssetGrantAudience & { purpose: AssetGrantPurpose; token: string };
export type ExportClaimUse = AssetGrantAudience & { claimId: string };

export type AssetAccessGrantErrorCode =
  'invalid_request' | 'denied' | 'expired' | 'exhausted' | 'export_busy' | 'claim_invalid';

export class AssetAccessGrantError extends Error {
  override readonly name = 'AssetAccessGrantError';
  readonly code: AssetAccessGrantErrorCode;

  constructor(code: AssetAccessGrantErrorCode, message: string) {
    super(message);
    this.code = code;
  }

  /** Whoever asks again with the token of a newer snapshot may well get the file. */
  get isOutdated(): boolean {
    return this.code === 'expired' || this.code === 'denied' || this.code === 'claim_invalid';
  }
}
