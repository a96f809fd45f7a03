import { statSync } from 'node:fs';
import { forEachAtOnce } from '../../platform/for-each-at-once.js';
import { passOnSha256 } from '../../platform/known-content.js';
import { copyContentAside } from './copy-content.js';
import { readOwnSha256 } from './identify-file.js';
import { beginCopy, clearCopies, dropCopies, offerCopy, openCopiesFolder } from './ready-copies.js';

export interface CopiesAheadInput {
  files: readonly string[];
  /** Into which the work copies them. */
  projectRoot: string;
  /** How often it copies each file. */
  copiesOfEach: number;
}

/** As many as Node has threads for files. */
const copiedAtOnce = 4;

/**
 * For work that copies files within one synchronous step, as every change of a canvas does. They are copied and read before
 * it, while others get their turn. `copyContent` then only gives the copies their names.
 */
export async function withCopiesAhead<T>(input: CopiesAheadInput, work: () => T): Promise<T> {
  const { files, projectRoot, copiesOfEach } = input;
  if (files.length === 0) return work();
  clearCopies(projectRoot);
  const folder = openCopiesFolder(projectRoot);
  const copies: string[] = [];
  const copy = async (source: string): Promise<string> => {
    const target = beginCopy(folder);
    copies.push(target);
    await copyContentAside(source, target);
    return target;
  };
  const copyAhead = async (file: string) => {
    const before = statSync(file, { bigint: true });
    // The work says why it takes no folder.
    if (!before.isFile()) return;
    const first = await copy(file);
    const sha256 = await readOwnSha256(first);
    passOnSha256(statSync(first, { bigint: true }), before);
    offerCopy(first, sha256);
    for (let made = 1; made < copiesOfEach; made += 1) offerCopy(await copy(first), sha256);
  };
  try {
    await forEachAtOnce([...new Set(files)], copyAhead, copiedAtOnce);
    return work();
  } finally {
    dropCopies(copies);
  }
}
