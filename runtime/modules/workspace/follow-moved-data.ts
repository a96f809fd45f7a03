import { existsSync } from 'node:fs';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { canonicalPath } from '../../../platform/canonical-path.js';
import { isNativePathInside } from '../../../platform/native-path.js';
import { type SQLiteConnection, withImmediateTransaction } from '../../infrastructure/sqlite/connection.js';
import { SQLiteStatements } from '../../infrastructure/sqlite/sqlite-statements.js';
import { withoutPackageNews } from '../../infrastructure/sqlite/without-package-news.js';
import { holdsAnotherProject } from '../../project-folder/require-project-folder.js';
import { rewriteProjectRoot } from './sqlite-stored-vevavi-paths.js';
import type { WorkspaceCatalogRepository } from './workspace-catalog-repository.js';

export interface MovedDataDependencies {
  database: SQLiteConnection;
  catalog: Pick<WorkspaceCatalogRepository, 'getMetadata' | 'setMetadata' | 'listProjectFolders'>;
  /** The folder of managed projects, in that of all data, as are the files that the application keeps. */
  managedProjectsRoot: string;
  now: () => string;
}

export const dataRootKey = 'data_root';

/**
 * The folder with all data may come from another machine, or its user has got another name. Stored paths are whole ones, so
 * they follow it, before anybody looks for a file.
 */
export function followMovedData({ database, catalog, managedProjectsRoot, now }: MovedDataDependencies): void {
  // Stored paths are real ones.
  const dataRoot = canonicalPath(dirname(managedProjectsRoot));
  const projects = catalog.listProjectFolders().map((project) => ({ ...project, path: resolve(project.path) }));
  const earlierRoots = new Set<string>();
  const known = catalog.getMetadata(dataRootKey);
  if (known) earlierRoots.add(known);
  // Earlier releases have not noted the place. A project of ours that lies here, and no more where it was, tells it.
  for (const { projectId, path } of known ? [] : projects) {
    const projectRoot = join(managedProjectsRoot, basename(path));
    const isManaged = basename(dirname(path)) === basename(managedProjectsRoot);
    if (!isManaged || existsSync(path) || !existsSync(projectRoot)) continue;
    if (!holdsAnotherProject({ projectId, projectRoot })) earlierRoots.add(dirname(dirname(path)));
  }
  earlierRoots.delete(dataRoot);
  withImmediateTransaction(database, () => {
    const sql = new SQLiteStatements(database);
    for (const sourceRoot of earlierRoots) {
      for (const { projectId, path } of projects) {
        withoutPackageNews(database, projectId, () =>
          rewriteProjectRoot(sql, { projectId, sourceRoot, targetRoot: dataRoot, timestamp: now() }),
        );
        if (!isNativePathInside(sourceRoot, path)) continue;
        const moved = join(dataRoot, relative(sourceRoot, path));
        sql.change('UPDATE project_folder_bindings SET canonical_path = ? WHERE project_id = ?', moved, projectId);
      }
    }
    if (known !== dataRoot) catalog.setMetadata(dataRootKey, dataRoot);
  });
}
