import { createHash } from 'node:crypto';
import { closeSync, type Dirent, lstatSync, openSync, readdirSync, readSync } from 'node:fs';
import { join } from 'node:path';
import { sha256Hex } from './sha256-hex.js';

export interface TreeEntry {
  readonly kind: 'directory' | 'file';
  readonly path: string;
  /** The path below the root, with "/" between its segments. */
  readonly locator: string;
}

/**
 * Everything below the root, by name, a folder before its content. Links and special files are refused: neither has
 * content that could be copied and compared.
 */
export function* walkTree(root: string, locatorPrefix = ''): Generator<TreeEntry> {
  const entries = readdirSync(root, { withFileTypes: true }).sort(byCodeUnits);
  for (const entry of entries) {
    const path = join(root, entry.name);
    const locator = `${locatorPrefix}${entry.name}`;
    if (entry.isSymbolicLink()) throw new Error(`Large structure migration rejects symbolic links: ${path}`);
    if (entry.isDirectory()) {
      yield { kind: 'directory', path, locator };
      yield* walkTree(path, `${locator}/`);
    } else if (entry.isFile()) {
      yield { kind: 'file', path, locator };
    } else {
      throw new Error(`Large structure migration rejects special files: ${path}`);
    }
  }
}

function byCodeUnits(left: Dirent, right: Dirent): number {
  return left.name < right.name ? -1 : 1;
}

export function assertRealDirectory(path: string): void {
  if (!lstatSync(path, { throwIfNoEntry: false })?.isDirectory()) {
    throw new Error(`Large structure migration path is not a regular directory: ${path}`);
  }
}

/** The SHA-256 of the file's bytes, or of as many as are asked for. */
export function verifiedFileDigest(path: string, leadingBytes?: number): string {
  return readFile(path, leadingBytes).digest;
}

/** Covers names, nesting, sizes and contents, but neither times nor permissions. */
export function verifiedDirectoryDigest(root: string): string {
  assertRealDirectory(root);
  const lines: string[] = [];
  for (const { kind, path, locator } of walkTree(root)) {
    if (kind === 'directory') {
      lines.push(`d\0${locator}`);
    } else {
      const { digest, size } = readFile(path);
      lines.push(`f\0${locator}\0${size}\0${digest}`);
    }
  }
  return sha256Hex(lines.join('\n'));
}

const blockBytes = 1024 ** 2;

function readFile(path: string, leadingBytes = Infinity): { digest: string; size: number } {
  const hash = createHash('sha256');
  const block = Buffer.allocUnsafe(blockBytes);
  const file = openSync(path, 'r');
  try {
    const readNext = (size: number) => readSync(file, block, 0, Math.min(blockBytes, leadingBytes - size), null);
    let size = 0;
    for (let bytes = readNext(size); bytes > 0; bytes = readNext(size)) {
      hash.update(block.subarray(0, bytes));
      size += bytes;
    }
    return { digest: hash.digest('hex'), size };
  } finally {
    closeSync(file);
  }
}
