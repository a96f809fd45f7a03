/*
 * Checks, on real files in temporary folders, that digests and prepared copies are reused where
 * they may be and given up where they may not. The first group reads a file, then copies or
 * changes it, and looks at whether the known digest follows. The second runs work inside
 * `withCopiesAhead` and compares inode numbers, since a renamed file keeps its own: a target with
 * the inode of a prepared copy was not written anew. Most cases also look at what remains in the
 * folder of copies afterwards.
 */
import { randomBytes } from 'node:crypto';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { knownSha256 } from '../../platform/known-content.js';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { copyFileAtomic, fileContentIdentity } from './atomic-files.js';
import { withCopiesAhead } from './copies-ahead.js';
import { writeFlushedText } from './copy-content.js';
import { readFileIdentity } from './identify-file.js';

/**
 * At 9 MiB this exceeds the 256 KiB up to which `withCopiesAhead` reads files into its buffer, so
 * it takes the path of large files, and `small` the other one.
 */
const content = randomBytes(9 * 1024 ** 2);
const small = content.subarray(0, 1_000);
const messages = { notRegular: 'not regular', cutShort: 'cut short' };
/**
 * Asks by the state of the file alone, without reading it, so the question cannot itself make the
 * digest known.
 */
const isKnown = (path: string) => knownSha256(statSync(path, { bigint: true })) !== undefined;

/**
 * The source lies outside the project, and neither the target nor the folder of copies exists yet:
 * a test that needs one of them makes it.
 */
function openProject(content: Buffer) {
  const folder = temporaryFolder();
  const projectRoot = join(folder, 'project');
  mkdirSync(join(projectRoot, '.ambrel'), { recursive: true });
  const source = join(folder, 'video.mp4');
  writeFileSync(source, content);
  return { projectRoot, source, target: join(projectRoot, 'video.mp4') };
}

describe('a large file', () => {
  it('is read once, whatever its name and however often it is copied', async () => {
    const { source, target } = openProject(content);
    const identity = { contentHash: sha256Hex(content), byteSize: content.length };
    expect(isKnown(source)).toBe(false);
    expect(await readFileIdentity(source, messages)).toEqual(identity);
    copyFileAtomic(source, target);
    expect(isKnown(target)).toBe(true);
    expect(fileContentIdentity(target)).toEqual(identity);
  });

  it('is read again after any change, also one that leaves its length and its time', async () => {
    const { source } = openProject(content);
    await readFileIdentity(source, messages);
    const { atime, mtime } = statSync(source);
    // `Buffer.from` copies the bytes, so that zeroing 100 to 199 leaves the shared `content` whole
    // for the tests below.
    const changed = Buffer.from(content).fill(0, 100, 200);
    writeFileSync(source, changed);
    // The modification time can be set back, but the change time (ctime) moves on with every
    // write, and the comparison relies on it.
    utimesSync(source, atime, mtime);
    expect(fileContentIdentity(source).contentHash).toBe(sha256Hex(changed));
  });
});

describe('copies ahead of the work that needs them', () => {
  it.each([
    ['a large file', content],
    ['a small one', small],
  ])('only need their names then, for %s', async (_, held) => {
    const { projectRoot, source, target } = openProject(held);
    const copies = join(projectRoot, '.ambrel', 'copies');
    mkdirSync(copies, { recursive: true });
    writeFileSync(join(copies, 'left by a crash'), '');
    // The same path twice counts once: one file with two copies makes the 2 expected below, not 4,
    // and the leftover must be gone by then.
    const input = { files: [source, source], projectRoot, copiesOfEach: 2 };
    await withCopiesAhead(input, () => {
      // Has to be read within the work, because copies that were not taken are removed as soon as
      // it ends.
      const prepared = readdirSync(copies).map((name) => statSync(join(copies, name)).ino);
      expect(prepared).toHaveLength(2);
      copyFileAtomic(source, target);
      expect(prepared).toContain(statSync(target).ino);
    });
    expect(readFileSync(target).equals(held)).toBe(true);
    expect(isKnown(target)).toBe(true);
    expect(readdirSync(copies)).toEqual([]);
  });

  it.each([
    ['a large file', content],
    ['a small one', small],
  ])('have the rights of %s, and a time of their own, by which others notice a change', async (_, held) => {
    const { projectRoot, source, target } = openProject(held);
    // Set apart from the creation, where the mask of the process would apply: with 022, 0o666
    // would become 0o644. The copy meets the same mask and needs its rights given back.
    chmodSync(source, 0o666);
    // One second after the epoch is 1,000 ms, so a copy that took over this time would fail the
    // last check.
    utimesSync(source, 1, 1);
    await withCopiesAhead({ files: [source], projectRoot }, () => copyFileAtomic(source, target));
    const { mode, mtimeMs } = statSync(target);
    expect(mode & 0o777).toBe(0o666);
    expect(mtimeMs).toBeGreaterThan(1_000);
  });

  it('hold texts, too, which then survive a power cut', async () => {
    const { projectRoot, target } = openProject(small);
    const copies = join(projectRoot, '.ambrel', 'copies');
    // A repeated text gets a copy for each time it is listed, here two of the same digest and one
    // other.
    const texts = ['One jar.', 'One jar.', 'Steam'];
    await withCopiesAhead({ files: [], texts, projectRoot, copiesOfEach: 1 }, () => {
      const prepared = readdirSync(copies).map((name) => statSync(join(copies, name)).ino);
      expect(prepared).toHaveLength(3);
      for (const [index, text] of texts.entries()) {
        writeFlushedText(`${target}${index}`, text);
        expect(prepared).toContain(statSync(`${target}${index}`).ino);
      }
      // Both copies of this text are taken by now, so this call has to write the file itself.
      writeFlushedText(target, 'One jar.');
    });
    expect(['', 0, 1, 2].map((end) => readFileSync(`${target}${end}`, 'utf8'))).toEqual(['One jar.', ...texts]);
  });

  it('leave nothing behind when the work or a copy fails', async () => {
    const { projectRoot, source } = openProject(small);
    const copies = join(projectRoot, '.ambrel', 'copies');
    const input = { files: [source], projectRoot, copiesOfEach: 2 };
    const failing = withCopiesAhead(input, () => {
      throw new Error('The canvas is gone');
    });
    await expect(failing).rejects.toThrow('The canvas is gone');
    // The first file is copied before the second fails to open, so there are finished copies to
    // clean up although the work never starts.
    const lost = { ...input, files: [source, join(projectRoot, 'lost')] };
    await expect(withCopiesAhead(lost, () => {})).rejects.toThrow('ENOENT');
    expect(readdirSync(copies)).toEqual([]);
    expect(existsSync(source)).toBe(true);
  });

  it('are never looked for where a link in a strange project leads', async () => {
    const { projectRoot, source } = openProject(small);
    const own = join(projectRoot, '..', 'own');
    mkdirSync(own);
    writeFileSync(join(own, 'diary.txt'), 'of the user');
    // Stands where the folder of copies belongs. Following it would clear or fill a folder outside
    // the project, so the diary must remain, and remain alone.
    symlinkSync(own, join(projectRoot, '.ambrel', 'copies'));
    const copying = withCopiesAhead({ files: [source], projectRoot, copiesOfEach: 1 }, () => {});
    await expect(copying).rejects.toThrow('symbolic link');
    expect(readdirSync(own)).toEqual(['diary.txt']);
  });
});
