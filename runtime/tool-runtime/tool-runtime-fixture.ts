/*
 * Sets up a working tool runtime on a given database, with three small tools that differ in what a
 * repeated call would do. `add` stores a task with its agent run and tool call, and `run` drives
 * it through the scheduler and the runtime to an adapter, which answers by itself or asks for an
 * effect from one of the two handlers. The handlers call `at` at named moments, where a test can
 * throw, cancel or move the clock. Receipts, tasks and notes share the one database, while
 * `test.command` writes to a file outside it.
 */
import { appendFileSync } from 'node:fs';
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { SQLiteFilesystemCheckpoint } from '../infrastructure/sqlite/sqlite-filesystem-checkpoint.js';
import { canonicalToolJson, stableToolId, type ToolJson } from '../kernel/tool-json.js';
import { storedStepFailure } from '../modules/durable-task/durable-task-errors.js';
import type { DurableTaskExecutor } from '../modules/durable-task/durable-task-executor.js';
import {
  effectRepositories,
  insertAgentRun,
  insertToolCall,
  testBinding,
  testTask,
} from '../modules/durable-task/durable-task-fixture.js';
import { DurableTaskScheduler } from '../modules/durable-task/durable-task-scheduler.js';
import type { DurableTaskItem } from '../modules/durable-task/durable-task-spec.js';
import { DurableTaskSQLitePort } from '../modules/durable-task/durable-task-sqlite-port.js';
import {
  assertStoredToolEffect,
  createToolEffectRecord,
  fenceToolEffect,
  type StoredToolEffect,
  settleToolEffect,
  storedToolEffectOutcome,
} from './atomic-tool-effect.js';
import {
  type BoundToolDescriptor,
  BoundToolDurableTaskExecutionError,
  type DecodedToolTaskInput,
} from './bound-tool.js';
import { HostCapabilityPackageRegistry } from './capability-package.js';
import { DurableTaskAtomicEffectService } from './durable-task-atomic-effect-service.js';
import type { EffectToolCallWrites } from './effect-tool-call-writes.js';
import { LocalToolPolicy } from './local-tool-policy.js';
import { ToolReceiptSQLite } from './receipt-sqlite.js';
import { SQLiteToolEffectLedgerRepository } from './sqlite-tool-effect-ledger-repository.js';
import type { ToolAdapter, ToolDefinition } from './tool-adapter.js';
import { ToolEffectGuardService } from './tool-effect-guard-service.js';
import type { ToolEffectExecution, ToolEffectHandler, ToolManifest, ToolOutcome } from './tool-effects.js';
import { ToolRuntime } from './tool-runtime.js';

/** Takes and gives anything. */
export function testDefinition(
  capability: string,
  specVersion = 1,
  name = capability.replace('.', '_'),
): ToolDefinition {
  // The casts check nothing at run time, so input and output pass through these two functions
  // unchanged, whatever they are.
  return {
    spec: {
      capability,
      specVersion,
      category: 'system',
      model: { name, description: 'For tests', inputSchema: { type: 'object' } },
      outputSchema: { type: 'object' },
    },
    normalizeInput: (input) => input as ToolJson,
    normalizeOutput: (output) => output as ToolJson,
  };
}

/**
 * The manifests feed the plan, the effect envelope and the list of capabilities, so a new entry
 * here becomes a tool by itself. The keys of `test.note` stand unsorted and with one twice, and
 * its receipt is expected to hold them as `a note`, `canvas`.
 */
const manifests = {
  /** Reads and answers. */
  'test.look': {
    resourceKeys: [],
    effects: [{ ordinal: 0, type: 'vevavi.read', sessionIds: ['canvas'] }],
    idempotency: 'read_only',
    recovery: 'replay',
  },
  /** Writes a note into the database, exactly once. */
  'test.note': {
    resourceKeys: ['canvas', 'canvas', 'a note'],
    effects: [
      { ordinal: 0, type: 'vevavi.read', sessionIds: ['canvas'] },
      { ordinal: 1, type: 'vevavi.mutate', sessionIds: ['canvas'] },
    ],
    idempotency: 'effect_key',
    recovery: 'replay',
  },
  /** Does something outside that nobody can take back or look up: it adds a line to a file. */
  'test.command': {
    resourceKeys: [],
    effects: [{ ordinal: 0, type: 'process.spawn', classes: ['test'], access: 'may_write' }],
    idempotency: 'none',
    recovery: 'manual',
  },
} satisfies Record<string, Pick<ToolManifest, 'resourceKeys' | 'effects' | 'idempotency' | 'recovery'>>;
export type TestCapability = keyof typeof manifests;

export function testAdapter(capability: TestCapability, members: Partial<ToolAdapter> = {}): ToolAdapter {
  // The last effect is the one that `invoke` asks for: ordinal 1 for `test.note`, whose ordinal 0
  // is a read, and ordinal 0 for `test.command`.
  const mutation = manifests[capability].effects.at(-1)!;
  return {
    id: `adapter.of.${capability}`,
    version: '1',
    digest: stableToolId('ambrel.tool-adapter-contract.v1', [capability]),
    effectEnvelope: [...new Set(manifests[capability].effects.map(({ type }) => type))],
    offers: [{ capability, specVersions: [1] }],
    availability: () => ({ available: true }),
    plan: ({ specVersion }) => ({
      schema: 'ambrel.tool-effects.v1',
      capability,
      specVersion,
      ...manifests[capability],
      cancellation: 'cooperative',
      requiredGates: [],
    }),
    // `test.look` hands its input back and asks for no effect, so it never reaches a handler or a
    // test moment. The others return whatever their effect returns. `members` is spread after this
    // and may replace any part, `invoke` and `effectEnvelope` included.
    invoke: async ({ input }, control) =>
      capability === 'test.look' ? { value: input } : control.executeEffect(mutation.ordinal, input),
    ...members,
  };
}

const decodeTaskInput = (persisted: unknown) => persisted as DecodedToolTaskInput;

function testBoundTool({ spec, normalizeInput }: ToolDefinition): BoundToolDescriptor {
  // `item-0` must stay the same here, in `run` and in the receipt ids that the tests work out,
  // since a receipt is found by task and item.
  return {
    capability: spec.capability,
    itemId: 'item-0',
    modelToolName: spec.model.name,
    specVersion: spec.specVersion,
    stepKind: 'creative',
    enabled: true,
    normalizeInput,
    // The session goes into the task input beside the tool's own input, in the same shape that
    // `add` stores.
    createSpec: (sessionId, input) =>
      testTask('task', { capability: spec.capability, input: { sessionId, input } }).spec,
    durableTaskId: (agentRunId, toolCallId) => stableToolId('test', [agentRunId, toolCallId]),
    decodeTaskInput,
    executionError: (status, message) => new BoundToolDurableTaskExecutionError(status, message),
  };
}

/** A moment at which a test may stop the clock, or the process. */
export type TestMoment = 'before the effect' | 'in the middle of the effect' | 'after the effect' | 'after the receipt';

export interface ToolRuntimeFixtureOptions {
  /** Gets the lines of `test.command`. */
  file?: string;
  adapters?: Partial<Record<TestCapability, Partial<ToolAdapter>>>;
  at?: (moment: TestMoment) => void;
}

/** For tests: three tools, the tasks that run them, and everything in between as the application has it. */
export function openToolRuntime(database: SQLiteConnection, options: ToolRuntimeFixtureOptions = {}) {
  const port = new DurableTaskSQLitePort(database);
  const receipts = new ToolReceiptSQLite(database);
  const at = options.at ?? (() => {});
  const capabilities = Object.keys(manifests) as TestCapability[];
  const definitions = capabilities.map((capability) => testDefinition(capability));
  // Overrides are looked up by capability, so a test changes one tool and leaves the other two as
  // they are.
  const adapters = capabilities.map((capability) => testAdapter(capability, options.adapters?.[capability]));
  const registry = new HostCapabilityPackageRegistry().register({
    id: 'test',
    version: '1',
    definitions,
    adapters,
    effectHandlers: [noteHandler(database, at), commandHandler(receipts, options.file ?? '', at)],
    bindings: definitions.map(testBoundTool),
    policy: new LocalToolPolicy(adapters),
  });
  const runtime = new ToolRuntime({
    catalog: registry.createCatalog(),
    receipts,
    policy: registry.createPolicy(),
    effectBroker: registry.createEffectBroker(),
    // Does nothing, so a call is not held up here for an approval. The plans name no gates either.
    requireApproval() {},
  });
  // Matches on the text of the error. A handler that throws `database is locked` therefore counts
  // as a failure that may pass, which lets a test show that `test.command` is still not repeated.
  const isRetryable = (error: unknown) => String(error).includes('database is locked');
  // The same Map goes to the scheduler and back to the test, which can change an executor in it
  // before a run. The `isRetryable` named last replaces one that the runtime may have set.
  const executors = new Map<TestCapability, DurableTaskExecutor>(
    capabilities.map((capability) => [
      capability,
      { ...runtime.createDurableTaskExecutor(capability, decodeTaskInput, isRetryable), isRetryable },
    ]),
  );
  const scheduler = new DurableTaskScheduler({ port, executors });
  return {
    port,
    receipts,
    runtime,
    executors,
    scheduler,
    /** Calls a tool, with as many attempts as the item says. */
    async add(id: string, capability: TestCapability, input: ToolJson, members: Partial<DurableTaskItem> = {}) {
      // `members` comes last, so a test can set `retry` or replace any other field of the item.
      const task = testTask(id, { capability, input: { sessionId: 'session', input }, ...members });
      const binding = testBinding(task, `run of ${id}`, { modelToolName: capability.replace('.', '_') });
      insertAgentRun(database, binding.agentRunId);
      // The names follow from the task id: `task` gives `run of task` and `step of task`. The last
      // step ties `item-0` to the tool call row, whose id is one of the things the update in
      // `toolCallWrites` looks for.
      await port.createBound(task, [binding]);
      insertToolCall(database, `step of ${id}`, binding);
      port.setProjectedStepId(id, 'item-0', `step of ${id}`);
    },
    /** Runs the task to its end and tells how everything about it stands then. */
    async run(id: string, signal?: AbortSignal) {
      const { steps } = await scheduler.run(id, signal);
      // Reached only when the scheduler returns. If it rejects, as when the runtime is stopped,
      // the receipt stays in the phase it had, and the tests of interrupted calls look at just
      // that.
      runtime.reconcileDurableTaskTerminal(id, 'item-0');
      // What is left after taking out status, attempt and output goes to `storedStepFailure`,
      // which works out the error from it.
      const { status, attempt, output, ...failure } = steps['item-0']!;
      const error = storedStepFailure(failure);
      // Reads the table directly, so a task that was refused before it got a receipt gives
      // undefined instead of failing.
      const receipt = database
        .prepare<[string], string>('SELECT phase FROM tool_receipts WHERE durable_task_id = ?')
        .pluck()
        .get(id);
      return {
        status,
        attempt,
        ...(output !== undefined && { output }),
        ...(error !== undefined && { error }),
        receipt,
      };
    },
    // `requestJson` is itself JSON text, so the request `a text` comes back with its quotes, as
    // `"a text"`.
    notes: () => database.prepare("SELECT record_json ->> 'requestJson' FROM test_notes").pluck().all(),
  };
}

function commandHandler(
  receipts: ToolReceiptSQLite,
  file: string,
  at: (moment: TestMoment) => void,
): ToolEffectHandler {
  return {
    type: 'process.spawn',
    // The revision at the moment of the call becomes the one that the transition expects. The
    // remaining fields travel on as the fence, among them the task, item, attempt and lease token.
    execute: ({ receiptId, receiptRevision: expectedRevision, request, ...fence }) => {
      at('before the effect');
      // A line in a file cannot be rolled back with the database, and it is written before the
      // receipt is completed. A stop between the two leaves the line there and the receipt still
      // open, which is the case that `recovery: 'manual'` is for.
      appendFileSync(file, `${request}\n`);
      at('after the effect');
      const result: ToolOutcome = { value: `wrote ${request}` };
      // From here on the result is in the receipt, so an error thrown at the next moment no longer
      // loses it.
      receipts.transition({ receiptId, expectedRevision, fence, phase: 'completed', options: { result } });
      at('after the receipt');
      return result;
    },
  };
}

function noteHandler(database: SQLiteConnection, at: (moment: TestMoment) => void): ToolEffectHandler {
  const ledger = new SQLiteToolEffectLedgerRepository(database);
  const { fences, atomicEffects } = effectRepositories(database);
  const effectGuards = new ToolEffectGuardService({ ledger, fences });
  const parts = { effectGuards, ledger, fences, toolCallWrites: toolCallWrites(database) };
  const tasks = new DurableTaskAtomicEffectService(atomicEffects);
  const checkpoint = new SQLiteFilesystemCheckpoint(database);
  const subject = 'Note effect';
  const resourceKeys = ['a note', 'canvas'];
  // The table must exist before the two statements below are prepared, because SQLite compiles
  // them against it. The primary key makes a second insert of the same effect fail instead of
  // doubling the note.
  database.exec('CREATE TABLE IF NOT EXISTS test_notes (effect_id TEXT PRIMARY KEY, record_json TEXT)');
  const find = database.prepare<[string], string>('SELECT record_json FROM test_notes WHERE effect_id = ?').pluck();
  const insert = database.prepare('INSERT INTO test_notes VALUES (?, ?)');

  function execute(execution: ToolEffectExecution): ToolOutcome {
    const requestJson = canonicalToolJson(execution.request);
    // `effectId` is the same on every attempt, so a repeated call finds its earlier record. That
    // record is checked against this execution and its request, and its outcome is returned
    // without writing a second note.
    const text = find.get(execution.effectId);
    if (text !== undefined) {
      const record = JSON.parse(text) as StoredToolEffect;
      assertStoredToolEffect(record, execution, { subject, requestJson });
      return storedToolEffectOutcome(ledger, record, { subject, approvalId: null });
    }
    // Stands after the lookup, so an effect already recorded can still give its outcome when its
    // receipt is no longer running.
    effectGuards.requireRunningReceipt(execution, `${subject} receipt`);
    // Checks at a given time that the execution still holds its task, item and resources, and
    // gives the binding that the settlement needs. The keys are those of the plan, sorted and
    // without the duplicate.
    const fence = (timestamp: number) =>
      fenceToolEffect(parts, {
        execution,
        resourceKeys,
        timestamp,
        binding: { modelToolName: 'test_note', stepKind: 'creative' },
        messages: {
          itemLease: 'item lease',
          activeTask: 'active task',
          resourceLeases: 'resources',
          binding: 'binding',
        },
      });
    // The first check comes before any write, and its binding is not kept.
    fence(Date.now());
    tasks.assertTaskTopology(fences.countItems(execution.durableTaskId));
    at('in the middle of the effect');
    // Time may have passed since the first check, so the right to write is checked again with a
    // fresh clock reading. The same timestamp then goes into the record and the settlement, so
    // they agree.
    const timestamp = Date.now();
    const binding = fence(timestamp);
    const result = { noted: execution.request };
    const record = createToolEffectRecord(execution, { requestJson, result, timestamp });
    insert.run(record.effectId, JSON.stringify(record));
    // Completes what waits for the effect, with the same result that the record holds. The rule
    // that the approval must be null matches the `approvalId: null` used when a stored outcome is
    // read.
    return settleToolEffect(parts, {
      subject,
      execution,
      binding,
      agentToolCallId: binding.projectedAgentToolCallId,
      resourceKeys,
      result,
      timestamp,
      itemDetail: 'Noted',
      toolCallDetail: 'Noted',
      eventPayload: { source: 'test' },
      approval: { approvalIdMustBeNull: true },
      finishTask: (taskId, time) => tasks.updateRunAfterStep(taskId, time),
    });
  }

  return {
    type: 'vevavi.mutate',
    execute: (execution) => {
      at('before the effect');
      // The outer two moments lie outside the checkpoint and the middle one inside it. An error at
      // `after the effect` therefore comes when `execute` has already returned its outcome.
      const outcome = checkpoint.run(() => execute(execution));
      at('after the effect');
      return outcome;
    },
  };
}

function toolCallWrites(database: SQLiteConnection): EffectToolCallWrites {
  // The row must match in run, call, name, kind and id, and must still be queued or running, so a
  // call that has ended is not overwritten.
  const complete = database.prepare(`
    UPDATE agent_tool_calls SET status = 'completed', output_json = @outputJson, detail = @detail
    WHERE id = @stepId AND run_id = @agentRunId AND tool_call_id = @toolCallId AND tool_name = @capability
      AND kind = @kind AND status IN ('queued', 'running')`);
  // True for exactly one changed row. A second completion finds the status `completed`, changes 0
  // rows and gives false.
  return { completeDurableTaskEffectProjection: (call) => complete.run(call).changes === 1 };
}
