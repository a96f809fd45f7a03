import {
  discoverPortableVevaviManifests,
  type PortableProjectManifest,
  type PortableProjectVevavi,
  readPortableProjectManifest,
} from '../../project-folder/portable-manifests.js';
import { isClosedFolder } from '../../project-folder/require-project-folder.js';
import type { MaintenanceOptions } from './project-workspace.js';
import type { WorkspaceCatalogRepository } from './workspace-catalog-repository.js';
import type { PortableProjects } from './workspace-neighbours.js';

interface RecoveryDependencies {
  catalog: WorkspaceCatalogRepository;
  portableProjects: PortableProjects;
}

/**
 * Restores canvases whose folders the catalog does not know, as after a backup of the database was put back. Without
 * `onFailure` the first failure is thrown.
 */
export function recoverMissingVevavies(
  { catalog, portableProjects }: RecoveryDependencies,
  { projectId: only, onFailure }: MaintenanceOptions = {},
): number {
  let recovered = 0;
  for (const { projectId, path, name } of catalog.listProjectFolders(only)) {
    if (isClosedFolder({ projectId, projectRoot: path })) continue;
    try {
      const canvases = findMissingVevavies(catalog, projectId, path);
      if (canvases.length === 0) continue;
      portableProjects.restore({
        name,
        folderInput: { path, name },
        manifest: { schema: 'ambrel.project.v1', id: projectId, name, canvases },
        options: { existingProjectId: projectId, activate: false },
      });
      recovered += canvases.length;
    } catch (error) {
      if (!onFailure) throw error;
      onFailure({ projectId, error });
    }
  }
  return recovered;
}

function findMissingVevavies(
  catalog: WorkspaceCatalogRepository,
  projectId: string,
  projectRoot: string,
): PortableProjectVevavi[] {
  // Such a project takes its whole package, conversations included, when its next canvas is made.
  if (!catalog.projectHasVevavi(projectId) && readListingPackage(projectRoot)) return [];
  // Every start asks, and to read the manifests of all known canvases would take longer than the rest of it.
  const known = catalog.listProjectDirectories(projectId);
  const found = discoverPortableVevaviManifests(projectRoot, projectId, known);
  // Of two folders that claim the same canvas, nobody can tell which is the copy.
  const isUnique = (id: string) => found.filter(({ manifest }) => manifest.id === id).length === 1;
  return found
    .filter(({ manifest: { id } }) => !catalog.vevaviExists(id) && isUnique(id))
    .map(({ directory, manifest: { id, title, updatedAt } }) => ({ id, title, directory, updatedAt }));
}

/** What the folder says of its project. Nothing for one that lists no canvases. */
export function readListingPackage(projectRoot: string): PortableProjectManifest | undefined {
  try {
    const manifest = readPortableProjectManifest(projectRoot);
    return manifest?.canvases.length ? manifest : undefined;
  } catch {
    // A damaged package cannot be restored whole, but the folders of its canvases can.
    return undefined;
  }
}
