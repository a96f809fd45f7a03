import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { sha256Hex } from '../../../../platform/sha256-hex.js';
import type { SQLiteConnection } from '../connection.js';

/** A database file and its write-ahead log. */
export type DiskState = readonly (readonly [ending: string, content: Buffer])[];

/**
 * Does the work and keeps what lay on the disk before each of its statements: exactly what a process that is killed
 * there leaves behind. Equal states are kept once.
 */
export function recordDiskStates(
  { connection, path }: { connection: SQLiteConnection; path: string },
  work: () => void,
): DiskState[] {
  const states = new Map<string, DiskState>();
  const record = () => {
    const endings = ['', '-wal'].filter((ending) => existsSync(path + ending));
    const state = endings.map((ending) => [ending, readFileSync(path + ending)] as const);
    states.set(state.map(([, content]) => sha256Hex(content)).join(), state);
  };
  const { exec, prepare } = connection;
  connection.exec = (sql) => {
    record();
    return exec.call(connection, sql);
  };
  connection.prepare = ((sql: string) => {
    record();
    return prepare.call(connection, sql);
  }) as typeof prepare;
  work();
  record();
  return [...states.values()];
}

export function writeDiskState(path: string, state: DiskState): void {
  for (const [ending, content] of state) writeFileSync(path + ending, content);
}
