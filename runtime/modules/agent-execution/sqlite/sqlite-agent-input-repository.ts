/*
 * Keeps the inputs waiting for a run in agent_inputs: a row enters as 'queued' and leaves the
 * queue when it is marked 'injected' with a time. Both marking methods end in one UPDATE, which
 * matches only rows that are still queued and belong to the given run.
 */
import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import type { AgentInput, AgentInputRepository } from '../ports/agent-input-repository.js';

export class SQLiteAgentInputRepository implements AgentInputRepository {
  readonly #statements: ReturnType<typeof prepareStatements>;

  constructor(database: SQLiteConnection) {
    this.#statements = prepareStatements(database);
  }

  insert(input: Omit<AgentInput, 'status' | 'injectedAt'>): void {
    this.#statements.insert.run(input);
  }

  hasQueued(runId: string): boolean {
    return this.#statements.queued.get(runId) !== undefined;
  }

  markInjected(runId: string, inputId: string, injectedAt: string): boolean {
    return this.markManyInjected(runId, [inputId], injectedAt);
  }

  listQueued(runId: string): AgentInput[] {
    return this.#statements.queued.all(runId);
  }

  listAll(runId: string): AgentInput[] {
    return this.#statements.all.all(runId);
  }

  markManyInjected(runId: string, inputIds: readonly string[], injectedAt: string): boolean {
    // The ids travel as one JSON array that json_each unpacks, so one prepared statement serves a
    // list of any length.
    const { changes } = this.#statements.markInjected.run(injectedAt, runId, JSON.stringify(inputIds));
    // False means that some id was unknown, of another run or no longer queued, but the ids that
    // did match stay updated. A repeated id changes one row, so ['a', 'a'] compares 1 with 2 and
    // gives false; an empty list compares 0 with 0 and gives true.
    return changes === inputIds.length;
  }
}

function prepareStatements(database: SQLiteConnection) {
  return {
    insert: database.prepare(`
      INSERT INTO agent_inputs (id, run_id, session_id, content, status, created_at)
      VALUES (@id, @runId, @sessionId, @content, 'queued', @createdAt)`),
    queued: database.prepare<[string], AgentInput>(`
      SELECT id, run_id AS runId, session_id AS sessionId, content, status, created_at AS createdAt
      FROM agent_inputs WHERE run_id = ? AND status = 'queued' ORDER BY created_at, rowid`),
    all: database.prepare<[string], AgentInput>(`
      SELECT id, run_id AS runId, session_id AS sessionId, content, status, created_at AS createdAt
      FROM agent_inputs WHERE run_id = ? ORDER BY created_at, rowid`),
    markInjected: database.prepare<[string, string, string]>(`
      UPDATE agent_inputs SET status = 'injected', injected_at = ?
      WHERE run_id = ? AND status = 'queued' AND id IN (SELECT value FROM json_each(?))`),
  };
}
