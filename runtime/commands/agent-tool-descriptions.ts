import type { WorkspaceCapabilities } from '../../shared/contracts/workspace.js';

type ToolDescription = WorkspaceCapabilities['tools'][number];

const provided = { provider: 'Ambrel Desktop', enabled: true } as const;

const fileTools = ['read', 'bash', 'edit', 'write', 'grep', 'find', 'ls'].map(
  (name): ToolDescription => ({
    capability: name === 'bash' ? 'system.shell.exec' : `agent.${name}`,
    name,
    description:
      name === 'bash'
        ? 'Ambrel restricted Project Shell (no network or paths outside the Project)'
        : `Built-in ${name} Tool`,
    category: 'Agent Tools',
    approval: 'none',
    ...provided,
  }),
);

/** A tool for the canvas and its assets, unless it says otherwise. */
const hostTool = (name: string, description: string, other: Partial<ToolDescription> = {}): ToolDescription => ({
  capability: `ambrel.${name}`,
  name,
  description,
  category: 'Vevavi Tools',
  approval: 'none',
  ...provided,
  ...other,
});

/** The tools of the agent as users read of them, in the order in which they are listed. */
export const agentToolDescriptions: readonly ToolDescription[] = [
  ...fileTools,
  hostTool('vevavi_inspect', 'Inspect the current Vevavi'),
  hostTool('vevavi_rename', 'Rename the Vevavi'),
  hostTool('vevavi_create_node', 'Create a Node'),
  hostTool('vevavi_update_nodes', 'Update Nodes'),
  hostTool('vevavi_delete_nodes', 'Move Nodes to the trash'),
  hostTool('vevavi_restore_nodes', 'Restore Nodes'),
  hostTool('vevavi_set_current_revision', 'Switch an asset revision'),
  hostTool('vevavi_connect', 'Connect Nodes'),
  hostTool('vevavi_disconnect', 'Disconnect Nodes'),
  hostTool('vevavi_move_nodes', 'Move Nodes'),
  hostTool('vevavi_resize_node', 'Resize a Node'),
  hostTool('vevavi_layout', 'Arrange the Vevavi layout'),
  hostTool('material_search', 'Search assets'),
  hostTool('music_search', 'Search downloaded music packages'),
  hostTool('music_use', 'Add a music-package track to the Vevavi'),
  hostTool('skill_script', 'Use bundled Node or Python to prepare or run a Skill script', {
    capability: 'skill.script.execute',
    category: 'Agent Tools',
    approval: 'conditional',
  }),
  hostTool('shell_exec', 'Run a local command that requires confirmation', {
    capability: 'system.shell.exec.elevated',
    approval: 'conditional',
  }),
  hostTool('asset_catalog_collect', 'Collect an asset', { approval: 'user' }),
  hostTool('vevavi_asset_project', 'Add an asset to the Vevavi'),
  hostTool('image_inspect', 'Inspect image content (image Assets only)'),
  hostTool('project_file_publish', 'Publish a Project file to the Vevavi'),
  hostTool('ambrel_cli', 'Use Ambrel media capabilities', { approval: 'user' }),
  hostTool('browser', 'Use the browser automation driver to interact with public web pages', {
    category: 'Web interaction',
    approval: 'conditional',
  }),
];

/** Those that cannot run on this machine are listed with the reason. */
export function listAgentTools(missing: Readonly<Record<string, string | undefined>>): ToolDescription[] {
  return agentToolDescriptions.map((tool) => {
    const unavailableReason = missing[tool.name];
    return unavailableReason === undefined ? tool : { ...tool, enabled: false, unavailableReason };
  });
}
