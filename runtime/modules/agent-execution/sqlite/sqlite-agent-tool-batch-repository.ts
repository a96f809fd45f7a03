import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import type { AgentToolBatchRepository } from '../ports/agent-tool-batch-repository.js';

export class SQLiteAgentToolBatchRepository implements AgentToolBatchRepository {
  readonly #activeIdentity;

  constructor(database: SQLiteConnection) {
    this.#activeIdentity = database.prepare<[string], { id: string; batchHash: string }>(
      "SELECT id, batch_hash AS batchHash FROM agent_tool_batches WHERE run_id = ? AND status = 'running'",
    );
  }

  findActiveIdentity(runId: string): { id: string; batchHash: string } | undefined {
    return this.#activeIdentity.get(runId);
  }
}
