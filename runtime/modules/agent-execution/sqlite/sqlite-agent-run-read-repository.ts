import type { AgentRun } from '../../../../shared/contracts/agent-execution.js';
import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import { mapOperationRun, type SQLiteRow } from '../../../infrastructure/sqlite/record-mappers.js';
import type { AgentRunReadRepository } from '../ports/agent-run-repository.js';

export class SQLiteAgentRunReadRepository implements AgentRunReadRepository {
  readonly #run;

  constructor(database: SQLiteConnection) {
    // Not the context, which can be megabytes long.
    this.#run = database.prepare<[string], SQLiteRow>(`
      SELECT id, session_id, kernel, node_id, title, status, progress, tool_name, detail, approval_json, created_at,
        updated_at
      FROM agent_runs WHERE id = ?`);
  }

  get(runId: string): Omit<AgentRun, 'steps'> | undefined {
    const row = this.#run.get(runId);
    return row && mapOperationRun(row);
  }
}
