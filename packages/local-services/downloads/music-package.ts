import { createHash } from 'node:crypto';
import type { ServiceRoute } from '../http/service-route.js';
import { composeTune } from '../media/compose-tune.js';
import { runFfmpeg } from '../media/run-ffmpeg.js';
import { zipArchive } from './zip-archive.js';

const version = '1.0.0';
const trackSeconds = 12;
const categories = [
  { slug: 'calm', label: 'Calm', titles: ['Morning Mist', 'Paper Boats'] },
  { slug: 'bright', label: 'Bright', titles: ['Open Windows', 'Market Day'] },
  { slug: 'playful', label: 'Playful', titles: ['Marbles', 'Small Parade'] },
];

/** A few tunes of our own, composed when somebody asks for them. */
export function musicRoutes(baseUrl: string): ServiceRoute[] {
  let archive: Promise<Buffer> | undefined;
  const file = `${version}.zip`;
  const getArchive = () => {
    archive ??= buildArchive();
    return archive;
  };
  return [
    {
      service: 'music',
      method: 'GET',
      path: '/ambrel-music-package/latest.json',
      async answer() {
        const bytes = await getArchive();
        const sha256 = createHash('sha256').update(bytes).digest('hex');
        const url = `${baseUrl}/ambrel-music-package/releases/${file}`;
        return {
          body: {
            schema: 'ambrel.music-package.v1',
            version,
            archive: { format: 'zip', sha256, bytes: bytes.length, url },
          },
        };
      },
    },
    {
      service: 'music',
      method: 'GET',
      path: `/ambrel-music-package/releases/${file}`,
      answer: async () => ({ headers: { 'content-type': 'application/zip' }, body: await getArchive() }),
    },
  ];
}

async function buildArchive(): Promise<Buffer> {
  const tracks = categories.flatMap(({ slug, titles }) =>
    titles.map((title) => ({
      id: title.toLowerCase().replaceAll(' ', '-'),
      title,
      category: slug,
      durationSeconds: trackSeconds,
      license: 'CC0-1.0',
      aiGenerated: false,
      packageName: `ambrel-music-package-${slug}`,
      packagePath: `tracks/${title.toLowerCase().replaceAll(' ', '-')}.ogg`,
    })),
  );
  const catalog = {
    packageVersion: version,
    trackCount: tracks.length,
    categories: categories.map(({ slug, label, titles }) => ({ slug, label, trackCount: titles.length })),
    tracks,
  };
  const json = (value: unknown) => Buffer.from(JSON.stringify(value, null, 2));
  const root = 'node_modules/ambrel-music-package';
  const sounds = await Promise.all(
    tracks.map(async ({ packageName, packagePath }, seed) => [
      `node_modules/${packageName}/${packagePath}`,
      await composeOgg(seed + 1),
    ]),
  );
  return zipArchive({
    [`${root}/package.json`]: json({ name: 'ambrel-music-package', version }),
    [`${root}/catalog/music.json`]: json(catalog),
    ...Object.fromEntries(sounds),
  });
}

const composeOgg = (seed: number): Promise<Buffer> =>
  runFfmpeg({ 'tune.wav': composeTune(seed, trackSeconds) }, ['-i', 'tune.wav', '-c:a', 'libopus'], 'tune.ogg');
