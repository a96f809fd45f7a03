/*
 * Serves the installed music package to pages: a catalog with a preview address for each track,
 * and the sound behind such an address. Both look the package up anew on each call and turn
 * failures into a plain answer, an empty catalog or a 404. The id ties them together, encoded into
 * the address by the one and decoded by the other.
 */
import { open } from 'node:fs/promises';
import { findMusicTrack, readInstalledMusicPackage } from '../../platform/installed-music-package.js';
import type { InstalledMusicPackageCatalog } from '../../shared/contracts/desktop.js';

/** What pages show of the music package. It never rejects: a broken installation counts as none. */
export async function loadMusicPackageCatalog(artifactRoot: string): Promise<InstalledMusicPackageCatalog> {
  try {
    const { version, categories, tracks } = readInstalledMusicPackage(artifactRoot);
    // The fields are picked one by one, so where a track lies on disk does not reach the page.
    return {
      installed: true,
      version,
      categories,
      tracks: tracks.map(({ id, title, category, durationSeconds, license, aiGenerated }) => ({
        id,
        title,
        category,
        durationSeconds,
        license,
        aiGenerated,
        previewUrl: `ambrel-music://track/${encodeURIComponent(id)}`,
      })),
    };
  } catch {
    return { installed: false, categories: [], tracks: [] };
  }
}

/** Plays a track of the installed package. Everybody may hear them, so no grant is needed. It never rejects. */
export async function handleMusicPackageRequest(artifactRoot: string, request: Request): Promise<Response> {
  if (!['GET', 'HEAD'].includes(request.method)) {
    return new Response('Method Not Allowed', { status: 405, headers: { Allow: 'GET, HEAD' } });
  }
  try {
    // The path /rain%2F1 loses its first slash and becomes the id rain/1. Malformed escapes throw
    // and end as 404.
    const trackId = decodeURIComponent(new URL(request.url).pathname.slice(1));
    const { path } = findMusicTrack(readInstalledMusicPackage(artifactRoot), trackId);
    // The await matters: without it, a failure to open or read the file would get past the catch.
    return await trackResponse(path, request);
  } catch {
    return new Response('Not Found', { status: 404 });
  }
}

async function trackResponse(path: string, request: Request): Promise<Response> {
  const file = await open(path);
  try {
    const { size: total } = await file.stat();
    // Any other form of range counts as none.
    const range = /^bytes=(\d+)-(\d*)$/.exec(request.headers.get('range') ?? '');
    const start = Number(range?.[1] ?? 0);
    // An open end is an empty string, which ?? would keep and Number would turn into 0, hence the
    // ||. For 10 bytes, "bytes=8-" gives 8 to 9.
    const end = Math.min(Number(range?.[2] || total - 1), total - 1);
    // An empty file has the end -1, so it lands here even without a range.
    if (start > end) return new Response(null, { status: 416, headers: { 'Content-Range': `bytes */${total}` } });

    const length = end - start + 1;
    const headers = {
      'Accept-Ranges': 'bytes',
      'Content-Length': String(length),
      'Content-Type': 'audio/ogg',
      ...(range && { 'Content-Range': `bytes ${start}-${end}/${total}` }),
    };
    const status = range ? 206 : 200;
    if (request.method === 'HEAD') return new Response(null, { status, headers });
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, start);
    // The rest of the buffer would be zeros under a length that promises sound. The caller turns
    // this error into a 404.
    if (bytesRead !== length) throw new Error('Music file became shorter while it was read');
    return new Response(buffer, { status, headers });
  } finally {
    await file.close();
  }
}
