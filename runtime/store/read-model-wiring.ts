/*
 * Builds the services that answer reads of the store and returns them as one object. Their
 * repositories work on the database of the context, and the rest of their input comes from
 * services that were wired before. The order of construction follows the dependencies: the active
 * session goes into the active workspace, which goes into the application snapshot together with
 * the two catalogs. Callers get those same instances, so refreshing one and taking a snapshot work
 * on the same objects.
 */
import { existsSync, realpathSync } from 'node:fs';
import { dirname } from 'node:path';
import { SQLiteMaterialLibraryRepository } from '../modules/assets/sqlite-material-library-repository.js';
import { ActiveSessionQueryService } from '../modules/read-models/active-session-query-service.js';
import { ActiveWorkspaceQueryService } from '../modules/read-models/active-workspace-query-service.js';
import { ApplicationSnapshotQueryService } from '../modules/read-models/application-snapshot-query-service.js';
import { ConversationSessionQueryService } from '../modules/read-models/conversation-session-query-service.js';
import { MaterialLibraryQueryService } from '../modules/read-models/material-library-query-service.js';
import { SQLiteActiveSessionReadRepository } from '../modules/read-models/sqlite-active-session-read-repository.js';
import { SQLiteConversationSessionProjectionRepository } from '../modules/read-models/sqlite-conversation-session-projection-repository.js';
import { SQLiteWorkspaceCatalogProjectionRepository } from '../modules/read-models/sqlite-workspace-catalog-projection-repository.js';
import { VersionUsageIndex } from '../modules/read-models/version-usage-index.js';
import { WorkspaceCatalogQueryService } from '../modules/read-models/workspace-catalog-query-service.js';
import { openOrderOf, paidResults } from '../providers/open-orders.js';
import { orderStateOfCall } from '../providers/order-state.js';
import type { AgentExecutionServices } from './agent-execution-wiring.js';
import type { AssetFoundationServices } from './asset-foundation-wiring.js';
import type { AssetServices } from './asset-wiring.js';
import type { ConversationServices } from './conversation-wiring.js';
import type { StoreContext } from './store-context.js';
import type { StoreFoundation } from './store-services.js';
import type { VevaviDocumentServices } from './vevavi-document-wiring.js';
import type { VevaviFileServices } from './vevavi-file-wiring.js';
import type { WorkspaceServices } from './workspace-wiring.js';

export interface ReadModelServices {
  workspaceCatalogQueries: WorkspaceCatalogQueryService;
  conversationSessionQueries: ConversationSessionQueryService;
  activeSessionQueries: ActiveSessionQueryService;
  activeWorkspaceQueries: ActiveWorkspaceQueryService;
  applicationSnapshotQueries: ApplicationSnapshotQueryService;
  /**
   * Not part of the application snapshot, which is built without it.
   */
  materialLibraryQueries: MaterialLibraryQueryService;
}

/** Called after the migration, because the two catalogs are read when they are built. */
export function wireReadModels(
  { database, createId, options }: StoreContext,
  built: StoreFoundation &
    AssetFoundationServices &
    ConversationServices &
    WorkspaceServices &
    VevaviDocumentServices &
    VevaviFileServices &
    AssetServices &
    AgentExecutionServices,
): ReadModelServices {
  // The stream id is drawn once for each wiring. The two active queries below receive the
  // generator itself instead and can draw further ids.
  const workspaceCatalog = new WorkspaceCatalogQueryService({
    repository: new SQLiteWorkspaceCatalogProjectionRepository(database, {
      isManagedFolder: isBelow(options.managedProjectsRoot),
      // Passed as a function, so the executions are looked up when the repository asks and not
      // while the store is being wired.
      paidResults: () => paidResults(built.providerExecutions),
    }),
    streamId: createId(),
  });
  const conversationCatalog = new ConversationSessionQueryService({
    repository: new SQLiteConversationSessionProjectionRepository(database),
    streamId: createId(),
  });
  const activeSession = new ActiveSessionQueryService({
    repository: new SQLiteActiveSessionReadRepository(database),
    toolCalls: built.agentToolCallReads,
    orderStateOf: (call) => orderStateOfCall(built.providerExecutions, call),
    // Looks up the orders of one canvas at each call. `map` also passes the index, so a second
    // parameter added to `openOrderOf` would receive it.
    listOpenOrders: (vevaviId) => built.providerExecutions.listLeftOrders(vevaviId).map(openOrderOf),
    createStreamId: createId,
  });
  // `built.workspaceCatalog` fills two roles here, the selection and the projects. It is not the
  // local `workspaceCatalog`, which is the query service made above.
  const activeWorkspace = new ActiveWorkspaceQueryService({
    selection: built.workspaceCatalog,
    activation: built.sessionActivation,
    sessions: activeSession,
    vevavies: built.vevaviStateReads,
    runs: built.agentRuns,
    items: built.vevaviItems,
    projects: built.workspaceCatalog,
    createStreamId: createId,
    // Logs the canvas id with the error and does not throw again, so this callback itself does not
    // turn one unreadable canvas into a failure.
    onUnreadable: ({ vevaviId, error }) => console.error(`Vevavi ${vevaviId} cannot be shown`, error),
  });
  // One repository serves both the usage index and the library queries below.
  const materials = new SQLiteMaterialLibraryRepository(database);
  return {
    workspaceCatalogQueries: workspaceCatalog,
    conversationSessionQueries: conversationCatalog,
    activeSessionQueries: activeSession,
    activeWorkspaceQueries: activeWorkspace,
    applicationSnapshotQueries: new ApplicationSnapshotQueryService({
      workspaceCatalog,
      conversationCatalog,
      activeWorkspace,
    }),
    materialLibraryQueries: new MaterialLibraryQueryService({
      projectWorkspaces: built.projectWorkspaceQueries,
      assetFabric: built.assetFabric,
      usage: new VersionUsageIndex(database, materials),
      repository: materials,
      copy: built.workspaceCopy,
    }),
  };
}

/** Projects keep the real path of their folder, whatever links lead to it. */
function isBelow(root: string | undefined): (path: string) => boolean {
  // Resolved once, when the store is wired. A root that does not exist yet is compared as it is
  // written, because `realpathSync` would throw for it.
  const realRoot = root !== undefined && existsSync(root) ? realpathSync.native(root) : root;
  // Holds for direct children only: with the root /p, the path /p/Film matches, while /p/Film/a
  // and /p itself do not. Without a root nothing matches, as `dirname` always returns a string.
  return (path) => dirname(path) === realRoot;
}
