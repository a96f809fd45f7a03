import { lstatSync, mkdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import {
  activateWebViewDataMarker,
  assertStorageV5Marker,
  assertWebViewDataMarker,
  desktopStorageLayoutVersion,
  highestStorageLayoutMarker,
  type StorageV5MigrationEvidence,
  writeStorageLayoutMarker,
} from './desktop-storage-markers.js';
import { withDesktopStorageMigrationLock } from './desktop-storage-migration-lock.js';

/** Where everything that must survive lies below the data root. All paths are absolute. */
export interface DesktopStorageLayout {
  readonly applicationDataRoot: string;
  readonly stateRoot: string;
  readonly databasePath: string;
  readonly managedProjectsRoot: string;
  readonly artifactRoot: string;
  readonly agentDataRoot: string;
  readonly extensionsRoot: string;
  /** The runtime's folder of layout 4; the present one neither makes nor uses it. */
  readonly legacyRuntimeRoot: string;
  /** Disposable, and possibly outside the data root. */
  readonly scratchRoot: string;
  readonly webViewDataRoot: string;
}

const extensionFolders = ['packages', 'active', 'data', 'quarantine', '.staging'];
const scratchFolders = ['sessions', 'tasks'];
const desktopMetadataFiles = ['.ds_store', 'thumbs.db', 'desktop.ini'];

export function resolveDesktopStorageLayout(applicationDataRoot: string, scratchRoot?: string): DesktopStorageLayout {
  const root = resolve(applicationDataRoot);
  const stateRoot = join(root, 'state');
  return Object.freeze({
    applicationDataRoot: root,
    stateRoot,
    databasePath: join(stateRoot, 'workspace.sqlite'),
    managedProjectsRoot: join(root, 'projects'),
    artifactRoot: join(root, 'artifacts'),
    agentDataRoot: join(root, 'agent-data'),
    extensionsRoot: join(root, 'extensions'),
    legacyRuntimeRoot: join(root, 'runtime'),
    scratchRoot: scratchRoot ? resolve(scratchRoot) : join(root, 'scratch'),
    webViewDataRoot: join(stateRoot, 'webview'),
  });
}

/** 0 when there is no layout yet. Data of a newer build are refused. */
export function inspectDesktopStorageLayoutVersion(applicationDataRoot: string): number {
  return highestStorageLayoutMarker(resolveDesktopStorageLayout(applicationDataRoot).stateRoot);
}

/** Installs the present layout on a new data root. One that has it already keeps everything as it is. */
export function prepareDesktopStorageLayout(applicationDataRoot: string, scratchRoot?: string): DesktopStorageLayout {
  const layout = resolveDesktopStorageLayout(applicationDataRoot, scratchRoot);
  mkdirSync(layout.stateRoot, { recursive: true });
  const previousVersion = highestStorageLayoutMarker(layout.stateRoot);
  if (previousVersion !== 0 && previousVersion !== desktopStorageLayoutVersion) {
    throw new Error(
      `Storage Layout V${previousVersion} must be upgraded to V${desktopStorageLayoutVersion} through the Migration Registry`,
    );
  }
  return withDesktopStorageMigrationLock(layout, () => activateDesktopStorageV5(layout, previousVersion || undefined));
}

/** Call it under the migration lock. The marker comes last: where it stands, the folders are there. */
export function activateDesktopStorageV5(
  layout: DesktopStorageLayout,
  previousVersion?: number,
  evidence?: StorageV5MigrationEvidence,
): DesktopStorageLayout {
  for (const folder of [...rootFolders(layout), ...extensionPaths(layout)]) mkdirSync(folder, { recursive: true });
  completeDesktopStorageV5(layout);
  activateWebViewDataMarker(layout.stateRoot);
  writeStorageLayoutMarker(layout.stateRoot, 5, {
    stableRoot: layout.applicationDataRoot,
    webViewDataRoot: 'state/webview',
    agentDataRoot: 'agent-data',
    extensionsRoot: 'extensions',
    scratchRoot: layout.scratchRoot === join(layout.applicationDataRoot, 'scratch') ? 'scratch' : 'external',
    previousLayoutVersion: previousVersion,
    migration: evidence,
  });
  return layout;
}

/**
 * The system may have emptied its temporary folder since the last start, and a program for backups may have left out folders
 * that were empty. That of the projects never is: without it they have gone, and an empty one would hide that.
 */
export function completeDesktopStorageV5(layout: DesktopStorageLayout): DesktopStorageLayout {
  for (const folder of [...rootFolders(layout), ...extensionPaths(layout)]) {
    if (folder === layout.managedProjectsRoot) continue;
    // It may be a link of the user's, to another drive.
    if (!lstatSync(folder, { throwIfNoEntry: false })) mkdirSync(folder, { recursive: true });
  }
  for (const folder of [layout.scratchRoot, ...scratchPaths(layout)]) {
    if (!lstatSync(folder, { throwIfNoEntry: false })) mkdirSync(folder, { recursive: true });
    assertRealFolder(folder, 'Desktop scratch');
  }
  return layout;
}

/** Creates nothing. What somebody has put beside the folders stays, and nobody looks at it. */
export function verifyDesktopStorageLayout(applicationDataRoot: string, scratchRoot?: string): DesktopStorageLayout {
  const layout = resolveDesktopStorageLayout(applicationDataRoot, scratchRoot);
  for (const folder of rootFolders(layout)) assertRealFolder(folder, 'Desktop Storage');
  for (const folder of extensionPaths(layout)) assertRealFolder(folder, 'Extension');
  for (const folder of scratchPaths(layout)) assertRealFolder(folder, 'Desktop scratch');
  assertStorageV5Marker(layout.stateRoot);
  assertWebViewDataMarker(layout.stateRoot);
  return layout;
}

/** What file managers leave in the folders that they show. */
export function isDesktopMetadataFile(fileName: string): boolean {
  return desktopMetadataFiles.includes(fileName.toLowerCase());
}

/** A link could lead anywhere, so it does not count as a folder. */
export function assertRealFolder(path: string, owner: string): void {
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (!status) throw new Error(`${owner} directory is missing: ${path}`);
  if (!status.isDirectory()) throw new Error(`${owner} directory is invalid: ${path}`);
}

const rootFolders = (layout: DesktopStorageLayout) => [
  layout.applicationDataRoot,
  layout.stateRoot,
  layout.managedProjectsRoot,
  layout.artifactRoot,
  layout.agentDataRoot,
  layout.extensionsRoot,
  layout.scratchRoot,
  layout.webViewDataRoot,
];
const extensionPaths = ({ extensionsRoot }: DesktopStorageLayout) =>
  extensionFolders.map((name) => join(extensionsRoot, name));
const scratchPaths = ({ scratchRoot }: DesktopStorageLayout) => scratchFolders.map((name) => join(scratchRoot, name));
