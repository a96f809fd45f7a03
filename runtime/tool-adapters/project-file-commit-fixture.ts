/*
 * Builds a working set of project file commits for tests on one database connection: adapter,
 * effect handler, registry, tool runtime and scheduler. A test first calls add, which stores the
 * task with its agent run, binding and tool call, and then run with the returned id, which drives
 * the task through the scheduler. Receipt transitions made through this set pass a hook before
 * they are written, so a test can watch them or break off at a chosen phase.
 */
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { insertAgentRun, insertToolCall, testBinding } from '../modules/durable-task/durable-task-fixture.js';
import { createDurableTaskRecord } from '../modules/durable-task/durable-task-record.js';
import { DurableTaskScheduler } from '../modules/durable-task/durable-task-scheduler.js';
import { DurableTaskSQLitePort } from '../modules/durable-task/durable-task-sqlite-port.js';
import { startCanvasServices } from '../testing/canvas-services.js';
import { BoundToolDurableTaskExecutionError } from '../tool-runtime/bound-tool.js';
import { HostCapabilityPackageRegistry } from '../tool-runtime/capability-package.js';
import { LocalToolPolicy } from '../tool-runtime/local-tool-policy.js';
import { ToolReceiptSQLite, type ToolReceiptTransition } from '../tool-runtime/receipt-sqlite.js';
import { ToolRuntime } from '../tool-runtime/tool-runtime.js';
import {
  createProjectFileCommitAdapter,
  createProjectFileCommitDurableTaskSpec,
  createProjectFileCommitEffectHandler,
  decodeProjectFileCommitDurableTaskInput,
  normalizeProjectFileCommitInput,
  type ProjectFileCommitCapability,
  projectFileCommitDurableTaskId,
  projectFileCommitToolBindings,
  projectFileEditCommitToolDefinition,
  projectFileWriteCommitToolDefinition,
} from './project-file-commit-adapter.js';

/** For tests: projects, and the tasks that write their files, as the application has them. */
export function openProjectFileCommits(
  database: SQLiteConnection,
  folder: string,
  beforeTransition: (transition: ToolReceiptTransition) => void = () => {},
) {
  const { services } = startCanvasServices(database, folder);
  const projectWorkspaces = services.projectWorkspaceQueries;
  // The hook runs before the inherited method, so if it throws or kills the process, that
  // transition is not written and the receipt keeps its former phase. The handler and the runtime
  // get this same object, so the transitions of both reach the hook.
  const receipts = new (class extends ToolReceiptSQLite {
    override transition(transition: ToolReceiptTransition) {
      beforeTransition(transition);
      return super.transition(transition);
    }
  })(database);
  const adapter = createProjectFileCommitAdapter(projectWorkspaces, services.conversationCopy);
  const handler = createProjectFileCommitEffectHandler(projectWorkspaces, receipts);
  const registry = new HostCapabilityPackageRegistry().register({
    id: 'project.file-commit',
    version: '1',
    adapters: [adapter],
    effectHandlers: [handler],
    definitions: [projectFileEditCommitToolDefinition, projectFileWriteCommitToolDefinition],
    bindings: projectFileCommitToolBindings.map(({ capability, modelToolName }) => ({
      capability,
      modelToolName,
      itemId: 'commit',
      specVersion: 1,
      stepKind: 'creative',
      enabled: true,
      normalizeInput: (input) => normalizeProjectFileCommitInput(capability, input),
      createSpec: (sessionId, input) => createProjectFileCommitDurableTaskSpec({ capability, sessionId, input }),
      // The capability is put in front of whatever the caller passes, so an edit and a write build
      // their ids from different arguments even for the same run and call.
      durableTaskId: (...call) => projectFileCommitDurableTaskId(capability, ...call),
      decodeTaskInput: (persisted) => decodeProjectFileCommitDurableTaskInput(capability, persisted),
      executionError: (...failure) => new BoundToolDurableTaskExecutionError(...failure),
    })),
    policy: new LocalToolPolicy([adapter]),
  });
  const runtime = new ToolRuntime({
    catalog: registry.createCatalog(),
    receipts,
    policy: registry.createPolicy(),
    effectBroker: registry.createEffectBroker(),
    // Approval requests return at once, so a test never waits for a person.
    requireApproval() {},
  });
  const port = new DurableTaskSQLitePort(database);
  const scheduler = new DurableTaskScheduler({
    port,
    executors: new Map(
      registry.listBindings().map(({ capability, decodeTaskInput }) => {
        // No error counts as retryable. The runtime and the scheduler both get this same function,
        // so they cannot disagree about whether a failed commit may run again.
        const isRetryable = () => false;
        const executor = runtime.createDurableTaskExecutor(capability, decodeTaskInput, isRetryable);
        return [capability, { ...executor, isRetryable }];
      }),
    ),
  });
  return {
    services,
    adapter,
    handler,
    receipts,
    port,
    /** Notes what is to be written, as a call of the model, and gives the id of its task. */
    async add(capability: ProjectFileCommitCapability, sessionId: string, input: object): Promise<string> {
      // The ids 'run', 'call' and 'step' are fixed, so a second add on the same database uses them
      // again.
      const id = projectFileCommitDurableTaskId(capability, 'run', 'call');
      const task = createDurableTaskRecord(
        id,
        createProjectFileCommitDurableTaskSpec({ capability, sessionId, input }),
      );
      const modelToolName = capability === 'project.file.edit.commit' ? 'edit' : 'write';
      const binding = testBinding(task, 'run', { sessionId, toolCallId: 'call', modelToolName });
      // The order follows the references: the binding names the run, the tool call is made from
      // the binding, and the projection names the step inserted with that call.
      insertAgentRun(database, 'run');
      await port.createBound(task, [binding]);
      insertToolCall(database, 'step', binding);
      port.setProjectedStepId(id, 'commit', 'step');
      return id;
    },
    async run(id: string) {
      // The task has its one step under the item id 'commit', the same id the bindings above use;
      // the assertion relies on that.
      const { attempt, status, output, error } = (await scheduler.run(id)).steps.commit!;
      // Absent values leave no key, so a step without an error compares equal to an object of
      // attempt, status and output alone.
      return { attempt, status, ...(output !== undefined && { output }), ...(error !== undefined && { error }) };
    },
  };
}
