/*
 * Accepts a path only when it is itself a plain folder or file, and reads JSON whose top level
 * must be an object. The label opens the messages of the errors thrown here, so it should name the
 * thing for their reader.
 */
import { lstatSync, readFileSync, realpathSync } from 'node:fs';
import { isRecord } from '../../../shared/values/is-record.js';

/** The real path of a folder that is there itself, not a link to one. */
export function ordinaryFolder(path: string, label: string): string {
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (!status) throw new Error(`${label} does not exist`);
  if (!status.isDirectory()) throw new Error(`${label} is not a trusted regular directory`);
  return realpathSync.native(path);
}

export function ordinaryFile(path: string, label: string): string {
  // A link at the end of the path is not followed and fails the check for a file. Links in the
  // folders above it are followed, and the real path returned has them resolved.
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (!status) throw new Error(`${label} does not exist`);
  if (!status.isFile()) throw new Error(`${label} is not a trusted regular file`);
  return realpathSync.native(path);
}

export function readJsonObject(path: string, label: string): Record<string, unknown> {
  let value: unknown;
  try {
    // A file that cannot be read ends in the same error as one that cannot be parsed; the cause
    // tells which it was.
    value = JSON.parse(readFileSync(path, 'utf8'));
  } catch (cause) {
    throw new Error(`${label} is not valid JSON`, { cause });
  }
  if (!isRecord(value)) throw new Error(`${label} must be a JSON object`);
  return value;
}
