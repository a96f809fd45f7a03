/*
 * Answers the requests of the pages for `ambrel-asset` and `ambrel-music` addresses. Skill media
 * go to their own handler, other assets to the preview handler, and music requests get the
 * artifact root of the storage layout.
 */
import { join, resolve } from 'node:path';
import { AssetPreviewHandler } from '../previews/asset-preview-handler.js';
import { handleMusicPackageRequest } from '../previews/music-package-broker.js';
import { handleSkillMediaRequest, isSkillMediaAddress } from '../previews/skill-media.js';
import type { DesktopHost } from './desktop-host.js';

/** Pictures, films, pages and music that the pages show. */
export function answerSchemes(host: DesktopHost): void {
  const { shell, assets, windows, distribution } = host;
  const previews = new AssetPreviewHandler({ ...assets, windows });
  // A function, so that each request works the folders out anew and finds the layout once it is
  // there.
  const skillMedia = () => ({ coverFolders: coverFolders(host), mediaBaseUrl: distribution.skillMediaBaseUrl });
  shell.schemes.handle('ambrel-asset', (request) =>
    isSkillMediaAddress(request.url)
      ? handleSkillMediaRequest(skillMedia(), request)
      : previews.handleAssetPreviewRequest(request),
  );
  shell.schemes.handle('ambrel-music', async (request) =>
    host.layout
      ? handleMusicPackageRequest(host.layout.artifactRoot, request)
      : new Response('Not Found', { status: 404 }),
  );
}

/** A newer package that was downloaded, then the one that the application carries. */
function coverFolders({ shell, layout, compiledHostDirectory }: DesktopHost): string[] {
  const { packaged, resourcesRoot } = shell.application;
  const carried = packaged ? resourcesRoot : resolve(compiledHostDirectory, '..', '..', 'assets');
  // Before the layout is known, the carried covers are the only ones to look in.
  const roots = layout ? [layout.artifactRoot, carried] : [carried];
  return roots.map((root) => join(root, 'ambrel-skill-package', 'covers'));
}
