import type { ConversationTimelineDelta } from '../../shared/contracts/application.js';
import type { RuntimeMigrationReport } from '../../shared/contracts/runtime-queries.js';
import { attemptEach } from '../../shared/values/attempt-each.js';
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import {
  type WorkspaceMigrationPreflight,
  WorkspaceMigrationService,
} from '../infrastructure/sqlite/migrations/workspace-migration-service.js';
import { SQLiteDomainEventOutboxRepository } from '../infrastructure/sqlite/sqlite-domain-event-outbox-repository.js';
import { SQLiteEventConsumerCheckpointRepository } from '../infrastructure/sqlite/sqlite-event-consumer-checkpoint-repository.js';
import { SQLiteUnitOfWork } from '../infrastructure/sqlite/sqlite-unit-of-work.js';
import { type CommittedEventBatch, CommittedEventProjector } from '../modules/read-models/committed-event-projector.js';
import {
  ConversationTimelineEventProjection,
  tellsOfMessage,
} from '../modules/read-models/conversation-timeline-event-projection.js';
import { createWorkspaceStore, type WorkspaceStore, type WorkspaceStoreOptions } from '../store/store.js';
import { upgradingWorkspace } from './workspace-upgrade-failure.js';

export interface WorkspaceRuntimeOptions
  extends Omit<WorkspaceStoreOptions, 'schemaReady' | 'bootstrap' | 'onDomainEventsCommitted'> {
  /** The upgrade that the host has announced to the user. */
  migration?: WorkspaceMigration;
  /** What `migrateWorkspace` has given, when that has run already. */
  migrationReport?: RuntimeMigrationReport;
  onConversationTimelineDelta?: (delta: ConversationTimelineDelta) => void;
}

export interface WorkspaceMigration {
  runId: string;
  sourceVersion: number;
  targetVersion: number;
  prepared?: WorkspaceMigrationPreflight;
}

export interface WorkspaceRuntime {
  readonly store: WorkspaceStore;
  readonly migrationReport: RuntimeMigrationReport;
  /** Tells the listener of all messages that it has not heard of, as after a crash. Every commit does the same. */
  projectConversationTimeline(): CommittedEventBatch;
  /** Calls the listener after each change of a canvas, once whoever made it has gone on. */
  hearCanvasChanges(listener: () => void): void;
}

const timelineConsumerId = 'runtime.conversation-timeline-delta.v1';
const batchSize = 100;

/** The workspace in this process: brought to the present schema, with its start-up steps still to run. */
export function createWorkspaceRuntime(
  database: SQLiteConnection,
  {
    migration,
    migrationReport = migrateWorkspace(database, migration),
    onConversationTimelineDelta,
    ...options
  }: WorkspaceRuntimeOptions,
): WorkspaceRuntime {
  const projectConversationTimeline = createTimelineProjection(database, onConversationTimelineDelta);
  /** How many events may be new to the timeline. Those of an earlier process are, until the first commit. */
  let unheard = batchSize;
  const canvasListeners: (() => void)[] = [];
  const store = createWorkspaceStore(database, {
    ...options,
    onVevaviDocumentDelta(delta) {
      options.onVevaviDocumentDelta?.(delta);
      queueMicrotask(() => {
        for (const { error } of attemptEach(canvasListeners, (listener) => listener())) {
          console.error(`Not everybody could act on a change of Vevavi ${delta.vevaviId}`, error);
        }
      });
    },
    schemaReady: true,
    bootstrap: 'deferred',
    onDomainEventsCommitted(events) {
      // To note that the timeline has passed an event waits for the disk as long as the change itself did. So those that
      // tell of no message wait for one that does, or for a whole batch. A message that fails is tried with every commit.
      unheard = events.some(tellsOfMessage) ? batchSize : unheard + events.length;
      if (unheard < batchSize) return;
      projectConversationTimeline();
      unheard = 0;
    },
  });
  return {
    store,
    migrationReport,
    projectConversationTimeline,
    hearCanvasChanges: (listener) => void canvasListeners.push(listener),
  };
}

/** Looks into no project. */
export function migrateWorkspace(database: SQLiteConnection, migration?: WorkspaceMigration): RuntimeMigrationReport {
  const migrations = new WorkspaceMigrationService({ database, ...migration });
  upgradingWorkspace(() => migrations.migrate());
  const report = migrations.lastReport();
  if (!report) throw new Error('Workspace migration did not produce an execution report');
  return Object.freeze({ resource: 'workspace-db', ...report });
}

function createTimelineProjection(
  database: SQLiteConnection,
  publish: WorkspaceRuntimeOptions['onConversationTimelineDelta'],
): () => CommittedEventBatch {
  if (!publish) return () => Object.freeze({ consumerId: timelineConsumerId, projected: 0, lastSequence: 0 });
  const projector = new CommittedEventProjector({
    consumerId: timelineConsumerId,
    unitOfWork: new SQLiteUnitOfWork(database),
    outbox: new SQLiteDomainEventOutboxRepository(database),
    checkpoints: new SQLiteEventConsumerCheckpointRepository(database),
    projection: new ConversationTimelineEventProjection(publish),
  });
  return () => {
    let projected = 0;
    let batch: CommittedEventBatch;
    do {
      batch = projector.projectBatch(batchSize);
      projected += batch.projected;
    } while (batch.projected === batchSize);
    return Object.freeze({ ...batch, projected });
  };
}
