/*
 * Builds a preview handler with its registry, grants, cache and picture copies around one folder,
 * for tests that need previews without the application. The grants are set to one session first,
 * and files added later are prepared for that session. Only the window access is a bare object
 * with the two members given here.
 */
import { join } from 'node:path';
import { MAX_BUFFERED_PREVIEW_BYTES } from '../../../shared/files/asset-size-policy.js';
import { openAssetAccess } from '../../asset-access/testing/fake-asset-runtime.js';
import type { WindowAccess } from '../../windows/desktop-window-manager.js';
import { AssetPreviewBytes } from '../asset-preview-bytes.js';
import { AssetPreviewCache } from '../asset-preview-cache.js';
import { AssetPreviewHandler } from '../asset-preview-handler.js';
import { PictureCopies } from '../picture-copies.js';

export const ourPageUrl = 'https://application.invalid/dist/index.html';

/** A host that shows the session `session` in its main window. */
export function openPreviews(
  folder: string,
  { mainWindow = { page: { id: 1, url: ourPageUrl } }, maxBytesInFlight = 1_000_000 } = {},
) {
  const access = openAssetAccess(folder);
  const cache = new AssetPreviewCache(MAX_BUFFERED_PREVIEW_BYTES);
  access.hooks.clearPreviews = () => cache.clear();
  access.grants.rotateAssetGrantGeneration('session');
  const windows = { mainWindow, isTrustedRendererUrl: (url: string) => url === ourPageUrl } as unknown as WindowAccess;
  const { registry, grants, resolver: descriptors } = access;
  const dependencies = {
    registry,
    grants,
    descriptors,
    previewBytes: new AssetPreviewBytes(cache, maxBytesInFlight),
    windows,
    pictureCopies: new PictureCopies(join(folder, 'picture-copies')),
  };
  const handler = new AssetPreviewHandler(dependencies);

  /** The address that a page gets for a new file. */
  async function addPreview(...file: Parameters<typeof access.addFile>) {
    const item = access.addFile(...file);
    const { localPath } = item;
    // The generation is read anew for each file, so a file added after a rotation gets the current
    // one.
    const run = { sessionId: 'session', generation: grants.assetGrantGeneration, cache: new Map(), previewOnly: true };
    // The address is read from the item afterwards, so this must have ended first.
    await access.items.prepareItemForRenderer(item, run);
    return { item, localPath, url: item.previewUrl! };
  }

  // The parts are returned too, so that a test can build another handler with one of them
  // replaced.
  return { ...access, ...dependencies, cache, handler, addPreview };
}
