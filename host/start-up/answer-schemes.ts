import { AssetPreviewHandler } from '../previews/asset-preview-handler.js';
import { handleMusicPackageRequest } from '../previews/music-package-broker.js';
import type { DesktopHost } from './desktop-host.js';

/** Pictures, films, pages and music that the pages show. */
export function answerSchemes(host: DesktopHost): void {
  const { shell, assets, windows } = host;
  const previews = new AssetPreviewHandler({ ...assets, windows });
  shell.schemes.handle('ambrel-asset', (request) => previews.handleAssetPreviewRequest(request));
  shell.schemes.handle('ambrel-music', async (request) =>
    host.layout
      ? handleMusicPackageRequest(host.layout.artifactRoot, request)
      : new Response('Not Found', { status: 404 }),
  );
}
