import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import type { TaskScope } from '../kernel/task-scope.js';
import { DurableTaskSQLitePort } from '../modules/durable-task/durable-task-sqlite-port.js';
import type { VevaviAgentContextService } from '../modules/vevavi-agent/vevavi-agent-context-service.js';
import type { Services } from '../store/store-services.js';
import {
  createProjectFileCommitAdapter,
  createProjectFileCommitEffectHandler,
  projectFileEditCommitToolDefinition,
  projectFileWriteCommitToolDefinition,
} from '../tool-adapters/project-file-commit-adapter.js';
import { createVevaviInspectAdapter, vevaviInspectToolDefinition } from '../tool-adapters/vevavi-inspect-adapter.js';
import { type HostCapabilityPackage, HostCapabilityPackageRegistry } from '../tool-runtime/capability-package.js';
import { LocalToolPolicy } from '../tool-runtime/local-tool-policy.js';
import { ToolReceiptSQLite } from '../tool-runtime/receipt-sqlite.js';
import type { ToolDefinition } from '../tool-runtime/tool-adapter.js';
import { ToolRuntime } from '../tool-runtime/tool-runtime.js';
import type { TaskCoordinatorServices } from './bound-task-projection.js';
import { createBoundToolDescriptors } from './bound-tool-descriptors.js';
import { DurableTaskRuntimeCoordinator } from './durable-task-runtime-coordinator.js';

export interface RuntimeToolCompositionOptions {
  /** Stays open. */
  database: SQLiteConnection;
  services: TaskCoordinatorServices &
    Services<'vevaviDocumentIdentity' | 'projectWorkspaceQueries'> & {
      vevaviAgentContext: Pick<VevaviAgentContextService, 'inspect'>;
    };
  /** Of the runtime: tools stop with it. */
  scope: TaskScope;
  environment?: Readonly<Record<string, string | undefined>>;
}

export interface RuntimeToolComposition {
  durableTaskPort: DurableTaskSQLitePort;
  toolReceipts: ToolReceiptSQLite;
  toolRuntime: ToolRuntime;
  durableTaskCoordinator: DurableTaskRuntimeCoordinator;
  close(): void;
}

/** Builds the durable tools and what runs them. Only once per workspace: it takes over what an earlier process ran. */
export function createRuntimeToolComposition({
  database,
  services,
  scope,
  environment = process.env,
}: RuntimeToolCompositionOptions): RuntimeToolComposition {
  const { conversationCopy: copy, vevaviDocumentIdentity, vevaviAgentContext, projectWorkspaceQueries } = services;
  const durableTaskPort = new DurableTaskSQLitePort(database);
  // Before any task runs. Or each start would wait for the leases of the process before it.
  durableTaskPort.expireLeases();
  const toolReceipts = new ToolReceiptSQLite(database);

  const vevaviInspect = createVevaviInspectAdapter(vevaviAgentContext, copy);
  const projectFileCommit = createProjectFileCommitAdapter(projectWorkspaceQueries, copy);
  const policy = new LocalToolPolicy({
    policyVersion: 'ambrel.local-tool-policy.v2',
    adapters: [vevaviInspect, projectFileCommit],
  });
  const descriptors = createBoundToolDescriptors({
    resolveVevaviId: (id) => vevaviDocumentIdentity.resolveVevaviId(id),
    copy,
    environment,
  });
  const createPackage = (
    id: string,
    definitions: readonly ToolDefinition[],
    members: Pick<HostCapabilityPackage, 'adapters' | 'effectHandlers'>,
  ): HostCapabilityPackage => ({
    id,
    version: '1',
    definitions,
    policy,
    ...members,
    bindings: descriptors.filter(({ capability }) => definitions.some(({ spec }) => spec.capability === capability)),
  });
  const registry = new HostCapabilityPackageRegistry()
    .register(
      createPackage('vevavi.host-tools', [vevaviInspectToolDefinition], {
        adapters: [vevaviInspect],
        effectHandlers: [],
      }),
    )
    .register(
      createPackage(
        'project.file-commit',
        [projectFileEditCommitToolDefinition, projectFileWriteCommitToolDefinition],
        {
          adapters: [projectFileCommit],
          effectHandlers: [createProjectFileCommitEffectHandler(projectWorkspaceQueries, toolReceipts)],
        },
      ),
    );

  const toolRuntime = new ToolRuntime({
    catalog: registry.createCatalog(),
    receipts: toolReceipts,
    policy: registry.createPolicy(),
    effectBroker: registry.createEffectBroker(),
  });
  const durableTaskCoordinator = new DurableTaskRuntimeCoordinator({
    services,
    durableTasks: durableTaskPort,
    toolRuntime,
    scope,
    tools: registry.listBindings(),
  });
  return {
    durableTaskPort,
    toolReceipts,
    toolRuntime,
    durableTaskCoordinator,
    close() {
      try {
        toolReceipts.close();
      } finally {
        durableTaskPort.close();
      }
    },
  };
}
