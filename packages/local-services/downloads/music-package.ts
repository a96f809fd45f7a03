/*
 * Serves a zip of composed music and a JSON description with its hash, size and address. Both
 * routes share one promise of the archive, so it is built at the first request and then reused.
 * Building composes the pieces, encodes them in a single ffmpeg run and zips the tracks with their
 * catalog. Tracks, samples and encoded files are matched by position all the way, so their order
 * must not change between steps.
 */
import { createHash } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import type { ServiceRoute } from '../http/service-route.js';
import { sampleFormat } from '../media/composer/compose-track.js';
import { composeTracks } from '../media/composer/compose-tracks.js';
import { pieces } from '../media/composer/pieces.js';
import { runFfmpegForAll } from '../media/run-ffmpeg.js';
import { zipArchive } from './zip-archive.js';

/**
 * Used in the file name, the description, the catalog and `package.json`, so that all four agree.
 */
const version = '2.0.0';
const signOfLifeMs = 1_000;
const categories = ['calm', 'bright', 'playful', 'tender', 'tense', 'driving'];

/** Music of our own, composed when somebody asks for it. */
export function musicRoutes(baseUrl: string): ServiceRoute[] {
  let archive: Promise<Buffer> | undefined;
  const file = `${version}.zip`;
  const getArchive = () => {
    // The promise is stored, not the bytes, so requests that arrive during composing wait for the
    // same build. If it fails, those waiting get the error and the next request starts again.
    archive ??= buildArchive().catch((error) => {
      archive = undefined; // Without ffmpeg, say, which the user may install meanwhile.
      throw error;
    });
    return archive;
  };
  return [
    {
      service: 'music',
      method: 'GET',
      path: '/ambrel-music-package/latest.json',
      // Returns without waiting for the archive, so the body can begin while the music is still
      // being composed.
      answer: () => ({
        headers: { 'content-type': 'application/json' },
        body: withSignsOfLife(
          getArchive().then((bytes) => {
            // Both routes use the same buffer, so the hash and size fit exactly what the other one
            // sends.
            const sha256 = createHash('sha256').update(bytes).digest('hex');
            const url = `${baseUrl}/ambrel-music-package/releases/${file}`;
            const archive = { format: 'zip', sha256, bytes: bytes.length, url };
            return JSON.stringify({ schema: 'ambrel.music-package.v1', version, archive });
          }),
        ),
      }),
    },
    {
      service: 'music',
      method: 'GET',
      path: `/ambrel-music-package/releases/${file}`,
      answer: async () => ({ headers: { 'content-type': 'application/zip' }, body: await getArchive() }),
    },
  ];
}

/**
 * Sends blanks, which may stand before JSON, until the text is there: on a busy machine the music takes longer to compose than
 * anybody waits for a silent server.
 */
async function* withSignsOfLife(json: Promise<string>): AsyncGenerator<string> {
  for (;;) {
    // `pause` resolves to undefined, which marks a second without a result. Composing for 3.5
    // seconds gives three blanks and then the text; with the archive ready, the text comes at
    // once.
    const text = await Promise.race([json, pause(signOfLifeMs)]);
    yield text ?? ' ';
    if (text) return;
  }
}

async function buildArchive(): Promise<Buffer> {
  const sounds = await composeAll();
  const tracks = sounds.map(({ title, category, seconds }) => ({
    id: idOf(title),
    title,
    category,
    durationSeconds: Math.round(seconds),
    license: 'CC0-1.0',
    aiGenerated: false,
    packageName: `ambrel-music-package-${category}`,
    packagePath: `tracks/${idOf(title)}.ogg`,
  }));
  // Counts are taken per listed category. A track of a category missing from `categories` would be
  // in `tracks` but in no category's count.
  const catalog = {
    packageVersion: version,
    trackCount: tracks.length,
    categories: categories.map((slug) => ({
      slug,
      label: slug.charAt(0).toUpperCase() + slug.slice(1),
      trackCount: tracks.filter(({ category }) => category === slug).length,
    })),
    tracks,
  };
  const json = (value: unknown) => Buffer.from(JSON.stringify(value, null, 2));
  const root = 'node_modules/ambrel-music-package';
  return zipArchive({
    [`${root}/package.json`]: json({ name: 'ambrel-music-package', version }),
    [`${root}/catalog/music.json`]: json(catalog),
    ...Object.fromEntries(
      tracks.map(({ packageName, packagePath }, at) => [`node_modules/${packageName}/${packagePath}`, sounds[at]!.ogg]),
    ),
  });
}

/**
 * "Slow River" becomes "slow-river". Titles within a category must still differ after this, or two
 * tracks would share a path and the later one would replace the earlier in the zip.
 */
const idOf = (title: string) => title.toLowerCase().replaceAll(' ', '-');

async function composeAll() {
  const composed = await composeTracks(pieces);
  const tracks = pieces.map(({ title, category }, at) => ({ title, category, ...composed[at]! }));
  // ffmpeg applies input options only to the next `-i`, so the sample format is repeated before
  // each file.
  const inputs = tracks.flatMap((_, at) => [...sampleFormat, '-i', `${at}.pcm`]);
  const encoding = ['-c:a', 'libopus', '-b:a', '96k', '-compression_level', '4'];
  // `-map` ties each output to the input with the same number: `-map 0 … 0.ogg -map 1 … 1.ogg`.
  // Without it ffmpeg would choose the stream for each output itself.
  const outputs = tracks.flatMap((_, at) => ['-map', `${at}`, ...encoding, `${at}.ogg`]);
  const oggs = await runFfmpegForAll(
    Object.fromEntries(tracks.map(({ samples }, at) => [`${at}.pcm`, samples])),
    [...inputs, ...outputs],
    tracks.map((_, at) => `${at}.ogg`),
  );
  // Relies on the encoded files coming back in the order of the names asked for.
  return tracks.map(({ title, category, seconds }, at) => ({ title, category, seconds, ogg: oggs[at]! }));
}
