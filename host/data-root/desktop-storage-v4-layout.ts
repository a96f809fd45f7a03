/*
 * Brings a data root to layout 4 and checks that it is there. Preparation makes the folders under
 * the migration lock and then writes the markers; verification goes through the same folders and
 * reads the marker back. Both return the resolved layout.
 */
import { mkdirSync } from 'node:fs';
import { assertRealFolder, type DesktopStorageLayout, resolveDesktopStorageLayout } from './desktop-storage-layout.js';
import {
  activateWebViewDataMarker,
  highestStorageLayoutMarker,
  readStorageLayoutMarker,
  writeStorageLayoutMarker,
} from './desktop-storage-markers.js';
import { withDesktopStorageMigrationLock } from './desktop-storage-migration-lock.js';

/** Layout 4 is only a stop on the way from 1, 2 and 3 to the present one. */
export function prepareDesktopStorageV4CompatibilityLayout(
  applicationDataRoot: string,
  scratchRoot?: string,
): DesktopStorageLayout {
  const layout = resolveDesktopStorageLayout(applicationDataRoot, scratchRoot);
  mkdirSync(layout.stateRoot, { recursive: true });
  // Read before the marker for 4 is written, as afterwards the layout that the data came from
  // could no longer be told.
  const previousVersion = highestStorageLayoutMarker(layout.stateRoot);
  return withDesktopStorageMigrationLock(layout, () => {
    // Existing folders are accepted, so a run that was interrupted can be repeated.
    for (const folder of folders(layout)) mkdirSync(folder, { recursive: true });
    activateWebViewDataMarker(layout.stateRoot);
    // Comes after the folders: a crash before this leaves no new marker that claims they are
    // complete.
    writeStorageLayoutMarker(layout.stateRoot, 4, {
      stableRoot: layout.applicationDataRoot,
      webViewDataRoot: 'state/webview',
      previousLayoutVersion: previousVersion || undefined,
    });
    return layout;
  });
}

export function verifyDesktopStorageV4CompatibilityLayout(
  applicationDataRoot: string,
  scratchRoot?: string,
): DesktopStorageLayout {
  const layout = resolveDesktopStorageLayout(applicationDataRoot, scratchRoot);
  for (const folder of folders(layout)) assertRealFolder(folder, 'Desktop Storage V4');
  readStorageLayoutMarker(layout.stateRoot, 4);
  return layout;
}

/**
 * Shared by preparation and verification, so a folder added here is both made and demanded.
 */
const folders = (layout: DesktopStorageLayout) => [
  layout.applicationDataRoot,
  layout.stateRoot,
  layout.managedProjectsRoot,
  layout.artifactRoot,
  layout.legacyRuntimeRoot,
  layout.scratchRoot,
  layout.webViewDataRoot,
];
