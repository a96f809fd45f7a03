/*
 * Builds the services for creating, listing, moving and deleting workspaces, with their notices
 * and session retention, from one database and from services that were built earlier. Most of them
 * share a single `deps` object, spread first into the constructor argument and followed by what
 * that service alone needs. Creation and path operations are built before the rest because the
 * catalog lifecycle takes both instances. Calls to services outside this group go through small
 * adapters that look the service up when they run, which lets the groups refer to each other
 * without a fixed building order.
 */
import { SQLiteAgentSessionRetentionParticipant } from '../modules/session-retention/sqlite-agent-session-retention-participant.js';
import { SQLiteArtifactSessionRetentionParticipant } from '../modules/session-retention/sqlite-artifact-session-retention-participant.js';
import { SQLiteCapabilitySessionRetentionParticipant } from '../modules/session-retention/sqlite-capability-session-retention-participant.js';
import { SQLiteDurableTaskSessionRetentionParticipant } from '../modules/session-retention/sqlite-durable-task-session-retention-participant.js';
import { WorkspaceSessionRetentionCoordinator } from '../modules/session-retention/workspace-session-retention-coordinator.js';
import { NodeManagedProjectDirectoryAllocator } from '../modules/workspace/node-managed-project-directory-allocator.js';
import { NodeWorkspaceVevaviDeletionFilesystem } from '../modules/workspace/node-workspace-vevavi-deletion-filesystem.js';
import { NodeWorkspaceVevaviPathFilesystem } from '../modules/workspace/node-workspace-vevavi-path-filesystem.js';
import { ProjectDeletionService } from '../modules/workspace/project-deletion-service.js';
import { ProjectShellRunService } from '../modules/workspace/project-shell-run-service.js';
import { ProjectWorkspaceQueryService } from '../modules/workspace/project-workspace-query-service.js';
import { SQLiteProjectShellRunRepository } from '../modules/workspace/sqlite-project-shell-run-repository.js';
import { SQLiteProjectWorkspaceReadRepository } from '../modules/workspace/sqlite-project-workspace-read-repository.js';
import { SQLiteSeenMemories } from '../modules/workspace/sqlite-seen-memories.js';
import { SQLiteWorkspaceDeletionRepository } from '../modules/workspace/sqlite-workspace-deletion-repository.js';
import { SQLiteWorkspaceNotices } from '../modules/workspace/sqlite-workspace-notices.js';
import { SQLiteWorkspaceVevaviPathOperationRepository } from '../modules/workspace/sqlite-workspace-vevavi-path-operation-repository.js';
import { WorkspaceCatalogLifecycleService } from '../modules/workspace/workspace-catalog-lifecycle-service.js';
import { WorkspaceCreationService } from '../modules/workspace/workspace-creation-service.js';
import type { WorkspaceDeletionRepository } from '../modules/workspace/workspace-deletion.js';
import type {
  PortableProjects,
  ProjectMaterials,
  ProjectPackages,
  VevaviFolders,
  VevaviMeasurements,
} from '../modules/workspace/workspace-neighbours.js';
import { WorkspaceVevaviDeletionService } from '../modules/workspace/workspace-vevavi-deletion-service.js';
import { WorkspaceVevaviPathOperationService } from '../modules/workspace/workspace-vevavi-path-operation-service.js';
import type { AssetFoundationServices } from './asset-foundation-wiring.js';
import type { ConversationServices } from './conversation-wiring.js';
import type { StoreContext } from './store-context.js';
import type { StoreFoundation } from './store-services.js';

export interface WorkspaceServices {
  sessionRetention: WorkspaceSessionRetentionCoordinator;
  /**
   * Typed by its interface, so users of the store don't depend on the SQLite class; it is the same
   * instance that both deletion services write through.
   */
  workspaceDeletion: WorkspaceDeletionRepository;
  workspaceCreation: WorkspaceCreationService;
  workspaceCatalogLifecycle: WorkspaceCatalogLifecycleService;
  workspaceVevaviPathOperations: WorkspaceVevaviPathOperationService;
  workspaceVevaviDeletion: WorkspaceVevaviDeletionService;
  projectDeletion: ProjectDeletionService;
  projectShellRuns: ProjectShellRunService;
  projectWorkspaceQueries: ProjectWorkspaceQueryService;
  workspaceNotices: SQLiteWorkspaceNotices;
  seenMemories: SQLiteSeenMemories;
}

/**
 * The services in `built` must exist before this call, because their members are read at once into
 * `deps` and the constructors. Only what `neighbours` covers may be added to the context's
 * services afterwards.
 */
export function wireWorkspace(
  context: StoreContext,
  built: StoreFoundation & AssetFoundationServices & ConversationServices,
): WorkspaceServices {
  const { database, now, createId, options } = context;
  // When this is undefined, the conditional spread below spreads `false`, which adds nothing. The
  // creation service then gets no `managedProjectDirectories` key at all, rather than one that
  // holds undefined.
  const { managedProjectsRoot } = options;
  // One instance serves both creation and path operations, under the names `vevaviPaths` and
  // `filesystem`.
  const filesystem = new NodeWorkspaceVevaviPathFilesystem();
  // The coordinator knows only the participants in this list, so a module whose data has to take
  // part in session retention must be added here. The artifact participant is the one that is
  // built without the database.
  const sessionRetention = new WorkspaceSessionRetentionCoordinator([
    new SQLiteAgentSessionRetentionParticipant(database),
    new SQLiteArtifactSessionRetentionParticipant(),
    new SQLiteCapabilitySessionRetentionParticipant(database),
    new SQLiteDurableTaskSessionRetentionParticipant(database),
  ]);
  // Shared by the canvas deletion, the project deletion and the returned services, so that they
  // all work through one repository.
  const workspaceDeletion = new SQLiteWorkspaceDeletionRepository(database);
  // Every service takes from it what it names.
  const deps = {
    ...neighbours(context),
    catalog: built.workspaceCatalog,
    unitOfWork: built.unitOfWork,
    assetFabric: built.assetFabric,
    sessions: built.sessionCreation,
    activation: built.sessionActivation,
    sessionRetention,
    copy: built.workspaceCopy,
    now,
    createId,
  };
  // Kept in a constant because the catalog lifecycle below needs this very instance, and not a
  // second one with the same parts.
  const creation = new WorkspaceCreationService({
    ...deps,
    vevaviPaths: filesystem,
    ...(managedProjectsRoot !== undefined && {
      managedProjectDirectories: new NodeManagedProjectDirectoryAllocator(managedProjectsRoot),
    }),
  });
  // `createOperationId` is the same generator as `createId` in `deps`, so operation ids come from
  // the same source as the other ids.
  const pathOperations = new WorkspaceVevaviPathOperationService({
    ...deps,
    repository: new SQLiteWorkspaceVevaviPathOperationRepository(database),
    filesystem,
    createOperationId: createId,
  });
  // Objects made by spreading `deps` may carry more than a constructor names without a type error,
  // which is why one object can suit them all. A key written after the spread would win over the
  // same key in `deps`. Notices and seen memories don't take `deps`: their texts come from
  // `conversationCopy`, whereas `deps.copy` is `workspaceCopy`.
  return {
    sessionRetention,
    workspaceDeletion,
    workspaceCreation: creation,
    workspaceCatalogLifecycle: new WorkspaceCatalogLifecycleService({ ...deps, creation, pathOperations }),
    workspaceVevaviPathOperations: pathOperations,
    workspaceVevaviDeletion: new WorkspaceVevaviDeletionService({
      ...deps,
      repository: workspaceDeletion,
      filesystem: new NodeWorkspaceVevaviDeletionFilesystem(),
    }),
    projectDeletion: new ProjectDeletionService({ ...deps, repository: workspaceDeletion }),
    projectShellRuns: new ProjectShellRunService({ repository: new SQLiteProjectShellRunRepository(database), now }),
    workspaceNotices: new SQLiteWorkspaceNotices(database, {
      timeline: built.conversationTimeline,
      copy: built.conversationCopy,
      now,
    }),
    seenMemories: new SQLiteSeenMemories(database, {
      catalog: built.workspaceCatalog,
      timeline: built.conversationTimeline,
      copy: built.conversationCopy,
    }),
    projectWorkspaceQueries: new ProjectWorkspaceQueryService(new SQLiteProjectWorkspaceReadRepository(database)),
  };
}

/** The services of later calls. */
function neighbours({ services }: StoreContext): {
  /**
   * These types belong to the workspace module, which thereby names the few calls it needs and
   * stays free of imports from the modules that answer them.
   */
  vevaviFolders: VevaviFolders;
  measurements: VevaviMeasurements;
  projectPackages: ProjectPackages;
  projectMaterials: ProjectMaterials;
  portableProjects: PortableProjects;
} {
  // The `services` object is taken when the wiring runs, but its members are read only inside the
  // arrows. Passing a method directly, as in `get: services.vevaviWorkspacePersistence.get`, would
  // read the member too early and also lose its `this`. For the same reason no constructor above
  // may call one of these adapters before the service behind it is in place.
  return {
    vevaviFolders: {
      get: (vevaviId) => services.vevaviWorkspacePersistence.get(vevaviId),
      persist: (vevaviId) => services.vevaviWorkspacePersistence.persist(vevaviId),
      // Offered beside `persist`, so the caller chooses between the two for each call.
      tryToPersist: (vevaviId) => services.vevaviWorkspacePersistence.tryToPersist(vevaviId),
    },
    measurements: { clearVevavi: (vevaviId) => services.vevaviGeometryMeasurements.clearVevavi(vevaviId) },
    projectPackages: {
      // Leads to `tryToPersist`, not to the method of the same name that the schedule also has.
      // Callers in the workspace module therefore get the behaviour and the result of the trying
      // variant.
      persistProjectPackage: (projectId) => services.projectPackageSchedule.tryToPersist(projectId),
      completeProjectFolder: (projectId) => services.projectPackageSchedule.completeProjectFolder(projectId),
      // Asks the projections, not the schedule, and takes a root folder where its two neighbours
      // take a project id.
      findLastPackage: (projectRoot) => services.projectPackageProjections.findLastPackage(projectRoot),
    },
    projectMaterials: {
      countKeptMaterials: (projectId) => services.projectArtifactDeliveryService.countKeptMaterials(projectId),
    },
    portableProjects: {
      restore: (input) => services.portableProjectRestore.restore(input),
      // Answered by the shared folders, although it sits in one port with `restore`, which another
      // service answers.
      takeOverNewer: (projectId) => services.sharedFolders.takeOverNewer(projectId),
    },
  };
}
