/*
 * Builds the objects through which files are granted, described and previewed, and wires them to
 * one another. One registry lies below one grant session, which the resolver and the preparations
 * of items, snapshots and the library share. Each call makes a separate set, so the caller has to
 * keep the result and hand the same one to previews and transfers.
 */
import { join } from 'node:path';
import { MAX_BUFFERED_PREVIEW_BYTES } from '../../shared/files/asset-size-policy.js';
import { AssetAccessGrantRegistry } from '../asset-access/asset-access-grant-registry.js';
import { AssetDescriptorResolver } from '../asset-access/asset-descriptor-resolver.js';
import { AssetGrantSession } from '../asset-access/asset-grant-session.js';
import { AssetItemPreparation } from '../asset-access/asset-item-preparation.js';
import { LibraryPreparation } from '../asset-access/library-preparation.js';
import type { RuntimeLink } from '../asset-access/runtime-link.js';
import { SnapshotPreparation } from '../asset-access/snapshot-preparation.js';
import { AssetPreviewBytes } from '../previews/asset-preview-bytes.js';
import { AssetPreviewCache } from '../previews/asset-preview-cache.js';
import { PictureCopies } from '../previews/picture-copies.js';

export interface AssetAccess {
  readonly registry: AssetAccessGrantRegistry;
  readonly grants: AssetGrantSession;
  readonly descriptors: AssetDescriptorResolver;
  readonly snapshots: SnapshotPreparation;
  readonly library: LibraryPreparation;
  readonly previewBytes: AssetPreviewBytes;
  readonly pictureCopies: PictureCopies;
}

/** Everything that decides which files the main window's page may see. */
export function createAssetAccess(host: {
  /**
   * Asked for through a function, because the runtime may be absent, and so may the main page.
   */
  getRuntime(): RuntimeLink | undefined;
  getMainPageId(): number | undefined;
  cacheRoot: string;
}): AssetAccess {
  const { getRuntime, getMainPageId } = host;
  // The grant session empties the same cache that `previewBytes` is built on; with two caches,
  // clearing would miss the bytes kept for previews.
  const cache = new AssetPreviewCache(MAX_BUFFERED_PREVIEW_BYTES);
  const registry = new AssetAccessGrantRegistry();
  const grants = new AssetGrantSession({ registry, clearPreviews: () => cache.clear(), getMainPageId });
  const descriptors = new AssetDescriptorResolver({ getRuntime, grants });
  // Snapshots and the library prepare their items through this one object.
  const items = new AssetItemPreparation({ descriptors, grants });
  return {
    registry,
    grants,
    descriptors,
    snapshots: new SnapshotPreparation({ items, grants }),
    library: new LibraryPreparation({ getRuntime, items, grants }),
    previewBytes: new AssetPreviewBytes(cache),
    pictureCopies: new PictureCopies(join(host.cacheRoot, 'picture-copies')),
  };
}
