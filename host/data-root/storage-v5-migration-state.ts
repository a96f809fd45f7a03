/*
 * Keeps the progress of the upgrade from layout 4 in one JSON file, so that a later run can tell
 * how far it came. Writing adds schema, id and time to the caller's content and stores the whole
 * state, not a change to it. Reading gives the state back only after `isState` has accepted it.
 * Both find the file through `storageV5MigrationPaths`, which also names the folders of the
 * upgrade.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeJsonStateFile } from '../../platform/state-file.js';
import { isRecord } from '../../shared/values/is-record.js';
import { isSha256 } from '../../shared/values/is-sha256.js';
import type { DesktopStorageLayout } from './desktop-storage-layout.js';
import { storageV4ToV5MigrationId } from './desktop-storage-markers.js';
import { isLegacyScratchId, type LegacyScratchIds } from './legacy-session-scratch.js';
import { isCount } from './state-file-values.js';

/** The phases in their order. A crash is answered by going on from the last one that was written. */
const phases = ['planned', 'target-verified', 'source-detached', 'scratch-cleaned', 'activated'] as const;
/**
 * Derived from the list, so a phase added there is known to the type and to `isState` at once.
 */
export type StorageV5MigrationPhase = (typeof phases)[number];

export interface StorageV5MigrationState {
  schema: typeof stateSchema;
  id: typeof storageV4ToV5MigrationId;
  phase: StorageV5MigrationPhase;
  /** The digest of all transcripts; absent when there are none to move. */
  transcriptDigest?: string;
  /**
   * Counts are whole and not negative: 0 passes, while -1 or 1.5 makes the state invalid on
   * reading.
   */
  transcriptFiles: number;
  transcriptBytes: number;
  /** The conversations whose transcripts the database expects there. */
  verifiedTranscriptRecords: number;
  runtimeScratchIds: LegacyScratchIds['runtime'];
  artifactScratchIds: LegacyScratchIds['artifactCli'];
  updatedAt: string;
}

const stateSchema = 'ambrel.desktop-storage-v4-to-v5.v1';

/** Where the upgrade from layout 4 finds transcripts, brings them, and keeps the way back. */
export function storageV5MigrationPaths(layout: DesktopStorageLayout) {
  const folder = join(layout.stateRoot, 'upgrades', storageV4ToV5MigrationId);
  return {
    source: join(layout.legacyRuntimeRoot, 'accounts'),
    target: join(layout.agentDataRoot, 'accounts'),
    folder,
    state: join(folder, 'migration.json'),
    rollback: join(folder, 'legacy-accounts.rollback'),
    promotion: join(folder, 'promotion'),
  };
}

/**
 * Gives undefined only when there is no file. Broken JSON throws in `JSON.parse` and a wrong field
 * throws below, so a damaged state is not mistaken for an upgrade that has not begun.
 */
export function readStorageV5MigrationState(layout: DesktopStorageLayout): StorageV5MigrationState | undefined {
  const path = storageV5MigrationPaths(layout).state;
  if (!existsSync(path)) return undefined;
  const state: unknown = JSON.parse(readFileSync(path, 'utf8'));
  if (!isState(state)) throw new Error('Storage V5 migration state is invalid');
  return state;
}

export function writeStorageV5MigrationState(
  layout: DesktopStorageLayout,
  content: Omit<StorageV5MigrationState, 'schema' | 'id' | 'updatedAt'>,
): StorageV5MigrationState {
  // Fields are named one by one, so other members of `content` stay out of the file. Spreading
  // `false` adds nothing: without a digest the key is absent, just as after reading the file back.
  const state: StorageV5MigrationState = {
    schema: stateSchema,
    id: storageV4ToV5MigrationId,
    phase: content.phase,
    ...(content.transcriptDigest !== undefined && { transcriptDigest: content.transcriptDigest }),
    transcriptFiles: content.transcriptFiles,
    transcriptBytes: content.transcriptBytes,
    verifiedTranscriptRecords: content.verifiedTranscriptRecords,
    runtimeScratchIds: content.runtimeScratchIds,
    artifactScratchIds: content.artifactScratchIds,
    updatedAt: new Date().toISOString(),
  };
  writeJsonStateFile(storageV5MigrationPaths(layout).state, state);
  return state;
}

/**
 * Members it does not know are let through, and `updatedAt` may be any string. The digest may be
 * absent, but not null.
 */
function isState(state: unknown): state is StorageV5MigrationState {
  return (
    isRecord(state) &&
    state.schema === stateSchema &&
    state.id === storageV4ToV5MigrationId &&
    phases.includes(state.phase as StorageV5MigrationPhase) &&
    (state.transcriptDigest === undefined || isSha256(state.transcriptDigest)) &&
    isCount(state.transcriptFiles) &&
    isCount(state.transcriptBytes) &&
    isCount(state.verifiedTranscriptRecords) &&
    isScratchIds(state.runtimeScratchIds) &&
    isScratchIds(state.artifactScratchIds) &&
    typeof state.updatedAt === 'string'
  );
}

/**
 * An empty list passes; a single id that `isLegacyScratchId` refuses makes the whole state
 * invalid.
 */
const isScratchIds = (ids: unknown) =>
  Array.isArray(ids) && ids.every((id) => typeof id === 'string' && isLegacyScratchId(id));
