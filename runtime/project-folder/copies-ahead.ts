import { fstatSync, readSync, statSync } from 'node:fs';
import { forEachAtOnce } from '../../platform/for-each-at-once.js';
import { passOnSha256, rememberOwnSha256 } from '../../platform/known-content.js';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { copyContentAside, type NewFile, shareContent, writeFlushedAside } from './copy-content.js';
import { flushFile } from './flush-file.js';
import { readOwnSha256, withOpenFile } from './identify-file.js';
import { openFile } from './project-files.js';
import { beginCopy, clearCopies, dropCopies, offerCopy, offerName, openCopiesFolder } from './ready-copies.js';

export interface CopiesAheadInput {
  files: readonly string[];
  /** What the work writes into a file of its own, once for each time that it stands here. */
  texts?: readonly string[];
  /** The project folder into which the work copies them. */
  projectRoot: string;
  /** Files among them that never change. The first version of a card shares its content with them, where the drive can. */
  unchanging?: readonly string[];
  /** How often it copies each file: for a new card, once to its own place and once as its first version. */
  copiesOfEach?: number;
}

/** How many large files are copied at once: as many as Node has threads for. */
const copiedAtOnce = 4;

/** Smaller files are read and written before another thread would have begun. */
const smallFileBytes = 256 * 1024;

/** How many small files are written before others get their turn. While they are flushed, the next ones are written. */
const smallFilesInGroup = 32;
const groupsAtOnce = 2;

type SmallContent = Pick<NewFile, 'content' | 'source'>;

/**
 * Prepares work that writes files within one synchronous step, as every change of a canvas does. They are written,
 * flushed and read before it, several at once, while others get their turn. `copyContent` and `writeFlushedText` then
 * only give the copies their names.
 */
export async function withCopiesAhead<T>(input: CopiesAheadInput, work: () => T): Promise<T> {
  const { files, texts = [], unchanging = [], projectRoot, copiesOfEach = 2 } = input;
  if (files.length + texts.length === 0) return work();
  clearCopies(projectRoot);
  const folder = openCopiesFolder(projectRoot);
  const copies: string[] = [];
  const begin = () => {
    const copy = beginCopy(folder);
    copies.push(copy);
    return copy;
  };
  const writeCopies = async (contents: Iterable<SmallContent>, count: number) => {
    const made: { path: string; sha256: string }[] = [];
    const copiesOf = function* (): Generator<NewFile> {
      for (const { content, source } of contents) {
        const sha256 = sha256Hex(content);
        if (source && content.length === Number(source.size)) rememberOwnSha256(source, sha256);
        for (let copy = 0; copy < count; copy += 1) {
          const path = begin();
          made.push({ path, sha256 });
          yield { path, content, source };
        }
      }
    };
    await writeFlushedAside(copiesOf());
    for (const { path, sha256 } of made) offerCopy(sha256, path);
  };
  const largeFiles: string[] = [];
  // Each content is written before the next one is read.
  const buffer = Buffer.allocUnsafe(smallFileBytes);
  const readSmallFiles = function* (group: readonly string[]): Generator<SmallContent> {
    for (const file of group) {
      const { source, length } = withOpenFile(openFile(file), (opened) => {
        const source = fstatSync(opened, { bigint: true });
        return { source, length: source.isFile() && source.size < smallFileBytes ? readSync(opened, buffer) : 0 };
      });
      // The work says why it takes no folder.
      if (!source.isFile()) continue;
      if (source.size >= smallFileBytes) largeFiles.push(file);
      else yield { content: buffer.subarray(0, length), source };
    }
  };
  const copyLargeFile = async (file: string) => {
    const first = begin();
    const before = await copyContentAside(file, first);
    const sha256 = await readOwnSha256(first);
    passOnSha256(statSync(first, { bigint: true }), before);
    const made = [first];
    const name = unchanging.includes(file) ? begin() : undefined;
    const isShared = name !== undefined && shareContent(file, name);
    if (isShared) offerName(sha256, name);
    while (made.length < copiesOfEach - (isShared ? 1 : 0)) {
      const path = begin();
      await copyContentAside(first, path);
      made.push(path);
    }
    await forEachAtOnce(made, async (path) => void (await flushFile(path)));
    for (const path of made) offerCopy(sha256, path);
  };
  try {
    await writeInGroups([...new Set(files)], (group) => writeCopies(readSmallFiles(group), copiesOfEach));
    await forEachAtOnce(largeFiles, copyLargeFile, copiedAtOnce);
    const contents = texts.map((content) => ({ content }));
    await writeInGroups(contents, (group) => writeCopies(group, 1));
    return work();
  } finally {
    dropCopies(copies);
  }
}

/** Writes any number of small files, without keeping others waiting for long. */
export async function writeInGroups<T>(values: readonly T[], write: (group: T[]) => Promise<void>) {
  const count = Math.ceil(values.length / smallFilesInGroup);
  const groups = Array.from({ length: count }, (_, index) =>
    values.slice(index * smallFilesInGroup, (index + 1) * smallFilesInGroup),
  );
  await forEachAtOnce(groups, write, groupsAtOnce);
}
