import { appendFileSync, rmSync, statSync } from 'node:fs';
import { renameSync } from '../../platform/rename.js';

export interface RotatingFileLimits {
  maxFileBytes: number;
  /** The current file included: `name`, `name.1` (newest) and so on. */
  maxFiles: number;
}

/** Opened for each line, so that it may be moved or deleted at any time. */
export function appendRotatingLine(path: string, line: string, { maxFileBytes, maxFiles }: RotatingFileLimits): void {
  const size = statSync(path, { throwIfNoEntry: false })?.size;
  if (size !== undefined && size + Buffer.byteLength(line) > maxFileBytes) rotate(path, maxFiles);
  appendFileSync(path, line, { mode: 0o600 });
}

function rotate(path: string, maxFiles: number): void {
  if (maxFiles <= 1) rmSync(path);
  for (let age = maxFiles - 1; age >= 1; age--) {
    const newer = age === 1 ? path : `${path}.${age - 1}`;
    if (statSync(newer, { throwIfNoEntry: false })) renameSync(newer, `${path}.${age}`);
  }
}
