/*
 * Downloads what the services offer over HTTPS and checks it against its own description: hashes,
 * sizes, addresses and contents. Packages, music and installers are each followed from their JSON
 * description to the file it points to, as a client would do. The helpers trust the test
 * certificate explicitly and read whole bodies into memory.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { get } from 'node:https';
import { buffer } from 'node:stream/consumers';
import sharp from 'sharp';
import { entries } from 'tar';
import { expect, it } from 'vitest';
import { fromBuffer } from 'yauzl';
import type { LocalServices } from '../index.js';
import { openServices } from '../testing/open-services.js';

/** The answer to whoever trusts the certificate. */
async function download({ addresses }: LocalServices, path: string): Promise<Buffer> {
  // Descriptions hold complete addresses while the tests write plain paths, so both are accepted.
  const url = path.startsWith('https:') ? path : addresses.secureBaseUrl + path;
  const ca = readFileSync(addresses.certificateFile);
  return new Promise((resolve, reject) => {
    // Resolving with the promise of the body means that a failure while reading rejects as well.
    // The status is not checked, so an error page comes back as ordinary bytes.
    get(url, { ca }, (response) => resolve(buffer(response))).on('error', reject);
  });
}

const downloadJson = async (services: LocalServices, path: string) =>
  JSON.parse(String(await download(services, path)));

async function filesOfTarball(tarball: Buffer): Promise<Record<string, string>> {
  const files: Record<string, string> = {};
  for await (const entry of entries(tarball, { strict: true })) files[entry.path] = await entry.text();
  return files;
}

it('offers the packages that the application carries, and a newer one once it is published', async () => {
  const { services } = await openServices();
  // These must match the versions in the registry's first packages.
  for (const [name, version] of [
    ['ambrel-cli', '0.2.21'],
    ['ambrel-skill-package', '0.7.6'],
  ]) {
    expect(await downloadJson(services, `/registry/${name}/latest`)).toMatchObject({ name, version });
  }
  const files = { 'dist/index.js': 'run();', 'bytes.bin': new Uint8Array([1, 2]) };
  await services.publishPackage({ name: 'ambrel-cli', version: '0.3.0', files });
  const { 'dist-tags': tags, versions } = await downloadJson(services, '/registry/ambrel-cli');
  expect(tags).toEqual({ latest: '0.3.0' });
  const { dist } = versions['0.3.0'];
  const tarball = await download(services, dist.tarball);
  // The hash covers the compressed tarball as downloaded, not the files inside it.
  expect(dist.integrity).toBe(`sha512-${createHash('sha512').update(tarball).digest('base64')}`);
  // The published files had no `package.json`, so the registry has added one, and everything lies
  // below `package/`.
  expect(await filesOfTarball(tarball)).toEqual({
    'package/package.json': '{"name":"ambrel-cli","version":"0.3.0"}',
    'package/dist/index.js': 'run();',
    'package/bytes.bin': '\u0001\u0002',
  });
});

// Twelve tracks are composed for it.
const composingTime = 240_000;

// Has a time limit of its own, 240,000 ms or four minutes.
it(
  'offers music that a catalog describes',
  async () => {
    const { services } = await openServices();
    const { secureBaseUrl, certificateFile } = services.addresses;
    // `download` would return only the complete body, but this test has to see the first chunk by
    // itself.
    const request = get(`${secureBaseUrl}/ambrel-music-package/latest.json`, { ca: readFileSync(certificateFile) });
    const [response] = await once(request, 'response');
    expect(String((await once(response, 'data'))[0]), 'a sign of life while it is being composed').toBe(' ');
    // More blanks may come before the description, and `JSON.parse` skips them.
    const { version, archive } = JSON.parse(String(await buffer(response)));
    const bytes = await download(services, archive.url);
    expect(bytes.length).toBe(archive.bytes);
    expect(createHash('sha256').update(bytes).digest('hex')).toBe(archive.sha256);

    const files = new Map<string, Buffer>();
    await new Promise<void>((resolve, reject) => {
      // Without lazy entries yauzl goes through the whole archive by itself, with no call for the
      // next entry.
      fromBuffer(bytes, { lazyEntries: false }, (error, zip) => {
        if (error) return reject(error);
        // Collects one promise for each entry, because the contents are read while the listing
        // goes on.
        const reading: Promise<unknown>[] = [];
        zip.on('entry', (entry) => {
          const read = (done: () => void) =>
            zip.openReadStream(entry, async (_, stream) => {
              files.set(entry.fileName, await buffer(stream));
              done();
            });
          reading.push(new Promise<void>(read));
        });
        // `end` only says that all entries were listed, so their contents are awaited before the
        // files count as complete.
        zip.on('error', reject).on('end', () => Promise.all(reading).then(() => resolve(), reject));
      });
    });
    const catalog = JSON.parse(String(files.get('node_modules/ambrel-music-package/catalog/music.json')));
    expect(catalog).toMatchObject({ packageVersion: version, trackCount: catalog.tracks.length });
    for (const { packageName, packagePath } of catalog.tracks) {
      // Every Ogg file begins with these four characters, so this shows that the path leads to
      // real audio.
      expect(files.get(`node_modules/${packageName}/${packagePath}`)?.subarray(0, 4).toString()).toBe('OggS');
    }
  },
  composingTime,
);

it('offers an update whose installer is what its description says', async () => {
  const { services } = await openServices();
  const feed = '/desktop-updates/global-dev/win32/x64';
  const { installerUrl, sha256, bytes } = await downloadJson(services, `${feed}/latest.json`);
  // A string given to `toMatch` is looked for as a substring, so the installer must lie below its
  // feed, under any file name.
  expect(installerUrl).toMatch(`${services.addresses.secureBaseUrl}${feed}/`);
  const installer = await download(services, installerUrl);
  expect([createHash('sha256').update(installer).digest('hex'), installer.length]).toEqual([sha256, bytes]);
});

it('draws the cover of any skill', async () => {
  const { services } = await openServices();
  const cover = await download(services, '/desktop/coverImage/remove-background.webp?packageVersion=1.0.0');
  // The format is read from the bytes, so the `.webp` in the address is not enough to pass.
  expect(await sharp(cover).metadata()).toMatchObject({ format: 'webp', width: 1024 });
});
