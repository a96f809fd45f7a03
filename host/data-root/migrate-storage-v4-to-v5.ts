/*
 * Moves the transcripts of layout 4 to their new folder in steps that can be repeated. A plan with
 * digest, counts and folder ids is written first, and every later step works from that record
 * instead of looking afresh. The copy is verified before the old folder is set aside, and the
 * marker for layout 5 is written after all of that. Where the transcripts lie tells how far an
 * earlier run came: source, rollback or target.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import {
  copyVerifiedDirectory,
  LargeStructureMigrationPromotion,
  verifiedDirectoryDigest,
} from '../../platform/large-structure-migration.js';
import { renameSync } from '../../platform/rename.js';
import { walkTree } from '../../platform/verified-tree.js';
import {
  activateDesktopStorageV5,
  type DesktopStorageLayout,
  verifyDesktopStorageLayout,
} from './desktop-storage-layout.js';
import { type StorageV5MigrationEvidence, storageV4ToV5MigrationId } from './desktop-storage-markers.js';
import { withDesktopStorageMigrationLock } from './desktop-storage-migration-lock.js';
import { findLegacyScratch, type LegacyScratchIds, removeLegacyScratch } from './legacy-session-scratch.js';
import {
  readStorageV5MigrationState,
  type StorageV5MigrationPhase,
  type StorageV5MigrationState,
  storageV5MigrationPaths,
  writeStorageV5MigrationState,
} from './storage-v5-migration-state.js';
import { verifyStoredTranscripts } from './stored-transcripts.js';

/** What there is to move, checked and counted. Writes nothing. */
export function inspectDesktopStorageV4ToV5(layout: DesktopStorageLayout): {
  requiredFreeBytes: number;
  affectedRecords: number;
} {
  const { authority, target } = findTranscripts(layout);
  const { files, bytes } = measure(authority);
  // Called for its checks; the count is not needed here. The target stands in when neither the
  // source nor the rollback exists.
  verifyStoredTranscripts(layout.databasePath, authority ?? target);
  // The copy is made before the target appears, so an existing target needs no more space. With 10
  // MB of transcripts this is 10 MB before the copy and 0 after it.
  return { requiredFreeBytes: target ? 0 : bytes, affectedRecords: files };
}

/**
 * Moves the transcripts of all conversations from `runtime` to `agent-data`. They are copied, compared and switched into
 * place; the old ones stay until the application has started with the new. A crash at any moment is made good by calling it
 * again.
 */
export function migrateDesktopStorageV4ToV5(
  layout: DesktopStorageLayout,
  { onPhase }: { onPhase?(phase: StorageV5MigrationPhase): void } = {},
): StorageV5MigrationEvidence {
  return withDesktopStorageMigrationLock(layout, () => {
    let state = planMigration(layout);
    const enter = (phase: StorageV5MigrationPhase) => {
      // Recorded before it is reported, so whoever is told of a phase can rely on finding it on
      // disk.
      state = writeStorageV5MigrationState(layout, { ...state, phase });
      onPhase?.(phase);
    };
    // After an interruption this is the phase recorded last, not necessarily `planned`.
    onPhase?.(state.phase);
    // A resumed run goes through all steps again, whatever its phase. Each one recognises finished
    // work: the copy is skipped if the target exists, the source if it is gone, and so are removed
    // working folders.
    copyTranscripts(layout, state);
    enter('target-verified');
    detachSource(layout);
    enter('source-detached');
    removeLegacyScratch(layout, scratchOf(state));
    enter('scratch-cleaned');
    const evidence = evidenceOf(state);
    // Comes before the phase `activated`, so that phase on disk means the layout was switched. A
    // crash between the two is made good by the next run.
    activateDesktopStorageV5(layout, 4, evidence);
    enter('activated');
    return evidence;
  });
}

export function verifyDesktopStorageV4ToV5(layout: DesktopStorageLayout): DesktopStorageLayout {
  verifyDesktopStorageLayout(layout.applicationDataRoot, layout.scratchRoot);
  const { source, target } = storageV5MigrationPaths(layout);
  if (existsSync(source)) {
    throw new Error('Storage V5 legacy transcript root has not moved out of the V4 Runtime namespace');
  }
  const state = readStorageV5MigrationState(layout);
  if (state?.phase !== 'activated') throw new Error('Storage V5 migration is not activated');
  // Without a digest there was nothing to move and the target is not compared. With one, the
  // comparison fits only until the target is written to again.
  if (state.transcriptDigest !== undefined && digestOf(existing(target)) !== state.transcriptDigest) {
    throw new Error('Storage V5 transcript verification failed');
  }
  assertRecordCount(layout, state);
  return layout;
}

/** The transcripts that count: those in their old place, or what was set aside of them. */
function findTranscripts(layout: DesktopStorageLayout): { authority?: string; target?: string } {
  const paths = storageV5MigrationPaths(layout);
  const [source, rollback, target] = [paths.source, paths.rollback, paths.target].map(existing);
  // The source becomes the rollback by renaming, so one run never leaves both, and with two there
  // is no telling which one counts.
  if (source && rollback) throw new Error('Storage V5 transcript source and rollback both exist');
  const authority = source ?? rollback;
  return { ...(authority && { authority }), ...(target && { target }) };
}

const existing = (path: string) => (existsSync(path) ? path : undefined);
/**
 * No folder gives undefined instead of a digest, so a missing folder never equals one that exists.
 */
const digestOf = (folder: string | undefined) => folder && verifiedDirectoryDigest(folder);

function measure(folder: string | undefined): { files: number; bytes: number } {
  const files = folder ? [...walkTree(folder)].filter(({ kind }) => kind === 'file') : [];
  return { files: files.length, bytes: files.reduce((sum, { path }) => sum + statSync(path).size, 0) };
}

/** The plan of an interrupted move still holds, or somebody has changed the data since. */
function planMigration(layout: DesktopStorageLayout): StorageV5MigrationState {
  const scratch = findLegacyScratch(layout);
  const { authority, target } = findTranscripts(layout);
  const [digest, targetDigest] = [digestOf(authority), digestOf(target)];
  const records = verifyStoredTranscripts(layout.databasePath, authority ?? target);
  const recorded = readStorageV5MigrationState(layout);
  if (recorded) {
    // One match is enough: before the copy only the old folder can fit, and without an old folder
    // only the target can.
    if (recorded.transcriptDigest !== digest && recorded.transcriptDigest !== targetDigest) {
      throw new Error('Storage V5 transcript authority does not match the migration state');
    }
    if (recorded.verifiedTranscriptRecords !== records) {
      throw new Error('Storage V5 transcript metadata record count drifted');
    }
    // The working folders found above are dropped here. Those of the recorded plan stay decisive,
    // so folders that came later are not removed.
    return recorded;
  }

  // Transcripts in the target with neither an old folder nor a plan have no known origin. An empty
  // target is let through.
  if (!authority && target && readdirSync(target).length) {
    throw new Error('Storage V5 has an Agent transcript target without migration source evidence');
  }
  if (authority && target && digest !== targetDigest) {
    throw new Error('Storage V5 transcript source and target content conflict');
  }
  const { files, bytes } = measure(authority);
  // On disk before anything is moved. A missing digest records that there were no old transcripts,
  // and `copyTranscripts` then copies nothing.
  return writeStorageV5MigrationState(layout, {
    phase: 'planned',
    ...(digest !== undefined && { transcriptDigest: digest }),
    transcriptFiles: files,
    transcriptBytes: bytes,
    verifiedTranscriptRecords: records,
    runtimeScratchIds: scratch.runtime,
    artifactScratchIds: scratch.artifactCli,
  });
}

const scratchOf = ({ runtimeScratchIds, artifactScratchIds }: StorageV5MigrationState): LegacyScratchIds => ({
  runtime: runtimeScratchIds,
  artifactCli: artifactScratchIds,
});

function copyTranscripts(layout: DesktopStorageLayout, state: StorageV5MigrationState): void {
  const paths = storageV5MigrationPaths(layout);
  const promotion = new LargeStructureMigrationPromotion(storageV4ToV5MigrationId, paths.promotion);
  const allowed = new Set([paths.target]);
  // Settles what an interrupted promotion has left, before the existence of the target decides
  // whether to copy.
  promotion.recover(allowed, false);
  if (state.transcriptDigest !== undefined) {
    if (!existsSync(paths.target)) {
      const { authority } = findTranscripts(layout);
      if (!authority) throw new Error('Storage V5 transcript source is missing');
      // The copy grows beside the target, which appears only once the copy is complete. Otherwise
      // a crash halfway would leave a partial target, and the next run would skip the copy.
      // Remains of an earlier attempt are cleared first.
      const staging = promotion.stagingPath(paths.target);
      rmSync(staging, { recursive: true, force: true });
      copyVerifiedDirectory(authority, staging);
      promotion.promote([paths.target], allowed);
    }
    // Also covers a target from an earlier run. It is measured against the plan, so a source
    // changed since then is noticed as well.
    if (digestOf(paths.target) !== state.transcriptDigest) {
      promotion.recover(allowed, false);
      throw new Error('Storage V5 transcript target digest does not match');
    }
    // True is passed only here, after the digest has matched; the other calls pass false.
    promotion.recover(allowed, true);
  }
  assertRecordCount(layout, state);
}

function assertRecordCount(layout: DesktopStorageLayout, state: StorageV5MigrationState): void {
  const target = existing(storageV5MigrationPaths(layout).target);
  // Looks at the target alone, so the database must agree with the new files without help from the
  // old ones.
  if (verifyStoredTranscripts(layout.databasePath, target) !== state.verifiedTranscriptRecords) {
    throw new Error('Storage V5 transcript metadata verification count does not match');
  }
}

function detachSource(layout: DesktopStorageLayout): void {
  const { source, folder, rollback } = storageV5MigrationPaths(layout);
  // A repeated run ends here if the source was already set aside, or if there was none.
  if (!existsSync(source)) return;
  if (existsSync(rollback)) throw new Error('Storage V5 transcript rollback already exists');
  mkdirSync(folder, { recursive: true });
  // Renamed, not deleted: the old transcripts stay as the way back until
  // `finalizeDesktopStorageV5Migration` removes them.
  renameSync(source, rollback);
}

/**
 * Built from the recorded plan alone, so a resumed run gives the same evidence. Two runtime ids
 * and one artifact id make 3 cleaned roots.
 */
const evidenceOf = (state: StorageV5MigrationState): StorageV5MigrationEvidence => ({
  id: storageV4ToV5MigrationId,
  ...(state.transcriptDigest !== undefined && { transcriptDigest: state.transcriptDigest }),
  transcriptFiles: state.transcriptFiles,
  transcriptBytes: state.transcriptBytes,
  verifiedTranscriptRecords: state.verifiedTranscriptRecords,
  cleanedLegacyScratchRoots: state.runtimeScratchIds.length + state.artifactScratchIds.length,
});
