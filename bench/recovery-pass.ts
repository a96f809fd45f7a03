import type { SQLiteConnection } from '../runtime/infrastructure/sqlite/connection.js';
import { SQLiteUnitOfWork } from '../runtime/infrastructure/sqlite/sqlite-unit-of-work.js';
import { RuntimeRecoveryService } from '../runtime/modules/agent-execution/application/runtime-recovery-service.js';
import { SQLiteRuntimeRecoveryRepository } from '../runtime/modules/agent-execution/sqlite/sqlite-runtime-recovery-repository.js';
import { createWorkspaceDatabase, type TestWorkspaceDatabase } from '../runtime/testing/workspace-database.js';
import { defaultPersistedConversationCopy } from '../shared/copy/persisted-conversation-copy.js';
import type { Benchmark } from './benchmark.js';

/** One alone is over too soon to be timed. */
const passesPerRound = 50;

interface Workspace extends TestWorkspaceDatabase {
  recover(): void;
}

let large: Workspace;
let small: Workspace;

/** What a start does for the agent. Each pass finds three runs that were cut off in the middle of a tool call. */
export default {
  name: 'recover interrupted runs among 10,000 settled tasks',
  target: 1.5,

  prepare() {
    large = openWorkspace(10_000);
    small = openWorkspace(100);
  },

  subject: () => timeOfPasses(large),
  baseline: () => timeOfPasses(small),

  dispose() {
    large.dispose();
    small.dispose();
  },
} satisfies Benchmark;

/** Without the time that it takes to interrupt the run again. */
function timeOfPasses({ connection, recover }: Workspace): number {
  let total = 0;
  for (let pass = 0; pass < passesPerRound; pass += 1) {
    connection.exec(`
      UPDATE agent_runs SET status = 'running' WHERE status = 'queued';
      UPDATE agent_tool_calls SET status = 'running', error = NULL WHERE status = 'queued';`);
    const start = performance.now();
    recover();
    total += performance.now() - start;
  }
  return total;
}

function openWorkspace(taskCount: number): Workspace {
  const workspace = createWorkspaceDatabase();
  const { connection } = workspace;
  addHistory(connection, taskCount);
  const recovery = new RuntimeRecoveryService({
    recovery: new SQLiteRuntimeRecoveryRepository(connection),
    unitOfWork: new SQLiteUnitOfWork(connection),
    operationNodes: { updateAgentToolCallVevaviNode: () => {} },
    copy: defaultPersistedConversationCopy,
    now: () => new Date().toISOString(),
  });
  return {
    ...workspace,
    recover: () => {
      recovery.recoverInterruptedDurableTasks();
      recovery.reconcileOrphanedPiDurableTaskCheckpoints();
    },
  };
}

/** Twenty tool calls to a run, five runs to a conversation; one call in twenty has failed. */
function addHistory(database: SQLiteConnection, taskCount: number): void {
  const series = (count: number) => `WITH RECURSIVE series (n) AS (
    SELECT 0 UNION ALL SELECT n + 1 FROM series WHERE n + 1 < ${count})`;
  const status = "iif(n % 20 = 0, 'failed', 'completed')";
  const time = "strftime('%Y-%m-%dT%H:%M:%fZ', n * 60, 'unixepoch')";
  const output = `json_object('text', printf('%.*c', 1000, 'x'))`;
  database.exec(`
    BEGIN;
    INSERT INTO projects (id, name, created_at, updated_at) VALUES ('project', '', '', '');
    INSERT INTO canvases (id, project_id, title, created_at, updated_at) VALUES ('canvas', 'project', '', '', '');
    INSERT INTO sessions (id, project_id, vevavi_id, title, goal, status, created_at, updated_at)
      ${series(taskCount / 100)} SELECT 'session-' || n, 'project', 'canvas', '', '', 'completed', '', '' FROM series;
    INSERT INTO agent_runs (id, session_id, owner_project_id, owner_vevavi_id, kernel, title, status, progress,
        created_at, updated_at)
      ${series(taskCount / 20)} SELECT 'run-' || n, 'session-' || (n / 5), 'project', 'canvas', 'pi', 'Draw a cat',
        'completed', 100, '', '' FROM series;
    INSERT INTO durable_task_specs (task_id, schema_name, summary, spec_json, created_at_ms)
      ${series(taskCount)} SELECT 'task-' || n, 'ambrel.durable-task.v1', '', '{}', n FROM series;
    INSERT INTO durable_tasks (task_id, status, progress, cancel_requested, created_at_ms, updated_at_ms)
      ${series(taskCount)} SELECT 'task-' || n, ${status}, 100, 0, n, n FROM series;
    INSERT INTO durable_task_items (task_id, item_id, status, attempt, max_attempts, progress, output_json,
        created_at_ms, updated_at_ms)
      ${series(taskCount)} SELECT 'task-' || n, 'item', ${status}, 1, 1, 100, ${output}, n, n FROM series;
    INSERT INTO agent_tool_calls (id, run_id, session_id, tool_call_id, tool_name, kind, execution_owner,
        durable_task_id, durable_task_item_id, status, progress, attempt, max_attempts, input_json, output_json,
        created_at, updated_at)
      ${series(taskCount)} SELECT 'call-' || n, 'run-' || (n / 20), 'session-' || (n / 100), 'call-' || n,
        'vevavi.inspect', 'read', 'durable_task', 'task-' || n, 'item', ${status}, 100, 1, 1, '{}', ${output},
        ${time}, ${time} FROM series;
    INSERT INTO durable_task_bindings (task_id, item_id, agent_run_id, session_id, tool_call_id, capability,
        spec_version, model_tool_name, step_kind, agent_tool_call_id, created_at_ms)
      ${series(taskCount)} SELECT 'task-' || n, 'item', 'run-' || (n / 20), 'session-' || (n / 100), 'call-' || n,
        'vevavi.inspect', 1, 'vevavi_inspect', 'read', 'call-' || n, n FROM series;

    INSERT INTO agent_runs (id, session_id, owner_project_id, owner_vevavi_id, kernel, title, status, progress,
        context_json, created_at, updated_at)
      ${series(3)} SELECT 'open-' || n, 'session-0', 'project', 'canvas', 'pi', 'Draw a cat', 'queued', 8,
        '{"messages":[]}', '', '' FROM series;
    INSERT INTO agent_tool_calls (id, run_id, session_id, tool_call_id, tool_name, kind, status, attempt, max_attempts,
        created_at, updated_at)
      ${series(3)} SELECT 'open-' || n, 'open-' || n, 'session-0', 'call', 'vevavi_rename', 'vevavi_mutation',
        'queued', 1, 2, '', '' FROM series;
    COMMIT;`);
}
