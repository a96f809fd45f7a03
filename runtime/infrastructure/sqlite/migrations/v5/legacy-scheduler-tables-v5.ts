import type { SQLiteConnection } from '../../connection.js';
import { tableExists } from '../../migration-engine/table-facts.js';

/** Where releases before schema 5 kept their durable tasks, in the order of creation. A workspace has all or none. */
export const legacySchedulerTables = [
  'workflow_scheduler_v2_specs',
  'workflow_scheduler_v2_runs',
  'workflow_scheduler_v2_steps',
  'workflow_scheduler_v2_resource_leases',
  'workflow_scheduler_v2_bindings',
] as const;

export const hasLegacyScheduler = (database: SQLiteConnection): boolean =>
  legacySchedulerTables.every((table) => tableExists(database, table));
