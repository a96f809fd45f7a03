/*
 * Drives delivery against a real temporary folder, without mocks, where an `object` file stands
 * beside the project it is copied into. The deliver helper writes the source and describes it
 * truthfully, so a test changes just the member it wants to be wrong. Naming is checked apart from
 * copying; the remaining tests cover reuse, numbering, refusals, links and a missing project.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { sha256Hex } from '../../platform/sha256-hex.js';
import type { MediaKind } from '../../shared/contracts/foundation.js';
import { outputCategory, safeFileName } from './artifact-file-name.js';
import { deliverArtifactToProject, type ProjectArtifactDeliveryInput } from './project-artifact-delivery.js';

let folder: string;
let projectRoot: string;

beforeEach(() => {
  // Results carry the real path of the copy, so the expected paths must start from a resolved
  // temporary directory. Where that is itself a link, the comparison would fail.
  folder = mkdtempSync(join(realpathSync(tmpdir()), 'ambrel-delivery-'));
  projectRoot = join(folder, 'project');
  mkdirSync(join(projectRoot, '.ambrel'), { recursive: true });
});
afterEach(() => rmSync(folder, { recursive: true }));

function deliver(content: string, change: Partial<ProjectArtifactDeliveryInput> = {}) {
  const sourcePath = join(folder, 'object');
  // Each call overwrites the same source file, so a test must await one delivery before it starts
  // the next.
  writeFileSync(sourcePath, content);
  const identity = { contentHash: sha256Hex(content), size: Buffer.byteLength(content) };
  return deliverArtifactToProject({
    projectRoot,
    sourcePath,
    name: 'Sunset.JPG',
    kind: 'image',
    ...identity,
    ...change,
  });
}

describe('the readable name', () => {
  // Long stems meet two limits: 200 letters are cut to 120, while 120 three-byte characters are
  // cut to 67, or 201 bytes.
  it.each<[string, MediaKind, string]>([
    ['Sunset.JPG', 'image', 'images/Sunset.jpg'],
    ['Sunset', 'image', 'images/Sunset.png'],
    ['page', 'html', 'web/page.html'],
    ['report.PDF', 'file', 'documents/report.pdf'],
    ['data.jsonl', 'file', 'data/data.jsonl'],
    ['backup.tar.gz', 'file', 'archives/backup.tar.gz'],
    ['model.bin', 'file', 'files/model.bin'],
    ['README', 'file', 'files/README'],
    ['   .png', 'image', 'images/artifact-image.png'],
    ['../..down: \t 1. .mp4', 'video', 'videos/down- - 1.mp4'],
    ['A/B test.html', 'html', 'web/A-B test.html'],
    ['e\u0301', 'audio', 'audio/\u00e9.wav'],
    [`${'x'.repeat(200)}.png`, 'image', `images/${'x'.repeat(120)}.png`],
    // A name may have 255 bytes, and a temporary file adds to it.
    [`${'画'.repeat(120)}.png`, 'image', `images/${'画'.repeat(67)}.png`],
    ['con.png', 'image', 'images/con.png'],
  ])('of %j (%s) is %s', (name, kind, expected) => {
    // The platform is fixed, or `con.png` would get another name when the tests run on Windows.
    const { stem, extension } = safeFileName(name, kind, 'linux');
    expect(`${outputCategory(name, kind)}/${stem}${extension}`).toBe(expected);
  });

  it('is one that Windows takes, on Windows', () => {
    const nameOf = (name: string) => Object.values(safeFileName(name, 'image', 'win32')).join('');
    // The dash goes in before the first dot, where Windows looks for a reserved name: `aux.tar`
    // becomes `aux-.tar`, not `aux.tar-`.
    expect(['What?.png', 'con.png', 'aux.tar.png'].map(nameOf)).toEqual(['What-.png', 'con-.png', 'aux-.tar.png']);
  });
});

describe('a delivery', () => {
  it('is made once, and never over a file with other content', async () => {
    const first = await deliver('one');
    expect(first).toEqual({
      absolutePath: join(projectRoot, 'outputs', 'images', 'Sunset.jpg'),
      relativePath: 'outputs/images/Sunset.jpg',
      reused: false,
    });
    expect(await deliver('one')).toEqual({ ...first, reused: true });
    // As long as `one`, so the hash and not the size has to tell them apart.
    expect((await deliver('two')).relativePath).toBe('outputs/images/Sunset 2.jpg');
    expect((await deliver('six')).relativePath).toBe('outputs/images/Sunset 3.jpg');
    expect(await deliver('two')).toMatchObject({ relativePath: 'outputs/images/Sunset 2.jpg', reused: true });
    expect(readFileSync(first.absolutePath, 'utf8')).toBe('one');
    // A temporary copy left behind would count as a fourth entry.
    expect(readdirSync(join(projectRoot, 'outputs', 'images'))).toHaveLength(3);
    expect((await deliver('one', { role: 'source' })).relativePath).toBe('assets/images/Sunset.jpg');
  });

  it('refuses a source that is not the promised one, before it makes a folder', async () => {
    // The size of `one` is 3, so each change breaks one half of the identity and leaves the other
    // right.
    for (const change of [{ contentHash: sha256Hex('other') }, { size: 4 }]) {
      await expect(deliver('one', change)).rejects.toThrow(
        'Project Artifact source does not match the immutable version',
      );
    }
    await expect(deliver('one', { contentHash: sha256Hex('one').toUpperCase() })).rejects.toThrow(
      'contentHash is invalid',
    );
    await expect(deliver('')).rejects.toThrow('Project Artifact size is invalid');
    await expect(deliver('one', { sourcePath: folder })).rejects.toThrow(
      'Project Artifact source is not a regular file',
    );
    // Just what the setup made: the source is checked before `outputs` is created.
    expect(readdirSync(projectRoot)).toEqual(['.ambrel']);
  });

  it('does not leave the project through a link', async () => {
    const outside = join(folder, 'outside');
    mkdirSync(outside);
    symlinkSync(outside, join(projectRoot, 'outputs'));
    await expect(deliver('one')).rejects.toThrow('Project outputs path is not a trusted directory');

    mkdirSync(join(projectRoot, 'assets', 'images'), { recursive: true });
    // The link leads to a file that does not exist. A check that follows links would call the name
    // free; this one sees the link itself, takes the name as used and moves on to the next number.
    symlinkSync(join(outside, 'planted.jpg'), join(projectRoot, 'assets', 'images', 'Sunset.jpg'));
    expect((await deliver('one', { role: 'source' })).relativePath).toBe('assets/images/Sunset 2.jpg');
    expect(readdirSync(outside)).toEqual([]);
  });

  it('says so when the drive with the project is not connected', async () => {
    rmSync(projectRoot, { recursive: true });
    await expect(deliver('one')).rejects.toThrow('Project working directory is unavailable');
    expect(existsSync(projectRoot)).toBe(false);
  });
});
