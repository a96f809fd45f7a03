import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { verifiedDirectoryDigest } from '../../platform/large-structure-migration.js';
import { renameSync } from '../../platform/rename.js';
import { type DesktopStorageLayout, verifyDesktopStorageLayout } from './desktop-storage-layout.js';
import { hasStorageV5Marker } from './desktop-storage-markers.js';
import { storageV5MigrationPaths } from './storage-v5-migration-state.js';

/**
 * Removes what the upgrade from layout 4 kept for a way back: the old transcripts and its own records. Call it once the
 * application has started on the new layout, and at every later start, as a crash may have come between. True when there
 * was such an upgrade.
 */
export function finalizeDesktopStorageV5Migration(layout: DesktopStorageLayout): boolean {
  if (!hasStorageV5Marker(layout.stateRoot)) return false;
  verifyDesktopStorageLayout(layout.applicationDataRoot, layout.scratchRoot);
  const { folder, state: statePath, rollback } = storageV5MigrationPaths(layout);
  const wasMigrated = existsSync(statePath);
  if (existsSync(rollback)) {
    // The last copy of somebody's conversations goes only if it is the one that was moved and verified.
    if (!wasMigrated || verifiedDirectoryDigest(rollback) !== readTranscriptDigest(statePath)) {
      throw new Error('Storage V5 transcript rollback evidence does not match');
    }
    // Under another name first: half deleted, it would not match at the next start.
    renameSync(rollback, join(folder, 'discarded'));
  }
  rmSync(folder, { recursive: true, force: true });
  return wasMigrated;
}

function readTranscriptDigest(statePath: string): unknown {
  const state: { transcriptDigest?: unknown } | null = JSON.parse(readFileSync(statePath, 'utf8'));
  return state?.transcriptDigest;
}
