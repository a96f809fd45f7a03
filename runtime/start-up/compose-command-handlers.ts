/*
 * Joins the command handlers into one dispatcher and builds the handler of queries, both from
 * parts composed earlier. Handlers of the agent come ready from the engine, while those for the
 * workspace, conversations, cards and components are made here around the same store and
 * publisher. Card commands share the agent's run coordinator and task coordinator, so work started
 * from a card and by the agent is known in one place.
 */
import { missingBrowserReason } from '../browser/start-agent-browser.js';
import { listAgentTools } from '../commands/agent-tool-descriptions.js';
import { createComponentCommandHandler } from '../commands/component-command-handler.js';
import { createConversationCommandHandler } from '../commands/conversation-command-handler.js';
import {
  createDirectGenerationCommandHandler,
  fetchInterruptedResults,
} from '../commands/direct-generation-command-handler.js';
import { createImageTransformCommandHandler } from '../commands/image-transform-command-handler.js';
import { handlersOfAll } from '../commands/runtime-command-dispatch.js';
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
) {
  const { publisher, projectShell, tools } = parts;
  // Both are called without the publisher, so they must not rely on `this`.
  const { notifySnapshot, notifyWorkspaceSnapshot } = publisher;
  const { services } = parts.workspace.store;
  const { runs, executePiRun, ensureSessionModel, resolveModel, approvals, handlers } = engine;
  const cardRuns = { services, runs, notifySnapshot, capabilityRuntime: tools.durableTaskCoordinator };
  // Extends `cardRuns` with what paid work needs, approvals and the CLI. The fetch of interrupted
  // results after a sign-in takes this same object.
  const generation = { ...cardRuns, approvalRuntime: approvals, ambrelCli: parts.ambrelCli };
  return handlersOfAll([
    createWorkspaceCommandHandler({ services, publisher, projectShell, ensureSessionModel }),
    createConversationCommandHandler({ services, resolveModel, ensureSessionModel, notifyWorkspaceSnapshot }),
    createVevaviCommandHandler({
      services,
      executePiRun,
      defaultModelId: parts.credentials.tovinModel,
      notifyWorkspaceSnapshot,
    }),
    createImageTransformCommandHandler({ ...cardRuns, hearCanvasChanges: parts.workspace.hearCanvasChanges }),
    createDirectGenerationCommandHandler(generation),
    handlers.agent,
    handlers.approval,
    handlers.lifecycle,
    createComponentCommandHandler({
      artifactRoot: parts.launch.artifactRoot,
      publisher,
      componentUpdates: parts.componentUpdates,
      skills: parts.skills,
      musicPackageForSession: parts.musicPackageForSession,
      // A falsy answer of `learnAccount` skips only the fetch, and the catalog is still refreshed.
      // If it rejects, neither happens and the command fails.
      async triggerModelCatalogRefresh() {
        // Somebody has signed in. What they have paid for must be known before the catalog, which may take long.
        if (await parts.authTokenClient.learnAccount()) fetchInterruptedResults(generation);
        await lifecycle.triggerModelCatalogRefresh();
      },
    }),
  ]);
}

export function composeQueryHandler(parts: RuntimeParts): HandleQuery {
  const { migrationReport, store } = parts.workspace;
  const { services } = store;
  return createRuntimeQueryHandler({
    migrationReport,
    services,
    workspaceCapabilities: createWorkspaceCapabilities({
      services,
      projectShell: parts.projectShell,
      skills: parts.skills,
      models: parts.models,
      // Evaluated at each listing, so the reason for a missing browser is looked up anew and not
      // kept from the start.
      listTools: () => listAgentTools(missingPrograms(parts.hostRuntimes)),
    }),
  });
}

/** Why some tools cannot run on this machine, by their names. */
function missingPrograms(hostRuntimes: HostRuntimes): Record<string, string | undefined> {
  const shell = hostRuntimes.shell();
  // Every tool the shell cannot serve gets the same reason. With names `a` and `b` and reason `r`
  // the result is `{ a: r, b: r, browser: … }`.
  const withoutShell = toolNamesWithoutPrograms(shell).map((name) => [name, shell.unavailableReason]);
  // `browser` comes last and so wins over an entry of that name. Its value may be `undefined`, so
  // readers must test the value and not whether the key exists.
  return { ...Object.fromEntries(withoutShell), browser: missingBrowserReason() };
}
