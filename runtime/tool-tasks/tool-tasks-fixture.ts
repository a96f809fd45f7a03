/*
 * Gives tests a task coordinator over a real workspace store, with three small tools in place of
 * the tools of the product. `openToolTasks` wires the store, the tool runtime and the coordinator
 * together and returns helpers to start a run, call a tool and read what became of it. `heldTool`
 * supplies an adapter that a test can stop in the middle of its work. Opening the fixture again on
 * the same database plays the restart of a process.
 */
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { TaskScope } from '../kernel/task-scope.js';
import { stableToolId, type ToolJson, type ToolJsonObject } from '../kernel/tool-json.js';
import type { DurableAgentContext } from '../modules/agent-execution/domain/durable-agent-context.js';
import { createWorkspaceStore } from '../store/store.js';
import {
  type BoundToolDescriptor,
  BoundToolDurableTaskExecutionError,
  type ModelToolInvocation,
} from '../tool-runtime/bound-tool.js';
import type { ToolAdapter } from '../tool-runtime/tool-adapter.js';
import type { ToolOutcome } from '../tool-runtime/tool-effects.js';
import {
  openToolRuntime,
  type TestCapability,
  type ToolRuntimeFixtureOptions,
} from '../tool-runtime/tool-runtime-fixture.js';
import { DurableTaskRuntimeCoordinator } from './durable-task-runtime-coordinator.js';

/**
 * A failed look or note is tried a second time without a pause, while a command gets a single
 * attempt. The keys also serve as the list of tools that `openToolTasks` binds.
 */
const retries: Record<TestCapability, { maxAttempts: number; backoffMs: number }> = {
  'test.look': { maxAttempts: 2, backoffMs: 0 },
  'test.note': { maxAttempts: 2, backoffMs: 0 },
  'test.command': { maxAttempts: 1, backoffMs: 0 },
};

/** Takes `{ text }` and nothing else. */
function testTool(capability: TestCapability, members?: Partial<BoundToolDescriptor>): BoundToolDescriptor {
  // Builds a new object from `text` alone, so `{ text: 'a', more: 1 }` becomes `{ text: 'a' }`. An
  // empty text passes; a missing one, or one that is not a string, throws.
  const normalizeInput = (input: unknown): ToolJsonObject => {
    const { text } = input as { text?: unknown };
    if (typeof text !== 'string') throw new Error(`${capability} text is invalid`);
    return { text };
  };
  return {
    capability,
    itemId: 'only',
    modelToolName: capability.replace('.', '_'),
    specVersion: 1,
    stepKind: 'creative',
    enabled: true,
    recoveryDetailKey: 'durable.recovery.assetMutation',
    normalizeInput,
    createSpec: (sessionId, options) => ({
      schema: 'ambrel.durable-task.v1',
      summary: 'Test',
      items: [
        {
          id: 'only',
          title: 'Test',
          capability,
          input: { sessionId, options },
          dependsOn: [],
          failurePolicy: 'fail_run',
          retry: retries[capability],
          weight: 1,
        },
      ],
    }),
    // Made from the run and the call, not from the input: the same call id in the same run leads
    // to the same task even if the text differs.
    durableTaskId: (agentRunId, toolCallId) => stableToolId('test', [agentRunId, toolCallId]),
    // The reverse of `createSpec`: from `{ sessionId: 's', options: { text: 'hi' } }` it gives the
    // session 's' and the bare text 'hi' as input.
    decodeTaskInput: (persisted) => {
      const { sessionId, options } = persisted as { sessionId: string; options: { text: string } };
      return { sessionId, input: options.text };
    },
    executionError: (...failure) => new BoundToolDurableTaskExecutionError(...failure),
    ...members,
  };
}

/** A tool with an adapter that works until it is released or told to stop. */
export function heldTool() {
  // Placeholders that satisfy the compiler. A promise runs its executor at once, so both are
  // replaced before this function returns.
  let begin = () => {};
  let release = (_answer: string) => {};
  const begun = new Promise<void>((resolve) => {
    begin = resolve;
  });
  const answer = new Promise<ToolOutcome>((resolve) => {
    release = (value) => resolve({ value });
  });
  // `begun` resolves with the first invocation, and later ones change nothing about it. The answer
  // is shared: once released, it also ends any later invocation right away.
  const invoke: ToolAdapter['invoke'] = ({ signal }) => {
    begin();
    const stopped = new Promise<never>((_, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason));
    });
    // Whichever comes first decides: the released answer, or the reason of the stop as an error.
    return Promise.race([answer, stopped]);
  };
  return { begun, invoke, release: (value = 'done') => release(value) };
}

export interface ToolTasksOptions extends ToolRuntimeFixtureOptions {
  /**
   * Laid over the test tool of that capability as the last step, so `{ 'test.look': { enabled:
   * false } }` changes that one member and keeps the rest.
   */
  tools?: Partial<Record<TestCapability, Partial<BoundToolDescriptor>>>;
  leaseDurationMs?: number;
}

/** For tests: the runtime with three tools over a workspace. Opened again on its database, it is the next start. */
export function openToolTasks(database: SQLiteConnection, options: ToolTasksOptions = {}) {
  const { services, bootstrap } = createWorkspaceStore(database, { schemaReady: true, bootstrap: 'deferred' });
  const { port, receipts, runtime, notes } = openToolRuntime(database, options);
  // Comes before the coordinator, so that tasks leased by an earlier opening of this database need
  // not wait for their leases to run out.
  port.expireLeases();
  services.setAppLocale('en-US');
  const scope = new TaskScope({ owner: 'test' });
  const capabilities = Object.keys(retries) as TestCapability[];
  const coordinator = new DurableTaskRuntimeCoordinator({
    services,
    durableTasks: port,
    toolRuntime: runtime,
    scope,
    scheduler: { leaseDurationMs: options.leaseDurationMs },
    tools: capabilities.map((capability) => testTool(capability, options.tools?.[capability])),
  });
  return {
    database,
    services,
    bootstrap,
    port,
    receipts,
    notes,
    scope,
    coordinator,
    /** A new conversation whose agent is at work. */
    startRun(title = 'Run'): { agentRunId: string; sessionId: string } {
      const { workspaceCreation, agentRunCreation } = services;
      const { sessionId } = workspaceCreation.createVevavi('Canvas', workspaceCreation.createProject('Project'));
      return { agentRunId: agentRunCreation.create({ sessionId, title, kernel: 'pi' }), sessionId };
    },
    // The call id is 'call' unless `members` names another. A test that wants two tasks in one run
    // must pass a different `toolCallId`, since the task id depends on it.
    call(
      run: { agentRunId: string; sessionId: string },
      capability: TestCapability,
      members: Partial<ModelToolInvocation> = {},
    ): Promise<ToolJson> {
      // Must match the name in `testTool`: 'test.look' becomes 'test_look'. A test that overrides
      // `modelToolName` there has to pass it in `members` as well.
      const modelToolName = capability.replace('.', '_');
      return coordinator.executeModelTool({
        ...run,
        toolCallId: 'call',
        modelToolName,
        input: { text: 'a text' },
        ...members,
      });
    },
    /** What the run, its tool calls and its context say. */
    read(agentRunId: string) {
      // The run has to exist; an unknown id fails here with a type error.
      const { status, progress, detail, steps } = services.agentRunReads.get(agentRunId)!;
      // A run with no stored context reads as one without messages, which gives empty `outcomes`.
      const context = JSON.parse(services.agentRuns.getContext(agentRunId) ?? '{"messages":[]}') as DurableAgentContext;
      // Keeps the outputs of tool results in the order of the messages. Messages of plain text and
      // other kinds of parts add nothing.
      const outcomes = context.messages.flatMap(({ content }) =>
        typeof content === 'string'
          ? []
          : content.flatMap((part) => (part.type === 'tool-result' ? [part.output] : [])),
      );
      return { status, progress, detail, steps: steps.map((step) => step.status), outcomes };
    },
  };
}
