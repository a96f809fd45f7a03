import { missingBrowserReason } from '../browser/start-agent-browser.js';
import { listAgentTools } from '../commands/agent-tool-descriptions.js';
import { createConversationCommandHandler } from '../commands/conversation-command-handler.js';
import { createDirectGenerationCommandHandler } from '../commands/direct-generation-command-handler.js';
import { createImageTransformCommandHandler } from '../commands/image-transform-command-handler.js';
import { createResidualCommandHandler } from '../commands/residual-command-handler.js';
import type { RuntimeCommandHandler } from '../commands/runtime-command-dispatch.js';
import { createRuntimeQueryHandler, type HandleQuery } from '../commands/runtime-query-handler.js';
import { createVevaviCommandHandler } from '../commands/vevavi-command-handler.js';
import { createWorkspaceCapabilities } from '../commands/workspace-capabilities.js';
import { createWorkspaceCommandHandler } from '../commands/workspace-command-handler.js';
import { type HostRuntimes, toolNamesWithoutPrograms } from '../infrastructure/process/host-runtimes.js';
import type { AgentEngine, RuntimeParts } from './compose-agent-engine.js';
import type { RuntimeLifecycleCoordinator } from './runtime-lifecycle-coordinator.js';

/** Each command goes to the first of them that knows it. */
export function composeCommandHandlers(
  parts: RuntimeParts,
  engine: AgentEngine,
  lifecycle: Pick<RuntimeLifecycleCoordinator, 'triggerModelCatalogRefresh'>,
): RuntimeCommandHandler[] {
  const { launch, credentials, workspace, publisher } = parts;
  const { services } = workspace.store;
  return [
    createWorkspaceCommandHandler({ ...parts, ...engine, services }),
    createConversationCommandHandler({ ...publisher, ...engine, services }),
    createVevaviCommandHandler({ ...publisher, ...engine, services, defaultModelId: credentials.tovinModel }),
    createImageTransformCommandHandler({
      ...publisher,
      ...engine,
      services,
      capabilityRuntime: parts.tools.durableTaskCoordinator,
    }),
    createDirectGenerationCommandHandler({
      ...publisher,
      ...engine,
      services,
      approvalRuntime: engine.approvals,
      capabilityRuntime: parts.tools.durableTaskCoordinator,
    }),
    engine.handlers.agent,
    engine.handlers.approval,
    engine.handlers.lifecycle,
    createResidualCommandHandler({
      ...parts,
      services,
      artifactRoot: launch.artifactRoot,
      triggerModelCatalogRefresh: () => lifecycle.triggerModelCatalogRefresh(),
    }),
  ];
}

export function composeQueryHandler(parts: RuntimeParts): HandleQuery {
  const { migrationReport, store } = parts.workspace;
  const { services } = store;
  return createRuntimeQueryHandler({
    migrationReport,
    services,
    workspaceCapabilities: createWorkspaceCapabilities({
      ...parts,
      services,
      listTools: () => listAgentTools(missingPrograms(parts.hostRuntimes)),
    }),
  });
}

/** By the name of each tool that cannot run on this machine, why. */
function missingPrograms(hostRuntimes: HostRuntimes): Record<string, string | undefined> {
  const shell = hostRuntimes.shell();
  const withoutShell = toolNamesWithoutPrograms(shell).map((name) => [name, shell.unavailableReason]);
  return { ...Object.fromEntries(withoutShell), browser: missingBrowserReason() };
}
