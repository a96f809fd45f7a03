/*
 * Checks that the hash of a large file's content is remembered, goes along with copies and is
 * dropped after a change, and that copies made ahead of work leave nothing behind. The tests share
 * one block of random content, and openProject writes it to a source beside an empty project
 * folder. isKnown looks only at a file's status, so asking does not itself read the content.
 */
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { knownSha256 } from '../../platform/known-content.js';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { copyFileAtomic, fileContentIdentity } from './atomic-files.js';
import { withCopiesAhead } from './copies-ahead.js';
import { readFileIdentity } from './identify-file.js';

const content = randomBytes(9 * 1024 ** 2);
const messages = { notRegular: 'not regular', cutShort: 'cut short' };
const isKnown = (path: string) => knownSha256(statSync(path, { bigint: true })) !== undefined;

function openProject() {
  const folder = temporaryFolder();
  const projectRoot = join(folder, 'project');
  // Fails if the folder exists, so temporaryFolder has to give a fresh one.
  mkdirSync(projectRoot);
  const source = join(folder, 'video.mp4');
  writeFileSync(source, content);
  return { projectRoot, source, target: join(projectRoot, 'video.mp4') };
}

describe('a large file', () => {
  it('is read once, whatever its name and however often it is copied', async () => {
    const { source, target } = openProject();
    const identity = { contentHash: sha256Hex(content), byteSize: content.length };
    // Must come before the first read: a hash known already would make the later checks prove
    // nothing.
    expect(isKnown(source)).toBe(false);
    expect(await readFileIdentity(source, messages)).toEqual(identity);
    copyFileAtomic(source, target);
    expect(isKnown(target)).toBe(true);
    expect(fileContentIdentity(target)).toEqual(identity);
  });

  it('is read again after any change, also one that leaves its length and its time', async () => {
    const { source } = openProject();
    await readFileIdentity(source, messages);
    const { atime, mtime } = statSync(source);
    // Buffer.from copies, so the shared content stays whole. Bytes 100 to 199 become zero and the
    // length stays.
    const changed = Buffer.from(content).fill(0, 100, 200);
    writeFileSync(source, changed);
    // Puts the modification time back to the millisecond. The change time cannot be set this way.
    utimesSync(source, atime, mtime);
    expect(fileContentIdentity(source).contentHash).toBe(sha256Hex(changed));
  });

  it('is copied ahead of the work that needs it, and nothing is left of what that did not need', async () => {
    const { projectRoot, source, target } = openProject();
    const copies = join(projectRoot, '.ambrel', 'copies');
    mkdirSync(copies, { recursive: true });
    writeFileSync(join(copies, 'left by a crash'), '');
    // Two copies are asked for and the work takes one, so the spare has to be removed.
    const input = { files: [source], projectRoot, copiesOfEach: 2 };
    await withCopiesAhead(input, () => copyFileAtomic(source, target));
    expect(readFileSync(target).equals(content)).toBe(true);
    expect(isKnown(target)).toBe(true);
    expect(readdirSync(copies)).toEqual([]);
    // The work throws at once, yet this has to come back as a rejected promise: thrown directly,
    // it would end the test here.
    const failing = withCopiesAhead(input, () => {
      throw new Error('The canvas is gone');
    });
    await expect(failing).rejects.toThrow('The canvas is gone');
    expect(readdirSync(copies)).toEqual([]);
    expect(existsSync(source)).toBe(true);
  });
});
