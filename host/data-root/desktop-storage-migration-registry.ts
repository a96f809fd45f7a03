/*
 * Describes each storage upgrade as a descriptor with a preflight, an execution and a
 * verification, and hands them to a registry. Layouts 1, 2 and 3 each go straight to 4, and one
 * further step leads from 4 to 5, so data of layout 2 needs two steps. The descriptors hold no
 * state: every callback gets the folders through its context and reads the layout version from
 * disk again. The real work, and the lock around it, lies in the functions that the executions
 * call.
 */
import { sha256Hex } from '../../platform/sha256-hex.js';
import type { MigrationDescriptor } from '../../shared/compatibility/migration.js';
import { MigrationRegistry } from '../../shared/compatibility/migration-registry.js';
import { inspectDesktopStorageLayoutVersion, resolveDesktopStorageLayout } from './desktop-storage-layout.js';
import { storageV4ToV5MigrationId } from './desktop-storage-markers.js';
import {
  prepareDesktopStorageV4CompatibilityLayout,
  verifyDesktopStorageV4CompatibilityLayout,
} from './desktop-storage-v4-layout.js';
import {
  inspectDesktopStorageV4ToV5,
  migrateDesktopStorageV4ToV5,
  verifyDesktopStorageV4ToV5,
} from './migrate-storage-v4-to-v5.js';

export interface DesktopStorageMigrationContext {
  applicationDataRoot: string;
  scratchRoot?: string;
}

type StorageMigration = MigrationDescriptor<DesktopStorageMigrationContext>;

/** The upgrades that lead to the present storage layout. Never change an id or a checksum: upgrade records hold them. */
export function createDesktopStorageMigrationRegistry(): MigrationRegistry<DesktopStorageMigrationContext> {
  return new MigrationRegistry([...[1, 2, 3].map(toLayout4), toLayout5]);
}

const common = {
  ownerModule: 'app-migration',
  resource: 'storage-layout',
  introducedIn: '0.1.0',
  mode: 'copy-switch',
} as const satisfies Partial<StorageMigration>;

/** The first layouts only lack some folders. */
function toLayout4(from: number): StorageMigration {
  // The starting version is part of both id and checksum, so the three descriptors stay distinct
  // although they do the same work. For 2 the id ends in `v2-to-v4`.
  return {
    ...common,
    id: `2026-08-30.desktop-storage-v${from}-to-v4`,
    from,
    to: 4,
    checksum: sha256Hex(`ambrel.desktop-storage-layout.v${from}-to-v4.stable-roots`),
    startupBudget: 'blocking-short',
    backup: 'database',
    // Accepts just the version this descriptor starts from. Data of layout 3 makes the descriptor
    // for 2 throw before anything is written.
    preflight({ applicationDataRoot }) {
      const found = inspectDesktopStorageLayoutVersion(applicationDataRoot);
      if (found !== from) {
        throw new Error(`Desktop Storage preflight version drift: expected=${from}, actual=${found}`);
      }
      return {
        requiredFreeBytes: 0,
        estimatedDurationMs: 100,
        affectedRecords: 0,
        requiresExclusiveAccess: true,
        warnings: [],
      };
    },
    execute({ applicationDataRoot, scratchRoot }) {
      prepareDesktopStorageV4CompatibilityLayout(applicationDataRoot, scratchRoot);
      return { details: { initializedStableRoots: true } };
    },
    // Failure is reported by throwing; `ok` is true whenever this returns.
    verify({ applicationDataRoot, scratchRoot }) {
      if (inspectDesktopStorageLayoutVersion(applicationDataRoot) !== 4) {
        throw new Error('Desktop Storage V4 authority marker is not active');
      }
      verifyDesktopStorageV4CompatibilityLayout(applicationDataRoot, scratchRoot);
      return { ok: true, details: { storageLayoutVersion: 4 } };
    },
  };
}

/**
 * Assumed speed for the time estimate, 40 MiB per second. 100 MiB give 2,500 ms; anything up to 4
 * MiB ends at the lower bound of 100 ms.
 */
const copiedBytesPerSecond = 40 * 1024 ** 2;

const toLayout5: StorageMigration = {
  ...common,
  id: storageV4ToV5MigrationId,
  from: 4,
  to: 5,
  checksum: sha256Hex('ambrel.desktop-storage-layout.v4-to-v5.agent-data-runtime-scratch.v1'),
  startupBudget: 'blocking-with-progress',
  backup: 'checkpoint-set',
  /** The whole plan is looked at before its first step runs, so the data may still have an earlier layout. */
  preflight({ applicationDataRoot, scratchRoot }) {
    const found = inspectDesktopStorageLayoutVersion(applicationDataRoot);
    if (found < 1 || found > 4) throw new Error(`Desktop Storage V5 preflight version is unsupported: ${found}`);
    const { requiredFreeBytes, affectedRecords } = inspectDesktopStorageV4ToV5(
      resolveDesktopStorageLayout(applicationDataRoot, scratchRoot),
    );
    // The required bytes are 0 when the target folder exists already, and then the estimate is 100
    // ms and there is no warning.
    return {
      requiredFreeBytes,
      affectedRecords,
      estimatedDurationMs: Math.max(100, Math.ceil((requiredFreeBytes / copiedBytesPerSecond) * 1_000)),
      requiresExclusiveAccess: true,
      warnings: requiredFreeBytes ? ['PI transcript will switch to the Agent Data root after verified copying'] : [],
    };
  },
  execute({ applicationDataRoot, scratchRoot }) {
    // Stricter than the preflight: by now the steps to layout 4 must have run, so 1 to 3 are
    // refused here as well.
    const found = inspectDesktopStorageLayoutVersion(applicationDataRoot);
    if (found !== 4) throw new Error(`Desktop Storage V5 execution requires V4 authority; found V${found}`);
    const evidence = migrateDesktopStorageV4ToV5(resolveDesktopStorageLayout(applicationDataRoot, scratchRoot));
    return { cursor: { phase: 'v5-activated' }, details: { ...evidence } };
  },
  verify({ applicationDataRoot, scratchRoot }) {
    verifyDesktopStorageV4ToV5(resolveDesktopStorageLayout(applicationDataRoot, scratchRoot));
    // These details are fixed values. They hold because the call above throws if the old
    // transcript folder is still in place or the move is not activated.
    return {
      ok: true,
      details: { storageLayoutVersion: 5, agentDataRoot: 'agent-data', legacyRuntimeSourceConsumed: true },
    };
  },
};
