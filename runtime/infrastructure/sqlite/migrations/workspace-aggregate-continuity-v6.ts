import type { SQLiteConnection } from '../connection.js';
import type { MigrationFindings } from '../migration-engine/step-types.js';
import { tableColumns, tableExists } from '../migration-engine/table-facts.js';
import { confirmStep } from './step-verification.js';

/** Where an aggregate keeps the revision from which its next change counts on. */
const revisionHeads = {
  vevavis: { table: 'canvases', column: 'document_revision', aggregateType: 'VevaviDocument' },
  sessions: { table: 'sessions', column: 'timeline_revision', aggregateType: 'ConversationTimeline' },
};
type RevisionHead = (typeof revisionHeads)['vevavis'];

/** Canvases and conversations that stand behind their own events. */
export function inspectWorkspaceAggregateContinuityV6(database: SQLiteConnection): {
  laggingVevaviHeads: number;
  laggingSessionHeads: number;
} {
  return {
    laggingVevaviHeads: countLagging(database, revisionHeads.vevavis),
    laggingSessionHeads: countLagging(database, revisionHeads.sessions),
  };
}

/** Raises them, so that the next change does not take a revision that is taken. */
export function repairWorkspaceAggregateContinuityV6(database: SQLiteConnection): MigrationFindings {
  return Object.freeze({
    repairedVevaviHeads: raise(database, revisionHeads.vevavis),
    repairedSessionHeads: raise(database, revisionHeads.sessions),
    ...verifyWorkspaceAggregateContinuityV6(database),
  });
}

export function verifyWorkspaceAggregateContinuityV6(database: SQLiteConnection): MigrationFindings {
  const inspection = inspectWorkspaceAggregateContinuityV6(database);
  return confirmStep(database, {
    title: 'Workspace Aggregate Continuity V6',
    findings: { schemaVersion: 6, ...inspection },
    inForce: inspection.laggingVevaviHeads === 0 && inspection.laggingSessionHeads === 0,
  });
}

/** Grouped once: to ask for each row would read the outbox again and again. */
const latestEvents = ({ aggregateType }: RevisionHead) => `(
  SELECT aggregate_id, max(aggregate_revision) AS revision FROM domain_event_outbox
  WHERE aggregate_type = '${aggregateType}' GROUP BY aggregate_id
)`;

/** The preflight meets older schemas too, in which nothing can lag yet. */
function countLagging(database: SQLiteConnection, head: RevisionHead): number {
  const { table, column } = head;
  if (!tableExists(database, 'domain_event_outbox') || !tableColumns(database, table).has(column)) return 0;
  return database
    .prepare<[], number>(
      `SELECT count(*) FROM ${table} AS owner
       JOIN ${latestEvents(head)} AS latest ON latest.aggregate_id = owner.id
       WHERE owner.${column} < latest.revision`,
    )
    .pluck()
    .get()!;
}

function raise(database: SQLiteConnection, head: RevisionHead): number {
  const { table, column } = head;
  return database
    .prepare(
      `UPDATE ${table} SET ${column} = latest.revision FROM ${latestEvents(head)} AS latest
       WHERE latest.aggregate_id = ${table}.id AND ${table}.${column} < latest.revision`,
    )
    .run().changes;
}
