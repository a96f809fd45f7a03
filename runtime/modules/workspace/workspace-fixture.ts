/*
 * Wires the real catalog, creation, path and lifecycle services to a test workspace and puts small
 * substitutes where other modules would stand. Database rows and canvas folders are real, while
 * package writes and restores only go into arrays that a test can read. The services share one set
 * of ports and one database, so what one of them commits is seen by the others. Canvas folders are
 * made on demand, from the catalog row of the canvas and the folder bound to its project.
 */
import { mkdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { persistedWorkspaceCopy } from '../../../shared/copy/persisted-workspace-copy.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { SQLiteStatements } from '../../infrastructure/sqlite/sqlite-statements.js';
import { writeJsonAtomic } from '../../project-folder/atomic-files.js';
import { vevaviManifestFileName } from '../../project-folder/portable-manifests.js';
import { ensureProjectWorkspace, stableVevaviDirectory } from '../../project-folder/project-folders.js';
import { conversationsIn } from '../conversation/conversation-fixture.js';
import { SessionActivationService } from '../conversation/session-activation-service.js';
import { NodeManagedProjectDirectoryAllocator } from './node-managed-project-directory-allocator.js';
import { NodeWorkspaceVevaviPathFilesystem } from './node-workspace-vevavi-path-filesystem.js';
import type { VevaviWorkspace } from './project-workspace.js';
import { SQLiteWorkspaceCatalogRepository } from './sqlite-workspace-catalog-repository.js';
import { SQLiteWorkspaceVevaviPathOperationRepository } from './sqlite-workspace-vevavi-path-operation-repository.js';
import { WorkspaceCatalogLifecycleService } from './workspace-catalog-lifecycle-service.js';
import { WorkspaceCreationService } from './workspace-creation-service.js';
import type { PortableProjectRestoreInput, VevaviFolders } from './workspace-neighbours.js';
import { WorkspaceVevaviPathOperationService } from './workspace-vevavi-path-operation-service.js';

/**
 * For tests: the services of projects and canvases in a new workspace, which goes with the test. What
 * `conversationsIn` puts there has no folders.
 */
export function workspaceIn(workspace: { connection: SQLiteConnection; folder: string; dispose(): void }) {
  const conversations = conversationsIn(workspace);
  const { database, unitOfWork } = conversations;
  // Later than whatever the conversations do.
  let seconds = 0;
  // Each call is one second later than the last: 00:00:00, then 00:00:01, and after 59 the minute
  // goes up. No two timestamps are equal, so orderings by time are predictable.
  const now = () => new Date(Date.UTC(2040, 0, 1, 0, 0, seconds++)).toISOString();
  const catalog = new SQLiteWorkspaceCatalogRepository(database);
  const activation = new SessionActivationService(catalog);
  const managedProjectsRoot = join(workspace.folder, 'Projects');
  const restores: PortableProjectRestoreInput[] = [];
  const writtenPackages: string[] = [];

  // The services receive these same objects, so a spy that a test sets on one of them, such as
  // vevaviFolders, also takes effect inside the services.
  const ports = {
    catalog,
    activation,
    unitOfWork,
    now,
    vevaviFolders: vevaviFoldersIn(database),
    projectPackages: {
      // Both kinds of write add the project id to the same list and make no file. A test that
      // needs a package on disk has to write it.
      persistProjectPackage: (projectId: string) => void writtenPackages.push(projectId),
      completeProjectFolder: (projectId: string) => void writtenPackages.push(projectId),
      findLastPackage: () => undefined,
    },
    portableProjects: {
      takeOverNewer: () => true,
      // Keeps the request and answers fixed ids. No rows are added for them, so looking up
      // "restored" in the catalog finds nothing.
      restore: (input: PortableProjectRestoreInput) => {
        restores.push(input);
        return { projectId: 'restored', vevaviId: 'restored', sessionId: 'restored' };
      },
    },
  };
  // Kept apart from the other ports, because creation needs only the filesystem of these, under
  // another name.
  const pathPorts = {
    repository: new SQLiteWorkspaceVevaviPathOperationRepository(database),
    filesystem: new NodeWorkspaceVevaviPathFilesystem(),
    createOperationId: () => crypto.randomUUID(),
  };
  const creation = new WorkspaceCreationService({
    ...ports,
    sessions: conversations.creation,
    vevaviPaths: pathPorts.filesystem,
    managedProjectDirectories: new NodeManagedProjectDirectoryAllocator(managedProjectsRoot),
    copy: (key) => persistedWorkspaceCopy('en-US', key),
  });
  const pathOperations = new WorkspaceVevaviPathOperationService({ ...ports, ...pathPorts });
  const lifecycle = new WorkspaceCatalogLifecycleService({ ...ports, creation, pathOperations });

  // The order matters: the conversation fixture has a creation service too, which the workspace
  // one replaces below. It stays reachable as "conversations".
  return {
    ...conversations,
    ...ports,
    /** Makes the sessions. */
    conversations: conversations.creation,
    ports,
    pathPorts,
    managedProjectsRoot,
    restores,
    writtenPackages,
    creation,
    pathOperations,
    lifecycle,
    /** A new project with a folder of its own and one canvas. */
    createProject: (name: string) => {
      const created = creation.createManagedProject(name);
      // A managed project has just been given its folder, so the root is there.
      return { ...created, projectRoot: catalog.getProjectRoot(created.projectId)! };
    },
    vevavi: (id: string) =>
      database
        .prepare<[string], { title: string; directory: string | null }>(
          'SELECT title, directory_path AS directory FROM canvases WHERE id = ?',
        )
        .get(id),
  };
}

export type WorkspaceFixture = ReturnType<typeof workspaceIn>;

/** The folders of canvases as the module that looks after them keeps them. */
function vevaviFoldersIn(database: SQLiteConnection): VevaviFolders {
  const sql = new SQLiteStatements(database);
  const get = (vevaviId: string): VevaviWorkspace | undefined => {
    // The inner joins drop a canvas whose project has no folder binding, so it gets the same
    // answer as an unknown id: undefined.
    const found = sql.row<Omit<VevaviWorkspace, 'vevaviRoot' | 'directory'> & { directory: string | null }>(
      `SELECT canvases.id AS vevaviId, projects.id AS projectId, name AS projectName, canonical_path AS projectRoot,
         title AS vevaviTitle, directory_path AS directory
       FROM canvases JOIN projects ON projects.id = canvases.project_id
       JOIN project_folder_bindings ON project_folder_bindings.project_id = projects.id WHERE canvases.id = ?`,
      vevaviId,
    );
    if (!found) return undefined;
    const { projectRoot, vevaviTitle: title } = found;
    ensureProjectWorkspace(projectRoot);
    // A stored directory wins; the title matters only for a canvas that has none yet.
    const directory = found.directory ?? stableVevaviDirectory({ projectRoot, title });
    // Stores the choice, so that later calls find the same folder even when the title has changed.
    sql.change('UPDATE canvases SET directory_path = ? WHERE id = ?', directory, vevaviId);
    const vevaviRoot = join(projectRoot, directory);
    // With recursive set, a folder that already exists is no error, so asking repeatedly does no
    // harm.
    mkdirSync(vevaviRoot, { recursive: true });
    // The row is spread first, so that the settled directory replaces the one that may be null.
    return { ...found, directory, vevaviRoot };
  };
  // Goes through get, so writing the manifest also makes a missing folder. Without a project
  // folder it does nothing.
  const persist = (vevaviId: string) => {
    const workspace = get(vevaviId);
    if (!workspace) return;
    const { projectId, vevaviTitle: title, vevaviRoot } = workspace;
    // Only ids and file names come from the rows. Titles and frames are filler that completes the
    // manifest, and a node without a file gets no path key at all. For a stored path such as
    // "a/b.png" the manifest says "b.png".
    const nodes = sql
      .rows<{ id: string; path: string | null }>(
        'SELECT id, file_path AS path FROM vevavi_nodes WHERE vevavi_id = ?',
        vevaviId,
      )
      .map(({ id, path }) => ({
        id,
        title: id,
        frame: { x: 0, y: 0, width: 1, height: 1 },
        ...(path !== null && { path: basename(path) }),
      }));
    writeJsonAtomic(join(vevaviRoot, vevaviManifestFileName), {
      schema: 'ambrel.vevavi.v2',
      id: vevaviId,
      projectId,
      title,
      nodes,
      edges: [],
    });
  };
  // One function under two names: a spy on tryToPersist leaves persist working.
  return { get, persist, tryToPersist: persist };
}
