import { randomUUID } from 'node:crypto';
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** Replaces the file in one step: whoever reads it, after a crash too, finds the old content or the new one. */
export function writeStateFile(path: string, content: string | Uint8Array, options: { mode?: number } = {}): void {
  mkdirSync(dirname(path), { recursive: true });
  // A name of its own for each write, so that two of them never share a half-written file. It leaves out that of the file,
  // which may be as long as a name can be.
  const temporaryPath = join(dirname(path), `.${randomUUID()}.tmp`);
  try {
    // Flushed before the rename: after a power cut the new name could otherwise stand for an empty file.
    writeFileSync(temporaryPath, content, { flag: 'wx', mode: options.mode, flush: true });
    renameSync(temporaryPath, path);
  } finally {
    rmSync(temporaryPath, { force: true });
  }
}

export function writeJsonStateFile(
  path: string,
  value: unknown,
  options: { mode?: number; compact?: boolean } = {},
): void {
  const content = options.compact ? JSON.stringify(value) : `${JSON.stringify(value, null, 2)}\n`;
  writeStateFile(path, content, options);
}
