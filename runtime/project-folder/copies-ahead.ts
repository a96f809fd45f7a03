import { type BigIntStats, readFileSync, statSync } from 'node:fs';
import { forEachAtOnce } from '../../platform/for-each-at-once.js';
import { passOnSha256, rememberOwnSha256 } from '../../platform/known-content.js';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { copyContentAside, writeFlushedAside } from './copy-content.js';
import { flushFile } from './flush-file.js';
import { readOwnSha256 } from './identify-file.js';
import { beginCopy, clearCopies, dropCopies, offerCopy, openCopiesFolder } from './ready-copies.js';

export interface CopiesAheadInput {
  files: readonly string[];
  /** What the work writes into a file of its own, once for each time that it stands here. */
  texts?: readonly string[];
  /** The project folder into which the work copies them. */
  projectRoot: string;
  /** How often it copies each file: for a new card, once to its own place and once as its first version. */
  copiesOfEach?: number;
}

/** How many files are copied at once: as many as Node has threads for. */
const copiedAtOnce = 4;

/** Smaller files are read and written before another thread would have begun. */
const smallFileBytes = 256 * 1024;

/**
 * Prepares work that writes files within one synchronous step, as every change of a canvas does. They are written,
 * flushed and read before it, several at once, while others get their turn. `copyContent` and `writeFlushedText` then
 * only give the copies their names.
 */
export async function withCopiesAhead<T>(input: CopiesAheadInput, work: () => T): Promise<T> {
  const { files, texts = [], projectRoot, copiesOfEach = 2 } = input;
  if (files.length + texts.length === 0) return work();
  clearCopies(projectRoot);
  const folder = openCopiesFolder(projectRoot);
  const copies: string[] = [];
  const begin = () => {
    const copy = beginCopy(folder);
    copies.push(copy);
    return copy;
  };
  /** All at once, as the disk writes them then. */
  const writeCopies = async (content: Buffer | string, count: number, source?: BigIntStats) => {
    const sha256 = sha256Hex(content);
    await forEachAtOnce(Array.from({ length: count }, begin), async (path) => {
      await writeFlushedAside(path, content, source);
      offerCopy(sha256, path);
    });
    return sha256;
  };
  const copyFile = async (file: string) => {
    const before = statSync(file, { bigint: true });
    // The work says why it takes no folder.
    if (!before.isFile()) return;
    if (before.size < smallFileBytes) {
      const content = readFileSync(file);
      const sha256 = await writeCopies(content, copiesOfEach, before);
      if (content.length === Number(before.size)) rememberOwnSha256(before, sha256);
      return;
    }
    const first = begin();
    await copyContentAside(file, first);
    const sha256 = await readOwnSha256(first);
    passOnSha256(statSync(first, { bigint: true }), before);
    const made = [first];
    while (made.length < copiesOfEach) {
      const path = begin();
      await copyContentAside(first, path);
      made.push(path);
    }
    await forEachAtOnce(made, async (path) => void (await flushFile(path)));
    for (const path of made) offerCopy(sha256, path);
  };
  try {
    await forEachAtOnce([...new Set(files)], copyFile, copiedAtOnce);
    await forEachAtOnce(texts, async (text) => void (await writeCopies(text, 1)), copiedAtOnce);
    return work();
  } finally {
    dropCopies(copies);
  }
}
