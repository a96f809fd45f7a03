/*
 * Times 50 calls of one read-only tool through the durable task coordinator, against 50 rounds of
 * plain SQL writes in the same database. `prepare` builds the workspace and leaves three functions
 * in module variables: one starts a run, one calls the tool, one does the bare writes. Each
 * measurement starts a run of its own before its clock and then makes its calls one after another.
 * The tool's own reading is answered from a value fetched beforehand, which leaves the planning
 * and record keeping around it to be timed.
 */
import { randomBytes } from 'node:crypto';
import type { SQLiteConnection } from '../runtime/infrastructure/sqlite/connection.js';
import { TaskScope } from '../runtime/kernel/task-scope.js';
import { composeProjectShell } from '../runtime/start-up/compose-project-shell.js';
import { createWorkspaceStore } from '../runtime/store/store.js';
import { createWorkspaceDatabase, type TestWorkspaceDatabase } from '../runtime/testing/workspace-database.js';
import { createRuntimeToolComposition } from '../runtime/tool-tasks/runtime-tool-composition.js';
import type { Benchmark } from './benchmark.js';

/** How often one run of the agent calls the tool. One call alone is over too soon to be timed. */
const callsPerRound = 50;

let workspace: TestWorkspaceDatabase;
let startRun: () => { agentRunId: string; sessionId: string };
let callTool: (call: { agentRunId: string; sessionId: string; toolCallId: string }) => Promise<unknown>;
let writeCall: (call: { agentRunId: string; sessionId: string; toolCallId: string }) => void;

/** The agent looks at its canvas: planned, judged, journalled, and safe from a crash at any moment. */
export default {
  name: 'a read-only tool, against its five database writes alone',
  target: 3,

  prepare() {
    workspace = createWorkspaceDatabase();
    const { connection: database } = workspace;
    const { services } = createWorkspaceStore(database, { schemaReady: true });
    // The canvas is read once, because reading it is no part of what is measured.
    const { workspaceCreation, agentRunCreation, vevaviAgentContext } = services;
    const { sessionId } = workspaceCreation.createVevavi('Canvas', workspaceCreation.createProject('Project'));
    // Has to be read before the tools are composed, as the replaced `inspect` below hands out this
    // one object for every call.
    const inspection = vevaviAgentContext.inspect(sessionId);
    const { durableTaskCoordinator } = createRuntimeToolComposition({
      database,
      scope: new TaskScope({ owner: 'benchmark' }),
      artifactRoot: workspace.folder,
      environment: {},
      ...composeProjectShell(
        { repoRoot: workspace.folder, artifactRoot: workspace.folder, scratchRoot: workspace.folder },
        services,
      ),
      services: { ...services, vevaviAgentContext: { inspect: () => inspection } },
    });
    // A new run for each round keeps the call ids apart, since they start again at `call-0`, and
    // lets each round begin with a context that no earlier round has filled.
    startRun = () => ({ agentRunId: agentRunCreation.create({ sessionId, title: 'Run', kernel: 'pi' }), sessionId });
    // Only the ids differ from call to call; tool and input stay the same.
    callTool = (call) =>
      durableTaskCoordinator.executeModelTool({ ...call, modelToolName: 'vevavi_inspect', input: {} });
    // The store has to exist by now: preparing a statement fails if its table is missing.
    writeCall = prepareWrites(database);
  },

  async subject() {
    // Creating the run writes to the database too, so it stays outside the time, here as in the
    // baseline.
    const run = startRun();
    const start = performance.now();
    for (let count = 0; count < callsPerRound; count += 1) await callTool({ ...run, toolCallId: `call-${count}` });
    return performance.now() - start;
  },

  baseline() {
    const run = startRun();
    const start = performance.now();
    // The same count and the same call ids as in `subject`, so that the two times can be set
    // against each other.
    for (let count = 0; count < callsPerRound; count += 1) writeCall({ ...run, toolCallId: `call-${count}` });
    return performance.now() - start;
  },

  dispose: () => workspace.dispose(),
} satisfies Benchmark;

/** Writes the same rows as a call does, with contents of the same size, each group in a bare transaction. */
function prepareWrites(database: SQLiteConnection): typeof writeCall {
  const text = (length: number) => JSON.stringify('x'.repeat(length));
  // Carries its own single quotes, because it is spliced into the SQL and not bound as a value.
  const hash = "'0123456789012345678901234567890123456789012345678901234567890123'";
  // `$.messages[#]` is the place just past the last message, so this appends; a context that is
  // still null starts as an empty list. The whole JSON is written again each time. A call appends
  // twice, so after 50 calls a run holds 100 messages of about 500 characters, and the last
  // updates cost more than the first.
  const appendToContext = `UPDATE agent_runs SET context_revision = context_revision + 1, updated_at = @time,
    context_json = json_insert(coalesce(context_json, '{"messages":[]}'), '$.messages[#]', json(@part)) WHERE id = @agentRunId`;
  // Each inner list is one transaction, and their order matters: the first group inserts the task,
  // item and tool call that later groups update, and the third inserts the receipt that the fourth
  // completes. An update that came too early would match no row and fail silently, making the
  // baseline cheaper than it should be. The statements are prepared here once, so compiling them
  // is not part of the measured time.
  const groups = [
    // The call is noted, with its task.
    [
      appendToContext,
      `INSERT INTO durable_task_specs (task_id, schema_name, summary, spec_json, created_at_ms)
        VALUES (@id, 'ambrel.durable-task.v1', 'Look', @spec, 1)`,
      `INSERT INTO durable_tasks (task_id, status, progress, cancel_requested, owner_kind, owner_id, created_at_ms,
          updated_at_ms) VALUES (@id, 'queued', 0, 0, 'agent_run', @agentRunId, 1, 1)`,
      `INSERT INTO durable_task_items (task_id, item_id, status, attempt, max_attempts, progress, created_at_ms,
          updated_at_ms) VALUES (@id, 'inspect', 'pending', 0, 2, 0, 1, 1)`,
      `INSERT INTO agent_tool_calls (id, run_id, session_id, tool_call_id, tool_name, kind, execution_owner,
          durable_task_id, durable_task_item_id, status, attempt, max_attempts, input_json, created_at, updated_at)
        VALUES (@id, @agentRunId, @sessionId, @toolCallId, 'vevavi.inspect', 'read', 'durable_task', @id, 'inspect',
          'queued', 0, 2, '{}', @time, @time)`,
      `INSERT INTO durable_task_bindings (task_id, item_id, agent_run_id, session_id, tool_call_id, capability,
          spec_version, model_tool_name, step_kind, agent_tool_call_id, created_at_ms)
        VALUES (@id, 'inspect', @agentRunId, @sessionId, @toolCallId, 'vevavi.inspect', 1, 'vevavi_inspect', 'read',
          @id, 1)`,
    ],
    // An attempt begins.
    [
      "UPDATE durable_tasks SET status = 'running', revision = 1, updated_at_ms = 2 WHERE task_id = @id",
      `UPDATE durable_task_items SET status = 'running', attempt = 1, lease_token = @id, lease_owner = @id,
        lease_expires_at_ms = 30000, resource_keys_json = '[]', updated_at_ms = 2 WHERE task_id = @id`,
      `INSERT INTO durable_task_attempts (task_id, item_id, attempt, status, fence_generation, lease_token, lease_owner,
          started_at_ms, created_at_ms) VALUES (@id, 'inspect', 1, 'running', 1, @id, @id, 2, 2)`,
      "UPDATE agent_tool_calls SET status = 'running', attempt = 1, updated_at = @time WHERE id = @id",
    ],
    // The plan is journalled.
    [
      `INSERT INTO tool_receipts (id, invocation_id, durable_task_id, item_id, session_id, attempt, capability,
          spec_version, adapter_id, adapter_version, adapter_digest, input_hash, manifest_json, manifest_hash,
          policy_version, effect_key, phase, revision, fence_generation, lease_owner, lease_token, lease_expires_at_ms,
          created_at_ms, updated_at_ms)
        VALUES (@id, @id, @id, 'inspect', @sessionId, 1, 'vevavi.inspect', 1, 'builtin.vevavi.inspect', '2', ${hash},
          ${hash}, @manifest, ${hash}, 'ambrel.local-tool-policy.v2', ${hash}, 'running', 0, 1, @id, @id, 30000, 2, 2)`,
      `INSERT INTO tool_events (receipt_id, sequence, type, created_at_ms) VALUES (@id, 1, 'receipt.running', 2)`,
    ],
    // And the result.
    [
      `UPDATE tool_receipts SET phase = 'completed', revision = 1, result_json = @output, updated_at_ms = 3
        WHERE id = @id`,
      `INSERT INTO tool_events (receipt_id, sequence, type, created_at_ms)
        VALUES (@id, 2, 'receipt.completed', 3)`,
    ],
    // The task ends, and the run learns of it.
    [
      "UPDATE durable_tasks SET status = 'completed', progress = 100, revision = 2 WHERE task_id = @id",
      `UPDATE durable_task_items SET status = 'completed', progress = 100, output_json = @output, lease_token = NULL,
        lease_owner = NULL, lease_expires_at_ms = NULL, resource_keys_json = NULL WHERE task_id = @id`,
      `UPDATE durable_task_attempts SET status = 'completed', result_json = @output, finished_at_ms = 3
        WHERE task_id = @id`,
      `UPDATE agent_tool_calls SET status = 'completed', progress = 100, output_json = @output, updated_at = @time
        WHERE id = @id`,
      appendToContext,
    ],
  ].map((statements) => statements.map((sql) => database.prepare(sql)));
  return ({ agentRunId, sessionId, toolCallId }) => {
    // One object serves all statements, and each takes from it the names that it mentions. The
    // random `id` is at once the id of task, tool call and receipt, and the lease's token and
    // owner. That ties the rows of one call together and keeps them apart from those of other
    // calls.
    const values = {
      agentRunId,
      sessionId,
      toolCallId,
      id: randomBytes(32).toString('hex'),
      time: new Date().toISOString(),
      spec: text(400),
      manifest: text(300),
      output: text(900),
      part: text(500),
    };
    for (const statements of groups) {
      // Takes the write lock at once instead of at the first write. With five groups a call
      // commits five times, and a round of 50 calls 250 times; joining the groups would save
      // commits and make the baseline faster.
      database.exec('BEGIN IMMEDIATE');
      for (const statement of statements) statement.run(values);
      database.exec('COMMIT');
    }
  };
}
