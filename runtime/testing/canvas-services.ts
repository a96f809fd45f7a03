import { join } from 'node:path';
import type { VevaviDocumentDelta } from '../../shared/contracts/vevavi-document.js';
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { createWorkspaceStore } from '../store/store.js';

/** The store on any database, as after a start of the runtime. The packages of projects are only asked for. */
export function startCanvasServices(database: SQLiteConnection, folder: string) {
  const deltas: VevaviDocumentDelta[] = [];
  const requestedPackages: string[] = [];
  const { services } = createWorkspaceStore(database, {
    schemaReady: true,
    bootstrap: 'deferred',
    managedImportsRoot: join(folder, 'imports'),
    managedProjectsRoot: join(folder, 'Projects'),
    onVevaviDocumentDelta: (delta) => void deltas.push(delta),
  });
  // The runtime does it before the first request about a project.
  for (const { projectId, path } of services.workspaceCatalog.listProjectFolders()) {
    services.interruptedFileMoves.settle({ projectId, projectRoot: path });
  }
  services.setAppLocale('en-US');
  services.projectPackageSchedule.request = (projectId) => void requestedPackages.push(projectId);
  services.projectPackageSchedule.persistProjectPackage = () => {};
  return { services, deltas, requestedPackages };
}
