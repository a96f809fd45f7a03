import { type AgentToolName, agentToolFacts, agentTools } from '../../shared/agents/agent-tools.js';
import type { WorkspaceCapabilities } from '../../shared/contracts/workspace.js';

type ToolDescription = WorkspaceCapabilities['tools'][number];

/** The tools that are listed last, in this order; all others come as the model sees them. */
const last: readonly string[] = [
  'skill_script',
  'shell_exec',
  'asset_catalog_collect',
  'vevavi_asset_project',
  'image_inspect',
  'project_file_publish',
  'ambrel_cli',
  'browser',
] satisfies AgentToolName[];

/** The tools of the agent as users read of them, in the order in which they are listed. */
export const agentToolDescriptions: readonly ToolDescription[] = Object.keys(agentTools)
  .sort((left, right) => last.indexOf(left) - last.indexOf(right))
  .flatMap((name) => {
    const { settings } = agentToolFacts(name)!;
    if (!settings) return [];
    const { description, capability = `ambrel.${name}`, category = 'Vevavi Tools', approval = 'none' } = settings;
    return [{ capability, name, description, category, approval, provider: 'Ambrel Desktop', enabled: true }];
  });

/** Lists the tools. Those that cannot run on this machine come with the reason. */
export function listAgentTools(missing: Readonly<Record<string, string | undefined>>): ToolDescription[] {
  return agentToolDescriptions.map((tool) => {
    const unavailableReason = missing[tool.name];
    return unavailableReason === undefined ? tool : { ...tool, enabled: false, unavailableReason };
  });
}
