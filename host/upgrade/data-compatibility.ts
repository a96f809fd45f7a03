/*
 * Settles what the running build can read and write, and holds the data on disk against it. The
 * manifest comes first; the two assertions take its readable ranges and give the version they
 * found, which the upgrade plan then starts from. Data outside the range throw a
 * DesktopUpgradeError whose code tells too new from too old. A manifest that contradicts its build
 * throws a plain Error, as no data are involved yet.
 */
import { existsSync } from 'node:fs';
import { readWorkspaceDatabase } from '../../platform/workspace-database.js';
import {
  type AppCompatibilityManifest,
  createCurrentAppCompatibilityManifest,
  defineAppCompatibilityManifest,
} from '../../shared/compatibility/app-compatibility.js';
import {
  currentWorkspaceSchemaVersion,
  observeWorkspaceSchema,
  WorkspaceSchemaTooNewError,
} from '../../shared/compatibility/workspace-schema-version.js';
import type { DesktopStorageLayout } from '../data-root/desktop-storage-layout.js';
import { desktopStorageLayoutVersion, highestStorageLayoutMarker } from '../data-root/desktop-storage-markers.js';
import { DesktopUpgradeError } from './desktop-upgrade-error.js';

export interface InstalledBuild {
  appVersion: string;
  buildNumber?: string;
  /** The manifest of a packaged build; one that runs from its sources makes its own. */
  compatibilityManifest?: AppCompatibilityManifest;
}

/** What the running build reads and writes. */
export function compatibilityManifest(build: InstalledBuild): AppCompatibilityManifest {
  const { appVersion, compatibilityManifest: packaged } = build;
  // A number given by the build goes before the packaged one, so a build "35" with a manifest for
  // "34" fails the comparison below. Without its own number the build takes over the manifest's.
  const buildNumber = build.buildNumber ?? packaged?.buildNumber ?? appVersion;
  if (packaged && packaged.schema !== 'ambrel.app-compatibility.v1') {
    throw new Error('Compatibility Manifest schema invalid');
  }
  const manifest = packaged
    ? defineAppCompatibilityManifest(packaged)
    : createCurrentAppCompatibilityManifest({
        appVersion,
        buildNumber,
        storageLayoutVersion: desktopStorageLayoutVersion,
      });
  if (manifest.appVersion !== appVersion || manifest.buildNumber !== buildNumber) {
    throw new Error('Compatibility Manifest does not match current App build identity');
  }
  const { workspace, storageLayout } = manifest;
  // The upgrade takes its target versions from the manifest. One that differs from the constants
  // would aim at a version this code does not write.
  if (workspace.writable !== currentWorkspaceSchemaVersion || storageLayout.writable !== desktopStorageLayoutVersion) {
    throw new Error('Compatibility Manifest does not match current writable data versions');
  }
  return manifest;
}

/** Gives the schema version of the workspace database; 0 when there is none yet. */
export function assertWorkspaceDataReadable(
  { databasePath }: DesktopStorageLayout,
  { workspace: { readable } }: AppCompatibilityManifest,
): number {
  if (!existsSync(databasePath)) return 0;
  const schemaVersion = readWorkspaceSchema(databasePath);
  // Too new can show in two ways: the observer refuses the schema itself, or it reads one above
  // the manifest's range. Both end in the same error code.
  if (schemaVersion > readable.max) throw tooNew();
  // 0 means that there is no schema yet and has to pass. With a minimum of 8, for example, 7 is
  // refused while 0 and 8 go through.
  if (schemaVersion > 0 && schemaVersion < readable.min) {
    throw new DesktopUpgradeError('data_too_old', 'Workspace data predates the supported upgrade window');
  }
  return schemaVersion;
}

function readWorkspaceSchema(databasePath: string): number {
  try {
    return readWorkspaceDatabase(databasePath, observeWorkspaceSchema);
  } catch (cause) {
    // This has to come before the general case, or a newer database would be reported as
    // unreadable, which calls for a different remedy.
    if (cause instanceof WorkspaceSchemaTooNewError) throw tooNew(cause);
    throw new DesktopUpgradeError('data_unavailable', 'Unable to read local Workspace data', { cause });
  }
}

const tooNew = (cause?: unknown) =>
  new DesktopUpgradeError('data_too_new', 'Workspace data is newer than this App supports', { cause });

/** Gives the version of the storage layout; 0 when there is none yet. */
export function assertSupportedLayout(
  { stateRoot }: DesktopStorageLayout,
  { storageLayout: { readable } }: AppCompatibilityManifest,
): number {
  const version = highestStorageLayoutMarker(stateRoot);
  if (version > readable.max) {
    throw new DesktopUpgradeError('data_too_new', 'Desktop storage layout is newer than this App supports');
  }
  // As with the schema, 0 stands for a new data root and is not too old.
  if (version > 0 && version < readable.min) {
    throw new DesktopUpgradeError('data_too_old', 'Desktop storage layout predates the supported upgrade window');
  }
  return version;
}
