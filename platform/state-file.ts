import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { parseJson } from '../shared/values/parse-json.js';
import { renameSync } from './rename.js';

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

/**
 * The one way to read a state file. Only a missing one means that there is nothing: one that cannot be read at this moment
 * fails, or whoever goes on would write over it. A damaged one, for which `read` gives nothing, is set aside, and counts as
 * missing from then on.
 */
export function readJsonStateFile<T>(path: string, read: (value: unknown) => T | undefined): T | undefined {
  let text: string;
  try {
    text = readFileSync(path, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw error;
  }
  const value = read(parseJson(text));
  if (value === undefined) setAside(path);
  return value;
}

/** Reads, changes and writes without a pause, so that of two changes neither undoes the other. */
export function changeJsonStateFile<T>(
  path: string,
  {
    read,
    change,
    ...options
  }: { read: (value: unknown) => T | undefined; change: (value: T | undefined) => T } & {
    mode?: number;
    compact?: boolean;
  },
): void {
  writeJsonStateFile(path, change(readJsonStateFile(path, read)), options);
}

const listeners = new Set<(keptPath: string) => void>();

/** The listener hears where a damaged state file lies now. Gives what ends that. */
export function watchDamagedStateFiles(listener: (keptPath: string) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function setAside(path: string): void {
  const keptPath = `${path}.damaged-${new Date().toISOString().replace(/[:.]/g, '-')}`;
  renameSync(path, keptPath);
  console.error(`[State] ${path} is damaged, and was set aside as ${keptPath}`);
  for (const listener of listeners) listener(keptPath);
}
