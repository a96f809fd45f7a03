/*
 * Runs the ways to an asset's file against real files in temporary folders: reading the start or
 * the whole, reading a range, exporting, and inspecting before an import. A case usually begins
 * with `assetOf`, which writes a file and a descriptor that agrees with it. Then either the
 * descriptor or the file is changed, so that the two disagree at one point, and the matching error
 * is expected. The cases share no file, but several rely on the order of their own steps, such as
 * opening, then changing, then reading on.
 */
import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync, linkSync, readdirSync, readFileSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { describe, expect, it } from 'vitest';
import type { AssetAccessDescriptor } from '../shared/contracts/assets.js';
import {
  exportVerifiedAssetFile,
  inspectImportedAssetFile,
  openVerifiedAssetRange,
  readVerifiedAssetBytes,
  readVerifiedAssetHeader,
} from './asset-file-broker.js';
import { openNoFollow } from './no-follow-file.js';
import { sha256Hex } from './sha256-hex.js';
import { temporaryFolder } from './temporary-folder.js';

/**
 * The pattern repeats every 251 bytes, which divides no power of two. The second piece of 256 KiB
 * thus begins with 262,144 % 251 = 100 and not with 0, so that a piece given twice or at the wrong
 * place shows.
 */
const content = Buffer.from(Array.from({ length: 600_000 }, (_, index) => index % 251));

/**
 * Each call gets a folder of its own, so a case may list, overwrite or link there. Size and digest
 * are taken from the same bytes as the file, so the descriptor holds until a case changes one
 * side.
 */
function assetOf(bytes: Uint8Array = content): { folder: string; path: string; descriptor: AssetAccessDescriptor } {
  const folder = temporaryFolder();
  const path = join(folder, 'film.mp4');
  writeFileSync(path, bytes);
  const descriptor: AssetAccessDescriptor = {
    sessionId: 'session',
    itemId: 'item',
    assetRef: { assetId: 'asset', versionId: 'version', shape: 'file' },
    replicaId: 'replica',
    connectorId: 'connector',
    runtimeLocator: path,
    name: 'film.mp4',
    kind: 'video',
    totalBytes: bytes.length,
    contentHash: sha256Hex(bytes),
  };
  return { folder, path, descriptor };
}

/** `toEqual` takes seconds for as many bytes. */
function expectBytes(actual: Uint8Array, expected: Buffer): void {
  expect(expected.equals(actual)).toBe(true);
}

/**
 * An absent stream gives an empty buffer instead of an error, so a missing body shows only in the
 * comparison that follows.
 */
async function bytesOf(stream: ReadableStream<Uint8Array> | undefined): Promise<Buffer> {
  return Buffer.from(await new Response(stream).arrayBuffer());
}

describe('reading an authorised file', () => {
  it('gives as much as was asked for', async () => {
    const { descriptor } = assetOf();
    expectBytes(await readVerifiedAssetBytes(descriptor), content);
    expect(await readVerifiedAssetHeader(descriptor)).toEqual(content.subarray(0, 512));
    // The highest limit is itself allowed. The file is shorter than it, so all 600,000 bytes come
    // back and nothing is padded.
    expectBytes(await readVerifiedAssetHeader(descriptor, 1024 ** 2), content);
    // Zero is a valid limit: the file is still opened and checked, only nothing is kept.
    expect(await readVerifiedAssetHeader(descriptor, 0)).toHaveLength(0);
    expect(await readVerifiedAssetBytes(assetOf(Buffer.alloc(0)).descriptor)).toHaveLength(0);
  });

  it('refuses limits beyond its own, and files beyond the limit', async () => {
    const { descriptor } = assetOf();
    await expect(readVerifiedAssetHeader(descriptor, 1024 ** 2 + 1)).rejects.toThrow(
      'Asset header read limit is invalid',
    );
    // The message rounds to a tenth of a MiB: 100 / 1,048,576 gives 0.0, which is printed as 0.
    await expect(readVerifiedAssetBytes(descriptor, 100)).rejects.toThrow('at most 0 MiB can be read here');
    await expect(readVerifiedAssetBytes(descriptor, 1024 ** 4)).rejects.toThrow('Asset read limit is invalid');
  });

  // Each row holds a name, a function that makes the fields to override from the fresh asset, and
  // the whole message. The digest row has the right length and only hexadecimal digits, so it is
  // the upper case that is refused.
  it.each<[string, (asset: ReturnType<typeof assetOf>) => Partial<AssetAccessDescriptor>, string]>([
    ['a relative path', () => ({ runtimeLocator: 'film.mp4' }), 'Asset Runtime locator is invalid'],
    ['no digest', () => ({ contentHash: 'A'.repeat(64) }), 'Asset authorization is missing an exact SHA-256 digest'],
    ['half a byte', () => ({ totalBytes: 0.5 }), 'Asset authorized file size is invalid'],
    ['another size', () => ({ totalBytes: 5 }), 'Asset file size does not match the authorized version'],
    ['other content', () => ({ contentHash: sha256Hex('') }), 'Asset content does not match the authorized version'],
    ['a folder', ({ folder }) => ({ runtimeLocator: folder }), 'Asset is not a readable regular file'],
    [
      'a missing file',
      ({ path }) => ({ runtimeLocator: `${path}.gone` }),
      'Asset does not exist or is not a safe regular file',
    ],
    [
      'a link to the very file',
      ({ path }) => {
        // The link leads to the right bytes, so size and digest would match. Only the link itself
        // can be the reason to refuse.
        symlinkSync(path, `${path}.link`);
        return { runtimeLocator: `${path}.link` };
      },
      'Asset does not exist or is not a safe regular file',
    ],
    [
      'a named pipe, without waiting for its writer',
      ({ path }) => {
        // Opening a pipe for reading normally blocks until somebody opens it for writing. Nobody
        // does here, so an open that waits would hang until the test times out.
        execFileSync('mkfifo', [`${path}.pipe`]);
        return { runtimeLocator: `${path}.pipe` };
      },
      'Asset is not a readable regular file',
    ],
  ])('refuses %s', async (_case, change, message) => {
    const asset = assetOf();
    // The changed fields come last and so win over those of the descriptor. An `Error` is compared
    // by its whole message, where a string would also match a part of it.
    await expect(readVerifiedAssetHeader({ ...asset.descriptor, ...change(asset) })).rejects.toThrow(
      new Error(message),
    );
  });
});

describe('reading a range', () => {
  it('gives exactly its bytes, in pieces, with the start of the file', async () => {
    const { descriptor } = assetOf();
    // The end is inclusive: 100 to 599,999 are 599,900 bytes. The header still comes from the
    // start of the file, not of the range.
    const { header, body } = await openVerifiedAssetRange(descriptor, { start: 100, end: 599_999, body: true });
    expect(header).toEqual(content.subarray(0, 512));
    expectBytes(await bytesOf(body), content.subarray(100));
    expect(await openVerifiedAssetRange(descriptor, { start: 0, end: 0, body: false })).toEqual({ header });
  });

  // In turn: before the file, backwards, one byte past the last one at 599,999, and not a whole
  // number.
  it.each([
    [-1, 5],
    [6, 5],
    [0, 600_000],
    [0.5, 5],
  ])('refuses %s to %s', async (start, end) => {
    await expect(openVerifiedAssetRange(assetOf().descriptor, { start, end, body: true })).rejects.toThrow(
      'Asset range is invalid',
    );
  });

  it('checks the digest again once the file was touched', async () => {
    const { path, descriptor } = assetOf();
    const range = { start: 0, end: 9, body: false };
    // Two openings at the same time must both succeed before the file is changed.
    await Promise.all([openVerifiedAssetRange(descriptor, range), openVerifiedAssetRange(descriptor, range)]);
    // Length and the first 300,000 bytes stay the same, so neither the size nor the ten bytes
    // asked for give the change away. Only the digest of the whole file does.
    const forged = Buffer.from(content).fill(0, 300_000);
    writeFileSync(path, forged);
    // The time goes back to 1970, so it does not help to look only for a newer one.
    utimesSync(path, new Date(), new Date(0));
    await expect(openVerifiedAssetRange(descriptor, range)).rejects.toThrow('Asset content does not match');
    writeFileSync(path, content);
    // A refusal does not stick to the path: with the right bytes back, the same descriptor works
    // again.
    await expect(openVerifiedAssetRange(descriptor, range)).resolves.toBeDefined();
  });

  it('ends when the file changes on the way', async () => {
    const { path, descriptor } = assetOf();
    const { body } = await openVerifiedAssetRange(descriptor, { start: 0, end: 599_999, body: true });
    const reader = body!.getReader();
    expect((await reader.read()).value).toHaveLength(256 * 1024);
    // This writes into the file that is already open, with the same length. 337,856 bytes are
    // still to be read, and they must not come from the new content.
    writeFileSync(path, Buffer.alloc(content.length));
    await expect(reader.read()).rejects.toThrow('Asset file changed during range reading');
  });
});

describe('exporting a file', () => {
  it('replaces the destination in one step, between its two calls', async () => {
    const { folder, descriptor } = assetOf();
    const destination = join(folder, 'copy.mp4');
    writeFileSync(destination, 'old');
    const seen: unknown[] = [];
    const result = await exportVerifiedAssetFile(descriptor, destination, {
      // The old content must still be there at this moment. Together with the second entry this
      // shows the order of the calls, and that each came once.
      beforeCommit: () => seen.push(readFileSync(destination, 'utf8')),
      afterCommit: (exported) => seen.push(exported),
    });
    expect(result).toEqual({ totalBytes: content.length, contentHash: descriptor.contentHash });
    expect(seen).toEqual(['old', result]);
    expectBytes(readFileSync(destination), content);
  });

  it('leaves the old destination and nothing else when it fails', async () => {
    const { folder, descriptor } = assetOf();
    const destination = join(folder, 'copy.mp4');
    writeFileSync(destination, 'old');
    // Thrown just before the replacement, so the failure comes at the last moment at which the old
    // destination can be kept.
    const beforeCommit = () => {
      throw new Error('the window was closed');
    };
    await expect(exportVerifiedAssetFile(descriptor, destination, { beforeCommit })).rejects.toThrow('was closed');
    const forged = { ...descriptor, contentHash: sha256Hex('forged') };
    await expect(exportVerifiedAssetFile(forged, destination)).rejects.toThrow('does not match');
    expect(readFileSync(destination, 'utf8')).toBe('old');
    // The listing also shows hidden names, so a temporary file left by either failure would be
    // found.
    expect(readdirSync(folder).sort()).toEqual(['copy.mp4', 'film.mp4']);
  });

  it('clears away what was left by an application that was killed, and nothing newer', async () => {
    const { folder, descriptor } = assetOf();
    const [old, fresh] = [randomUUID(), randomUUID()].map((id) => `.ambrel-${id}.tmp`);
    for (const name of [old!, fresh!]) writeFileSync(join(folder, name), 'half');
    // `utimesSync` takes seconds, not milliseconds. One name becomes a day old; the other keeps
    // the present time, as the file of an export that is still running would.
    const yesterday = Date.now() / 1_000 - 86_400;
    utimesSync(join(folder, old!), yesterday, yesterday);
    await exportVerifiedAssetFile(descriptor, join(folder, 'copy.mp4'));
    expect(readdirSync(folder).sort()).toEqual([fresh, 'copy.mp4', 'film.mp4']);
  });

  it('never writes into its source, under whatever name', async () => {
    const { folder, path, descriptor } = assetOf();
    linkSync(path, join(folder, 'hard'));
    symlinkSync(path, join(folder, 'symbolic'));
    await expect(exportVerifiedAssetFile(descriptor, 'copy.mp4')).rejects.toThrow('must be an absolute path');
    // Written as a template because `join` would remove the `/./` and leave nothing to normalise.
    await expect(exportVerifiedAssetFile(descriptor, `${folder}/./film.mp4`)).rejects.toThrow('must differ');
    // A hard link has another path but is the same file, so comparing paths cannot find it.
    await expect(exportVerifiedAssetFile(descriptor, join(folder, 'hard'))).rejects.toThrow('the same file');
    await exportVerifiedAssetFile(descriptor, join(folder, 'symbolic'));
    // The link has become a copy.
    writeFileSync(join(folder, 'symbolic'), 'changed');
    expectBytes(readFileSync(path), content);
  });
});

describe('inspecting a file to import', () => {
  it('tells its identity, and the size of an image as it is shown', async () => {
    // Orientation 6 means a quarter turn for display: stored as 40 by 30, shown as 30 by 40.
    const image = await sharp({ create: { width: 40, height: 30, channels: 3, background: 'red' } })
      .withMetadata({ orientation: 6 })
      .jpeg()
      .toBuffer();
    const { path } = assetOf(image);
    const identity = { totalBytes: image.length, contentHash: sha256Hex(image) };
    expect(await inspectImportedAssetFile(path)).toEqual(identity);
    expect(await inspectImportedAssetFile(path, { imageDimensions: true })).toEqual({
      ...identity,
      width: 30,
      height: 40,
    });
  });

  it('does without the size of a large or damaged image', async () => {
    // Uncompressed, 700 × 700 × 3 makes about 1.47 million bytes of file. The other input,
    // `content`, is no image at all. Both must still get their size and digest.
    const image = await sharp({ create: { width: 700, height: 700, channels: 3, background: 'red' } })
      .png({ compressionLevel: 0 })
      .toBuffer();
    for (const bytes of [image, content]) {
      const inspection = await inspectImportedAssetFile(assetOf(bytes).path, { imageDimensions: true });
      expect(inspection).toEqual({ totalBytes: bytes.length, contentHash: sha256Hex(bytes) });
    }
  });

  it('refuses what is no file', async () => {
    const { folder } = assetOf();
    await expect(inspectImportedAssetFile(folder)).rejects.toThrow(
      'Asset is not a regular file or has an invalid size',
    );
    await expect(inspectImportedAssetFile('film.mp4')).rejects.toThrow('Asset Runtime locator is invalid');
    expect(existsSync('film.mp4')).toBe(false);
  });
});

describe('opening without following links, by comparison', () => {
  it('opens a file and refuses a link', async () => {
    const { path } = assetOf();
    symlinkSync(path, `${path}.link`);
    // Naming the platform picks this way of opening on whatever system the tests run. The caller
    // owns the handle and has to close it.
    const { handle, snapshot } = await openNoFollow(path, 'win32');
    await handle.close();
    expect(snapshot.size).toBe(600_000n);
    await expect(openNoFollow(`${path}.link`, 'win32')).rejects.toThrow('Asset is not a safe regular file');
    // An unknown platform is refused even for a plain file, rather than opened without the check.
    await expect(openNoFollow(path, 'aix')).rejects.toThrow('Asset file Broker is unsupported on the current platform');
  });
});
