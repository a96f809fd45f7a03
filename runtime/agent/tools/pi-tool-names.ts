import type { AgentDefinition } from '../../../shared/agents/agent-definition-registry.js';
import { agentTools, loopTools, memoryTools } from '../../../shared/agents/agent-tools.js';
import { filterAgentTools } from '../prompt/agent-definition-runtime.js';

export const piBuiltinToolNames: readonly string[] = Object.keys(loopTools);
export const memoryExtensionToolNames: readonly string[] = Object.keys(memoryTools);
export const piCreativeToolNames: readonly string[] = Object.keys(agentTools);

/**
 * The names that a session activates. The built-in ones are always among them: the loop offers none for which it has no
 * tool, so a machine without a shell has no `bash`.
 */
export function piToolNames(customTools: readonly { name: string }[], definition?: AgentDefinition): string[] {
  const registered = new Set([
    ...piBuiltinToolNames,
    ...memoryExtensionToolNames,
    ...customTools.map(({ name }) => name),
  ]);
  const active = piCreativeToolNames.filter((name) => registered.has(name)).map((name) => ({ name }));
  const allowed = definition ? filterAgentTools(definition, active, piCreativeToolNames) : active;
  return allowed.map(({ name }) => name);
}
