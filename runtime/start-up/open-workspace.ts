import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { askFolders } from '../../platform/ask-folders.js';
import { isNativePathInside } from '../../platform/native-path.js';
import { readWorkspaceDatabase } from '../../platform/workspace-database.js';
import type { ProviderStatus } from '../../shared/contracts/application.js';
import type { ComponentUpdateSnapshot, FeaturedSkillSummary } from '../../shared/contracts/skills.js';
import { activePiRunNodeIds } from '../agent/engine/active-pi-runs.js';
import { conversationTranscriptActivities } from '../agent/transcripts/agent-transcript.js';
import type { RuntimeNotifier } from '../host-link/runtime-notifier.js';
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import {
  type WorkspaceMigrationPreflight,
  WorkspaceMigrationService,
} from '../infrastructure/sqlite/migrations/workspace-migration-service.js';
import { RuntimeSQLiteDatabase } from '../infrastructure/sqlite/runtime-sqlite-database.js';
import { SQLiteStatements } from '../infrastructure/sqlite/sqlite-statements.js';
import type { ArtifactReviewers } from '../modules/artifact-verification/artifact-verification-service.js';
import { earlyItemsListedKey } from '../modules/assets/early-items.js';
import { dataRootKey } from '../modules/workspace/follow-moved-data.js';
import { createRuntimeStatePublisher, type RuntimeStatePublisher } from '../publication/runtime-state-publisher.js';
import { askAboutUnprovenTasks } from './ask-about-unproven-tasks.js';
import { ProjectStarts } from './project-starts.js';
import { acquireRuntimeInstanceLock } from './runtime-instance-lock.js';
import type { RuntimeLaunchArguments } from './runtime-launch-arguments.js';
import type { CloseTarget } from './runtime-lifecycle-coordinator.js';
import { watchForDeadDrives } from './watch-for-dead-drives.js';
import {
  createWorkspaceRuntime,
  migrateWorkspace,
  type WorkspaceMigration,
  type WorkspaceRuntime,
} from './workspace-runtime.js';
import { upgradingWorkspace } from './workspace-upgrade-failure.js';

export interface OpenWorkspaceInput {
  launch: RuntimeLaunchArguments;
  notifier: RuntimeNotifier;
  providers: ProviderStatus;
  artifactReviewers: ArtifactReviewers;
  componentUpdates(): ComponentUpdateSnapshot;
  featuredSkills(): FeaturedSkillSummary[];
}

export interface OpenWorkspace {
  workspace: WorkspaceRuntime;
  database: RuntimeSQLiteDatabase['connection'];
  publisher: RuntimeStatePublisher;
  projects: ProjectStarts;
  /** Closed after everything that works on the workspace. */
  closeTargets: CloseTarget[];
}

/** The runtime of a host that was killed may be busy, as with an upgrade. It ends within five seconds of its host. */
const predecessorMs = 15_000;

/**
 * Makes the workspace this process's own, brings it up to date and repairs it. What fails here ends the process: the next
 * start begins anew.
 */
export async function openWorkspace(input: OpenWorkspaceInput): Promise<OpenWorkspace> {
  const { launch, notifier } = input;
  const lock = acquireRuntimeInstanceLock(launch.databasePath, { patienceMs: predecessorMs });
  const migration = {
    runId: launch.migrationRunId,
    sourceVersion: launch.migrationSourceWorkspaceVersion,
    targetVersion: launch.migrationTargetWorkspaceVersion,
  };
  const prepared = upgradingWorkspace(() => prepareUpgrade(launch.databasePath, migration));
  const database = new RuntimeSQLiteDatabase(launch.databasePath);
  const migrationReport = migrateWorkspace(database.connection, { ...migration, ...(prepared && { prepared }) });
  const foldersElsewhere = () => listFoldersElsewhere(database.connection, launch.managedProjectsRoot);
  const onReturn = (path: string) => projects.startReturned(path);
  let watch: ReturnType<typeof watchForDeadDrives> | undefined;
  // Nobody looks into a folder before. Meanwhile this process gets ready, and the host hears of it.
  const foldersAsked = askFolders(foldersElsewhere(), onReturn).then(() => {
    watch = watchForDeadDrives({
      databasePath: launch.databasePath,
      listFolders: foldersElsewhere,
      tellHost: (folders) => notifier.notify({ type: 'folders.silent', folders }),
      onSilent: () => publisher.notifySnapshot(),
      onReturn,
    });
  });
  if (isUpgradeUnfinished(database.connection)) await foldersAsked;
  const workspace = createWorkspaceRuntime(database.connection, {
    migrationReport,
    agentDataRoot: launch.agentDataRoot,
    managedProjectsRoot: launch.managedProjectsRoot,
    sampleVevaviRoot: join(launch.repoRoot, '.build', 'sample-project'),
    managedImportsRoot: join(launch.artifactRoot, 'imports'),
    artifactReviewers: input.artifactReviewers,
    fileIdentityCachePath: join(launch.scratchRoot, 'file-identities.json'),
    onVevaviDocumentDelta: (value) => notifier.notifySnapshotDelta({ domain: 'vevavi.document', value }),
    onConversationTimelineDelta: (value) =>
      notifier.notifySnapshotDelta({ domain: 'conversation.timeline.delta', value }),
    onDomainEventProjectionError: () => publisher.notifySnapshot(),
    onProjectTakenOver: () => publisher.notifySnapshot(),
  });
  const { store } = workspace;
  const publisher = createRuntimeStatePublisher({
    ...input,
    services: store.services,
    liveAgentNodeIds: activePiRunNodeIds,
    transcriptActivities: (sessionId) =>
      conversationTranscriptActivities(sessionId, { services: store.services, agentDataRoot: launch.agentDataRoot }),
  });
  store.bootstrapWorkspace();
  const projects = new ProjectStarts({
    store,
    foldersAsked,
    countChanges: () => database.connection.prepare<[], number>('SELECT total_changes()').pluck().get()!,
    onChanged: () => publisher.notifySnapshot(),
  });
  askAboutUnprovenTasks(store.services, launch.agentDataRoot, (sessionId) => projects.startNamed({ sessionId }));
  tellOfUnheardMessages(workspace);
  store.services.agentActivityEvents.recordStartupRecoveryActivities();
  return {
    workspace,
    database: database.connection,
    publisher,
    projects,
    closeTargets: [
      { name: 'dead-drives', close: () => watch?.end() },
      { name: 'workspace-store', close: () => store.close() },
      { name: 'runtime-database', close: () => database.close() },
      { name: 'runtime-instance-lock', close: () => lock.release() },
    ],
  };
}

/** The folders of projects that may lie on another drive than the database. */
function listFoldersElsewhere(database: SQLiteConnection, managedProjectsRoot: string): string[] {
  const folders = database.prepare<[], string>('SELECT canonical_path FROM project_folder_bindings').pluck().all();
  return folders.filter((path) => !isNativePathInside(managedProjectsRoot, path));
}

/** Whether something is still to be done that is done once after an upgrade, and looks into folders before the announcement. */
function isUpgradeUnfinished(database: SQLiteConnection): boolean {
  const sql = new SQLiteStatements(database);
  const isKnown = (key: string) => sql.exists('SELECT 1 FROM metadata WHERE key = ?', key);
  if (!isKnown(dataRootKey) || !isKnown(earlyItemsListedKey)) return true;
  return sql.exists("SELECT 1 FROM attention_items WHERE status = 'open' AND kind = 'durable_task_migration'");
}

/** Data that cannot be taken stay as they are. Opening them for writing would already change their journal mode. */
function prepareUpgrade(databasePath: string, migration: WorkspaceMigration): WorkspaceMigrationPreflight | undefined {
  if (!existsSync(databasePath)) return undefined;
  return readWorkspaceDatabase(databasePath, (database) =>
    new WorkspaceMigrationService({ database, ...migration }).preflight(),
  );
}

function tellOfUnheardMessages(workspace: WorkspaceRuntime): void {
  try {
    workspace.projectConversationTimeline();
  } catch (error) {
    // Pages begin with all messages anyway. One event that cannot be read must not keep the application from starting.
    console.error('[Agent Runtime] A message could not be announced', error);
  }
}
