/*
 * Hands out the whole bytes of a file for a grant, from the cache, from a read that already runs,
 * or from a new read. The running reads share a byte budget: one entry point fails when it is used
 * up, the other waits and tries again. What was read is not cached here on its own; the caller
 * does that with a separate call, once it has checked that the grant still holds.
 */
import { readVerifiedAssetBytes } from '../../platform/asset-file-broker.js';
import type { AssetAccessDescriptor } from '../../shared/contracts/assets.js';
import { MAX_BUFFERED_PREVIEW_BYTES } from '../../shared/files/asset-size-policy.js';
import type { AssetAccessClaim } from '../asset-access/asset-access-grant-registry.js';
import type { AssetPreviewCache } from './asset-preview-cache.js';

export interface PreviewBytes {
  bytes: Uint8Array;
  cacheMiss: boolean;
}

interface PendingRead {
  contentHash: string;
  /**
   * Kept beside the promise so that a second request for the same grant can be compared before it
   * joins.
   */
  versionId: string;
  bytes: Promise<Uint8Array>;
}

/** Whole files for previews, each read and checked once however often it is asked for. */
export class AssetPreviewBytes {
  readonly #cache: AssetPreviewCache;
  readonly #maxBytesInFlight: number;
  readonly #reads = new Map<string, PendingRead>();
  #bytesInFlight = 0;

  constructor(cache: AssetPreviewCache, maxBytesInFlight = MAX_BUFFERED_PREVIEW_BYTES) {
    this.#cache = cache;
    this.#maxBytesInFlight = maxBytesInFlight;
  }

  /** Fails when the reads in progress leave no room. */
  async previewBytesForClaim(claim: AssetAccessClaim, descriptor: AssetAccessDescriptor): Promise<PreviewBytes> {
    const preview = this.#find(claim, descriptor);
    if (!preview) throw new Error('Concurrent Asset preview reads exceed the global byte budget');
    return preview;
  }

  /** Waits for room: a canvas full of large pictures asks for all of them together. */
  async waitForPreviewBytes(claim: AssetAccessClaim, descriptor: AssetAccessDescriptor): Promise<PreviewBytes> {
    for (;;) {
      const preview = this.#find(claim, descriptor);
      if (preview) return preview;
      // A failed read frees its room too, so its error is swallowed here and just wakes the loop.
      // The map cannot be empty at this point, because #find starts a read whenever none is
      // running; a race of nothing would never end. Several waiters wake together, so each has to
      // look again whether room is left.
      await Promise.race([...this.#reads.values()].map(({ bytes }) => bytes.catch(() => {})));
    }
  }

  cachePreviewBytes({ grantId }: AssetAccessClaim, descriptor: AssetAccessDescriptor, bytes: Uint8Array): void {
    const { contentHash, assetRef } = descriptor;
    this.#cache.set({ grantId, contentHash, versionId: assetRef.versionId }, bytes);
  }

  /**
   * Runs without awaiting, so two requests of the same moment cannot both start a read for one
   * grant.
   */
  #find({ grantId }: AssetAccessClaim, descriptor: AssetAccessDescriptor): Promise<PreviewBytes> | undefined {
    const { contentHash, totalBytes, assetRef } = descriptor;
    const { versionId } = assetRef;
    const cached = this.#cache.get({ grantId, contentHash, versionId });
    if (cached) return Promise.resolve({ bytes: cached, cacheMiss: false });

    const pending = this.#reads.get(grantId);
    if (pending && (pending.contentHash !== contentHash || pending.versionId !== versionId)) {
      throw new Error('Asset preview pending identity conflict');
    }
    // A file larger than the whole budget is let in when nothing else is read, or it would wait
    // forever. With a budget of 20, one file of 18 bytes starts and a second one waits, as 36 is
    // too much.
    const hasRoom = this.#reads.size === 0 || this.#bytesInFlight + totalBytes <= this.#maxBytesInFlight;
    if (!pending && !hasRoom) return undefined;
    const { bytes } = pending ?? this.#startRead(grantId, descriptor);
    // Everyone who joins a running read is told of a miss, not just the one who began it.
    return bytes.then((read) => ({ bytes: read, cacheMiss: true }));
  }

  #startRead(grantId: string, descriptor: AssetAccessDescriptor): PendingRead {
    const { contentHash, totalBytes, assetRef } = descriptor;
    this.#bytesInFlight += totalBytes;
    // The room is given back before this promise settles, so whoever waits for it finds the budget
    // already lowered. The callback runs later than the lines below, so even a read that fails at
    // once is removed after it was entered.
    const bytes = readVerifiedAssetBytes(descriptor).finally(() => {
      this.#bytesInFlight -= totalBytes;
      this.#reads.delete(grantId);
    });
    const read = { contentHash, versionId: assetRef.versionId, bytes };
    this.#reads.set(grantId, read);
    return read;
  }
}
