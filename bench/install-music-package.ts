/*
 * Compares the installer with a bare fetch, hash and unzip of the same archive. Beforehand,
 * prepare builds the archive, describes it in a manifest and starts a child process that streams
 * the file to every request. The subject times the installation and also watches resident memory,
 * throwing if it grew beyond the limit. Each side unpacks into a folder of its own and removes it
 * after the clock has stopped.
 */
import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createWriteStream, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { pipeline } from 'node:stream/promises';
import { promisify } from 'node:util';
import { zipArchive } from '../packages/local-services/downloads/zip-archive.js';
import { installLatestMusicPackage } from '../runtime/components/install-music-package.js';
import type { Benchmark } from './benchmark.js';

/**
 * Forty tracks of 5 MiB make 200 MiB, twice the memory that an installation may take, so holding
 * the whole package at once would exceed the limit.
 */
const trackBytes = 5 * 1024 ** 2;
const trackCount = 40;
/** Far less than the package. */
const mostMemory = 100 * 1024 ** 2;
const manifestUrl = 'https://music.test/ambrel-music-package/latest.json';
/**
 * Run with -e, where the first argument after the script is process.argv[1], here the path of the
 * archive. Port 0 lets the system choose a free port, which is printed for prepare to read.
 */
const site = `
  const { createReadStream } = require('node:fs');
  const server = require('node:http').createServer((_request, response) => createReadStream(process.argv[1]).pipe(response));
  server.listen(0, '127.0.0.1', () => console.log(server.address().port));`;

let folder: string;
/** The server runs in a process of its own, like every service. */
let server: ChildProcess;
let archiveUrl: string;
let manifest: object;
let rounds = 0;

export default {
  name: 'installing a music package of 200 MB, against fetching, hashing and unzipping it',
  target: 1.2,

  async prepare() {
    folder = mkdtempSync(join(realpathSync(tmpdir()), 'ambrel-bench-'));
    const path = join(folder, 'music.zip');
    writeFileSync(path, archive());
    const sha256 = createHash('sha256').update(readFileSync(path)).digest('hex');
    const { length: bytes } = readFileSync(path);
    manifest = {
      schema: 'ambrel.music-package.v1',
      version: '1.0.0',
      archive: { format: 'zip', sha256, bytes, url: 'releases/music.zip' },
    };
    server = spawn(process.execPath, ['-e', site, path], { stdio: ['ignore', 'pipe', 'inherit'] });
    const [port] = await once(createInterface({ input: server.stdout! }), 'line');
    archiveUrl = `http://127.0.0.1:${port}`;
    // The function exists only when Node runs with --expose-gc. The archive was built and read
    // back in memory here, and collecting it keeps those buffers from blurring the first memory
    // reading.
    global.gc?.();
  },

  async subject() {
    // A new folder each time, so that no run finds an installation left by an earlier one.
    const artifactRoot = join(folder, `installed-${rounds++}`);
    const before = process.memoryUsage.rss();
    let most = before;
    const start = performance.now();
    // Only the manifest is answered from memory. Any other address goes to the local server, so it
    // does not matter what the relative archive URL resolves to.
    await installLatestMusicPackage({
      artifactRoot,
      manifestUrl,
      fetch: async (url, options) =>
        String(url) === manifestUrl ? Response.json(manifest) : fetch(archiveUrl, options as RequestInit),
      onProgress: () => {
        // The peak is the highest reading taken at a progress report; it begins at the value from
        // before, so the growth is never negative.
        most = Math.max(most, process.memoryUsage.rss());
      },
    });
    const duration = performance.now() - start;
    rmSync(artifactRoot, { recursive: true });
    if (most - before > mostMemory) throw new Error(`The installation took ${most - before} bytes of memory`);
    return duration;
  },

  async baseline() {
    const place = mkdtempSync(join(folder, 'bare-'));
    const path = join(place, 'music.zip');
    const start = performance.now();
    const { body } = await fetch(archiveUrl);
    const hash = createHash('sha256');
    // The generator hashes each chunk and passes it on, so the archive is hashed and written in
    // one pass without being held whole.
    await pipeline(
      body!,
      async function* digest(chunks: AsyncIterable<Uint8Array>) {
        for await (const chunk of chunks) {
          hash.update(chunk);
          yield chunk;
        }
      },
      createWriteStream(path),
    );
    hash.digest('hex');
    // Needs an unzip program on the machine; if that exits with an error, the promise rejects and
    // the run fails.
    await promisify(execFile)('unzip', ['-q', path, '-d', place]);
    const duration = performance.now() - start;
    rmSync(place, { recursive: true });
    return duration;
  },

  dispose() {
    server.kill();
    rmSync(folder, { recursive: true });
  },
} satisfies Benchmark;

function archive(): Buffer {
  const version = '1.0.0';
  const tracks = Array.from({ length: trackCount }, (_, index) => ({
    id: `track-${index}`,
    packageName: 'ambrel-music-package-all',
    packagePath: `${index}.ogg`,
  }));
  const json = (value: object) => Buffer.from(JSON.stringify(value));
  const own = 'node_modules/ambrel-music-package';
  // Random bytes hardly compress, so the archive stays near 200 MiB however it is packed. The
  // tracks lie in the package that their catalog entries name, apart from the catalog itself.
  return zipArchive({
    [`${own}/package.json`]: json({ name: 'ambrel-music-package', version }),
    [`${own}/catalog/music.json`]: json({ packageVersion: version, trackCount, categories: [], tracks }),
    ...Object.fromEntries(
      tracks.map(({ packageName, packagePath }) => [
        `node_modules/${packageName}/${packagePath}`,
        randomBytes(trackBytes),
      ]),
    ),
  });
}
