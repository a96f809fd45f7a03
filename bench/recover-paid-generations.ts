/*
 * Shows whether looking for interrupted paid executions gets slower as settled ones pile up: the
 * same 200 passes run over a database with 20,000 settled tasks and over one with 100. Both are
 * filled once in `prepare`, and `look` answers no time of its own.
 */
import { ProviderExecutionJournal } from '../runtime/providers/provider-execution-journal.js';
import { createWorkspaceDatabase, type TestWorkspaceDatabase } from '../runtime/testing/workspace-database.js';
import type { Benchmark } from './benchmark.js';
import { addSettledTasks } from './fixtures/settled-tasks.js';

/** One alone is over too soon to be timed. */
const passesPerRound = 200;

let large: TestWorkspaceDatabase;
let small: TestWorkspaceDatabase;

/** What is asked every few seconds, for as long as the application runs. */
export default {
  name: 'look for interrupted paid generations among 20,000 settled ones',
  target: 1.5,

  prepare() {
    large = openWorkspace(20_000);
    small = openWorkspace(100);
  },

  subject: () => look(large),
  baseline: () => look(small),

  dispose() {
    large.dispose();
    small.dispose();
  },
} satisfies Benchmark;

/**
 * The journal is made once for a round, so its construction hardly weighs among the 200 passes.
 */
function look({ connection }: TestWorkspaceDatabase): void {
  const journal = new ProviderExecutionJournal({ database: connection });
  for (let pass = 0; pass < passesPerRound; pass += 1) {
    journal.recoverInterruptedExecutions();
    journal.listUnsettled();
  }
}

function openWorkspace(count: number): TestWorkspaceDatabase {
  const workspace = createWorkspaceDatabase();
  addSettledTasks(workspace.connection, count);
  // Copies from the tool calls just added, so it has to come after them. Failed calls become
  // `failed` executions and all others `committed`. The call's id also serves as input hash and
  // idempotency key, which keeps these different from row to row.
  workspace.connection.exec(`
    INSERT INTO provider_executions (id, session_id, run_id, agent_tool_call_id, attempt, provider, capability, input_json,
        input_hash, idempotency_key, phase, external_execution_id, created_at, updated_at)
      SELECT 'paid-' || id, session_id, run_id, id, 1, 'ambrel.cli.z-image', 'ambrel.cli.execute', '{}',
        id, id, iif(status = 'failed', 'failed', 'committed'), 'remote-' || id, created_at, updated_at
      FROM agent_tool_calls WHERE execution_owner = 'durable_task'`);
  return workspace;
}
