import { existsSync, lstatSync, statSync } from 'node:fs';
import { dirname, isAbsolute } from 'node:path';
import { canonicalPath } from '../../platform/canonical-path.js';

const maxPathBytes = 1_024;

/** The real path of something outside the project that is to be read. */
export function externalReadPath(path: unknown): string {
  checkPath(path);
  if (!existsSync(path)) throw new Error(`Shell Host read path does not exist: ${path}`);
  return canonicalPath(path);
}

/** The path of a file or folder that is to be written. It may not exist yet, nor what lies above it. */
export function externalWritePath(path: unknown): string {
  checkPath(path);
  return canonicalPath(path);
}

export function externalWriteFile(path: string): string {
  // Nobody should be asked for what cannot work.
  if (statSync(path, { throwIfNoEntry: false })?.isDirectory()) {
    throw new Error(`Host write path is a folder; name a file in it: ${path}`);
  }
  return externalWritePath(path);
}

/** The folder to write from: the next one upwards that exists. */
export function nearestWriteBoundaryRoot(path: string): string {
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (status) return status.isDirectory() ? path : dirname(path);
  const parent = dirname(path);
  if (parent === path) throw new Error(`Host write path cannot be resolved: ${path}`);
  return nearestWriteBoundaryRoot(parent);
}

function checkPath(path: unknown): asserts path is string {
  if (typeof path !== 'string' || !isAbsolute(path) || path.includes('\0') || Buffer.byteLength(path) > maxPathBytes) {
    throw new Error('Shell Host permission path must be a valid absolute path');
  }
}
