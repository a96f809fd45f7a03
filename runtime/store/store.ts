/*
 * Builds the store: it migrates the database, creates the foundation, lets the wiring functions
 * add their services to it, and then prepares the start-up steps. The order is fixed, because a
 * wiring function uses services of earlier ones directly while it runs. All services end up on one
 * object, which the context also holds, so a service of a later call can be looked up once
 * everything is wired. Start-up runs at once unless the caller defers it. Closing writes pending
 * changes to the project folders while the database is still open.
 */
import { randomUUID } from 'node:crypto';
import { resolve } from 'node:path';
import { DEFAULT_LOCALE, isAppLocale } from '../../shared/copy/locale.js';
import { persistedConversationCopy } from '../../shared/copy/persisted-conversation-copy.js';
import { persistedWorkspaceCopy } from '../../shared/copy/persisted-workspace-copy.js';
import { openSQLiteConnection, type SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { watchDamagedValues } from '../infrastructure/sqlite/damaged-values.js';
import { giveBackSpace } from '../infrastructure/sqlite/give-back-space.js';
import { WorkspaceMigrationService } from '../infrastructure/sqlite/migrations/workspace-migration-service.js';
import { SQLiteDomainEventOutboxRepository } from '../infrastructure/sqlite/sqlite-domain-event-outbox-repository.js';
import { SQLiteFilesystemCheckpoint } from '../infrastructure/sqlite/sqlite-filesystem-checkpoint.js';
import { SQLiteUnitOfWork } from '../infrastructure/sqlite/sqlite-unit-of-work.js';
import { systemClock } from '../kernel/clock.js';
import { TransactionalDomainEventService } from '../kernel/transactional-domain-event-service.js';
import { followMovedData } from '../modules/workspace/follow-moved-data.js';
import { SQLiteWorkspaceCatalogRepository } from '../modules/workspace/sqlite-workspace-catalog-repository.js';
import { safeAssetVevaviLabel } from '../project-folder/asset-file-guards.js';
import { flushNames } from '../project-folder/flush-names.js';
import { wireAgentExecution } from './agent-execution-wiring.js';
import { wireAssetFoundations } from './asset-foundation-wiring.js';
import { wireAssets } from './asset-wiring.js';
import { wireConversation } from './conversation-wiring.js';
import { wireProjectPackages } from './project-package-wiring.js';
import { wireReadModels } from './read-model-wiring.js';
import { RuntimeBootstrap, type RuntimeBootstrapReport } from './runtime-bootstrap.js';
import { createProjectStart, createStartUpSteps, type StartProject } from './start-up-steps.js';
import type { StoreContext, WorkspaceStoreOptions } from './store-context.js';
import type { StoreFoundation, StoreServices } from './store-services.js';
import { wireToolEffects } from './tool-effect-wiring.js';
import { wireVevaviDocuments } from './vevavi-document-wiring.js';
import { wireVevaviFiles } from './vevavi-file-wiring.js';
import { wireVevaviTransfers } from './vevavi-transfer-wiring.js';
import { wireWorkspace } from './workspace-wiring.js';

export type { WorkspaceStoreOptions } from './store-context.js';

/** Everything that lives in the workspace database, and the services that work on it. */
export interface WorkspaceStore {
  readonly services: StoreServices;
  /** Repairs what the last process left half done. Once: a later call gives the same report. */
  bootstrap(): RuntimeBootstrapReport;
  /** Leaves out the folders of projects. `startProject` looks after one, and finds repaired what is. */
  bootstrapWorkspace(): RuntimeBootstrapReport;
  startProject: StartProject;
  /** Brings the packages of projects up to date. A connection that was handed in stays open. */
  close(): void;
}

/** Each gets what the earlier ones have built, and looks up the rest when it is called. */
function wireServices(context: StoreContext, foundation: StoreFoundation): StoreServices {
  // `Object.assign` changes its first argument and returns it, so all these names stand for the
  // one object that is also `context.services`. They differ only in type, which grows with each
  // call. Spreading into a new object instead would leave the context without the later services.
  const withAssets = Object.assign(foundation, wireAssetFoundations(context, foundation));
  const withConversations = Object.assign(withAssets, wireConversation(context, withAssets));
  const withWorkspace = Object.assign(withConversations, wireWorkspace(context, withConversations));
  const withDocuments = Object.assign(withWorkspace, wireVevaviDocuments(context, withWorkspace));
  const withFiles = Object.assign(withDocuments, wireVevaviFiles(context, withDocuments));
  const withLibrary = Object.assign(withFiles, wireAssets(context, withFiles));
  const withTransfers = Object.assign(withLibrary, wireVevaviTransfers(context, withLibrary));
  const withAgents = Object.assign(withTransfers, wireAgentExecution(context, withTransfers));
  // Has to follow the agents: it reads `agentToolCallWrites` from what is built, not when it is
  // called later.
  const withEffects = Object.assign(withAgents, wireToolEffects(context, withAgents));
  const withPackages = Object.assign(withEffects, wireProjectPackages(context, withEffects));
  return Object.assign(withPackages, wireReadModels(context, withPackages));
}

export function createWorkspaceStore(
  database: string | SQLiteConnection,
  options: WorkspaceStoreOptions = {},
): WorkspaceStore {
  // A connection that is handed in belongs to the caller, so it is not closed when building fails
  // either.
  if (typeof database !== 'string') return buildStore(database, options);
  const connection = openSQLiteConnection(database);
  try {
    const store = buildStore(connection, options);
    return {
      ...store,
      // May be called more than once. The store goes first, since writing the project folders
      // still needs the database.
      close() {
        if (!connection.open) return;
        store.close();
        connection.close();
      },
    };
  } catch (error) {
    // Migration, wiring or a start-up step has failed. Nobody else holds this connection yet, so
    // it would stay open for good.
    connection.close();
    throw error;
  }
}

function buildStore(database: SQLiteConnection, options: WorkspaceStoreOptions): WorkspaceStore {
  // Comes before everything else, because the repositories and services below expect the current
  // tables.
  if (!options.schemaReady) new WorkspaceMigrationService({ database }).migrate();
  const now = () => systemClock.now().toISOString();
  const foundation = createFoundation(database, options);
  // The cast promises more than is there: until `wireServices` returns, only the foundation and
  // the services wired so far exist. Whoever gets the context must not read a later service before
  // that.
  const services = foundation as StoreServices;
  const context: StoreContext = {
    database,
    clock: systemClock,
    now,
    createId: randomUUID,
    services,
    options: { ...options, ...absoluteFolders(options) },
  };
  wireServices(context, foundation);
  giveBackSpace(database);
  const { managedProjectsRoot } = context.options;
  if (managedProjectsRoot) {
    // Comes before the interrupted moves and the start-up steps, so that they meet the project
    // folders at their present place.
    followMovedData({ database, catalog: foundation.workspaceCatalog, managedProjectsRoot, now });
  }
  // Not one of the start-up steps, so it also happens when `bootstrap` is deferred, and before
  // anybody can read a canvas through the returned store.
  services.interruptedFileMoves.begin();
  const stopListening = watchDamagedValues((value) => services.workspaceNotices.tellOfDamage(value));

  const steps = createStartUpSteps(services);
  const startProject = createProjectStart(services);
  // Lists the folders when the step runs, not while the store is built, so a deferred start sees
  // the projects of that moment.
  const startProjects = () => {
    for (const { projectId } of services.workspaceCatalog.listProjectFolders()) startProject(projectId);
  };
  // Two runners over the same steps; the second one adds all project folders at the end. After a
  // deferred start a caller takes either `bootstrap`, or `bootstrapWorkspace` and then
  // `startProject` for the projects it needs.
  const workspaceBootstrap = new RuntimeBootstrap({ steps, now });
  const bootstrap = new RuntimeBootstrap({ steps: [...steps, { name: 'projects', run: startProjects }], now });
  // An error in a step leaves this function, so the caller gets no store at all.
  if (options.bootstrap !== 'deferred') bootstrap.run();
  const close = () => {
    // From here on, damaged values met while the folders are written are no longer told to the
    // user.
    stopListening();
    writeProjectFolders(services);
  };
  return {
    services,
    bootstrap: () => bootstrap.run(),
    bootstrapWorkspace: () => workspaceBootstrap.run(),
    startProject,
    close,
  };
}

function createFoundation(database: SQLiteConnection, options: WorkspaceStoreOptions): StoreFoundation {
  const unitOfWork = new SQLiteUnitOfWork(database, flushNames);
  const workspaceCatalog = new SQLiteWorkspaceCatalogRepository(database);
  const getAppLocale = () => {
    const locale = workspaceCatalog.getMetadata('app_locale');
    // The stored value may be missing or anything that `setAppLocale` was given, so it is checked
    // at each reading.
    return isAppLocale(locale) ? locale : DEFAULT_LOCALE;
  };
  const workspaceCopy: StoreFoundation['workspaceCopy'] = (key, values) =>
    persistedWorkspaceCopy(getAppLocale(), key, values);
  // The event service gets the same unit of work that is handed out to the wiring functions, so
  // events can share a transaction with the changes they tell of.
  return {
    unitOfWork,
    domainEvents: new TransactionalDomainEventService({
      unitOfWork,
      outbox: new SQLiteDomainEventOutboxRepository(database),
      onCommitted: options.onDomainEventsCommitted,
      onCommittedError: options.onDomainEventProjectionError,
    }),
    filesystemCheckpoint: new SQLiteFilesystemCheckpoint(database),
    workspaceCatalog,
    getAppLocale,
    setAppLocale: (locale) => workspaceCatalog.setMetadata('app_locale', locale),
    workspaceCopy,
    conversationCopy: (key, values) => persistedConversationCopy(getAppLocale(), key, values),
    // The fallback title is fetched at each call, so it follows a change of the locale.
    safeAssetLabel: (value) => safeAssetVevaviLabel(value, workspaceCopy('asset.verifiedAssetTitle')),
  };
}

/** An empty path names no folder. */
function absoluteFolders({ managedProjectsRoot, managedImportsRoot }: WorkspaceStoreOptions): WorkspaceStoreOptions {
  // `resolve` would turn an empty path into the working directory, hence the check. The
  // `undefined` also replaces the original value when `buildStore` spreads this over the options.
  return {
    managedProjectsRoot: managedProjectsRoot ? resolve(managedProjectsRoot) : undefined,
    managedImportsRoot: managedImportsRoot ? resolve(managedImportsRoot) : undefined,
  };
}

function writeProjectFolders({ vevaviWorkspacePersistence, projectPackageSchedule }: StoreServices): void {
  // Stands outside the `try`: an error here reaches the caller of `close`, and the packages are
  // not attempted.
  vevaviWorkspacePersistence.flush();
  try {
    projectPackageSchedule.flush();
  } catch (error) {
    // Logged and not thrown, so that `close` can go on to close the connection.
    console.error('[Agent Runtime] Some project packages are behind; the next start writes them', error);
  }
}
