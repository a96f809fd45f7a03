import type { SQLiteConnection } from '../../connection.js';
import { installProviderExecutionSchemaV5 } from './provider-execution-schema-v5.js';
import { refuseRowsOfEarlierSchemas } from './refuse-earlier-data-v5.js';

/** The journal of paid generations now names the agent's tool call. */
export function rebuildProviderExecutionSchemaV5(database: SQLiteConnection): void {
  refuseRowsOfEarlierSchemas(database, ['provider_executions']);
  database.exec('DROP TABLE IF EXISTS provider_executions;');
  installProviderExecutionSchemaV5(database);
}
