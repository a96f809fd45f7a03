import type { RuntimeCommandHandler } from '../commands/runtime-command-dispatch.js';
import type { HandleQuery } from '../commands/runtime-query-handler.js';
import type { AgentEngine, RuntimeParts } from './compose-agent-engine.js';
import type { RuntimeLifecycleCoordinator } from './runtime-lifecycle-coordinator.js';

/** Each command goes to the first of them that knows it. */
export function composeCommandHandlers(
  { publisher }: RuntimeParts,
  _engine: AgentEngine,
  _lifecycle: Pick<RuntimeLifecycleCoordinator, 'triggerModelCatalogRefresh'>,
): RuntimeCommandHandler[] {
  return [
    async ({ type }) => (type === 'bootstrap' ? { handled: true, value: publisher.snapshot() } : { handled: false }),
  ];
}

export function composeQueryHandler({ workspace }: RuntimeParts, _engine: AgentEngine): HandleQuery {
  return async ({ type }) => {
    if (type === 'runtime.migration.report') return workspace.migrationReport;
    throw new Error(`Agent Runtime does not support query: ${type}`);
  };
}
