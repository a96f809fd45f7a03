import { chmodSync, existsSync, lstatSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { readJsonStateFile, writeJsonStateFile } from '../../platform/state-file.js';
import { isRecord } from '../../shared/values/is-record.js';
import { type DesktopStorageLayout, isDesktopMetadataFile } from './desktop-storage-layout.js';

/** The conversations for which layout 4 kept working folders among the user's data. */
export interface LegacyScratchIds {
  /** Below `runtime`. */
  runtime: string[];
  /** Below `artifacts/ambrel-cli`. */
  artifactCli: string[];
}

export const isLegacyScratchId = (name: string): boolean =>
  /^[A-Za-z0-9._-]{1,160}$/.test(name) && name !== '.' && name !== '..';

const artifactCliRoot = ({ artifactRoot }: DesktopStorageLayout) => join(artifactRoot, 'ambrel-cli');

/** Folders that hold anything else are left where they are: nobody could tell whether the user still needs it. */
export function findLegacyScratch(layout: DesktopStorageLayout): LegacyScratchIds {
  return {
    runtime: scratchIn(layout.legacyRuntimeRoot).filter((name) => name !== 'accounts'),
    artifactCli: scratchIn(artifactCliRoot(layout)),
  };
}

function scratchIn(root: string): string[] {
  if (!lstatSync(root, { throwIfNoEntry: false })?.isDirectory()) return [];
  return entriesOf(root).filter((name) => isLegacyScratchId(name) && isLegacyScratch(join(root, name)));
}

/** What lies in `home` and `tmp` does not matter: package managers fill them with links, and removing follows none. */
function isLegacyScratch(folder: string): boolean {
  if (!lstatSync(folder, { throwIfNoEntry: false })?.isDirectory()) return false;
  return entriesOf(folder).every(
    (name) => ['home', 'tmp'].includes(name) && lstatSync(join(folder, name)).isDirectory(),
  );
}

const entriesOf = (folder: string) =>
  readdirSync(folder)
    .filter((name) => !isDesktopMetadataFile(name))
    .sort();

/** Removes these and no others, and keeps a record of them. What is gone already is skipped. */
export function removeLegacyScratch(layout: DesktopStorageLayout, { runtime, artifactCli }: LegacyScratchIds): void {
  const cliRoot = artifactCliRoot(layout);
  const folders = [
    ...runtime.map((id) => join(layout.legacyRuntimeRoot, id)),
    ...artifactCli.map((id) => join(cliRoot, id)),
  ];
  for (const folder of folders) {
    if (!isLegacyScratch(folder)) continue;
    makeFoldersWritable(folder);
    rmSync(folder, { recursive: true });
  }
  if (existsSync(cliRoot) && !entriesOf(cliRoot).length) rmSync(cliRoot, { recursive: true });
  recordRemoval(layout, [
    ...runtime.map((id) => `storage-v4-runtime:${id}`),
    ...artifactCli.map((id) => `storage-v4-artifact-cli:${id}`),
  ]);
}

/** Some tools protect what they have downloaded, and nothing can be removed from such a folder. */
function makeFoldersWritable(folder: string): void {
  chmodSync(folder, 0o700);
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    if (entry.isDirectory()) makeFoldersWritable(join(folder, entry.name));
  }
}

const ledgerSchema = 'ambrel.scratch-cleanup-ledger.v1';

function recordRemoval({ scratchRoot }: DesktopStorageLayout, identities: readonly string[]): void {
  const path = join(scratchRoot, 'cleanup-ledger.json');
  const entries = readJsonStateFile(path, readLedger) ?? [];
  const known = new Set(entries.map((entry) => isRecord(entry) && entry.identity));
  const updatedAt = new Date().toISOString();
  const added = identities
    .filter((identity) => !known.has(identity))
    .map((identity) => ({ identity, reason: 'storage-v4-to-v5', status: 'removed', cleanedAt: updatedAt }));
  writeJsonStateFile(path, { schema: ledgerSchema, version: 1, entries: [...entries, ...added], updatedAt });
}

function readLedger(ledger: unknown): unknown[] | undefined {
  const isOurs = isRecord(ledger) && ledger.schema === ledgerSchema && Array.isArray(ledger.entries);
  return isOurs ? (ledger.entries as unknown[]) : undefined;
}
