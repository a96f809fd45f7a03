/*
 * Keeps preview bytes in a cache bounded by their total size, with one entry for each grant. The
 * hash and the version are stored beside the bytes and compared on every lookup, so a grant that
 * now stands for other content does not get the old bytes.
 */
import { BoundedCache } from '../asset-access/bounded-cache.js';

export interface AssetPreviewIdentity {
  grantId: string;
  contentHash: string;
  versionId: string;
}

interface CachedPreview {
  contentHash: string;
  versionId: string;
  bytes: Uint8Array;
}

/** Checked pictures and HTML pages. Only who names the grant finds them, so a revoked grant leads to nothing here. */
export class AssetPreviewCache {
  readonly #previews: BoundedCache<CachedPreview>;

  constructor(maxBytes: number) {
    // Zero is refused as well, so a cache that could hold nothing fails when it is built.
    if (!Number.isSafeInteger(maxBytes) || maxBytes <= 0) throw new Error('Asset preview cache byte cap is invalid');
    this.#previews = new BoundedCache(maxBytes);
  }

  get size(): number {
    return this.#previews.size;
  }

  get byteLength(): number {
    return this.#previews.weight;
  }

  get(identity: AssetPreviewIdentity): Uint8Array | undefined {
    assertIdentity(identity);
    const { grantId, contentHash, versionId } = identity;
    const preview = this.#previews.get(grantId);
    if (preview?.contentHash === contentHash && preview.versionId === versionId) return preview.bytes;
    // An entry of another hash or version is dropped at once and does not take up space until it
    // is pushed out.
    this.#previews.delete(grantId);
    return undefined;
  }

  set(identity: AssetPreviewIdentity, bytes: Uint8Array): boolean {
    assertIdentity(identity);
    if (!(bytes instanceof Uint8Array)) throw new Error('Asset preview cache bytes are invalid');
    const { grantId, contentHash, versionId } = identity;
    // The grant alone is the key, so a new version takes the place of the old one. The entry
    // weighs as much as its bytes; the identity is not counted.
    return this.#previews.set(grantId, { contentHash, versionId, bytes }, bytes.byteLength);
  }

  delete(grantId: string): boolean {
    return this.#previews.delete(grantId);
  }

  clear(): void {
    this.#previews.clear();
  }
}

function assertIdentity({ grantId, contentHash, versionId }: AssetPreviewIdentity): void {
  // The types do not hold at run time, and an empty string would let different previews share one
  // key.
  const isNamed = [grantId, contentHash, versionId].every((text) => typeof text === 'string' && text !== '');
  if (!isNamed) throw new Error('Asset preview cache identity is invalid');
}
