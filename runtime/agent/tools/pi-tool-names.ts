import type { AgentDefinition } from '../../../shared/agents/agent-definition-registry.js';
import { filterAgentTools } from '../prompt/agent-definition-runtime.js';

/** Names that every agent loop knows. The host brings its own tool for each. */
export const piBuiltinToolNames: readonly string[] = ['read', 'bash', 'edit', 'write', 'grep', 'find', 'ls'];

export const memoryExtensionToolNames: readonly string[] = [
  'memory_add',
  'memory_replace',
  'memory_remove',
  'memory_search',
  'session_search',
  'skill_manage',
];

/** Every tool that a model may ever see, in the order in which it sees them. No other one reaches it. */
export const piCreativeToolNames: readonly string[] = [
  ...piBuiltinToolNames,
  ...memoryExtensionToolNames,
  'shell_exec',
  'vevavi_inspect',
  'vevavi_rename',
  'vevavi_create_node',
  'vevavi_update_nodes',
  'vevavi_fill_node_text',
  'vevavi_delete_nodes',
  'vevavi_restore_nodes',
  'vevavi_set_current_revision',
  'vevavi_connect',
  'vevavi_disconnect',
  'vevavi_move_nodes',
  'vevavi_resize_node',
  'vevavi_layout',
  'material_search',
  'music_search',
  'music_use',
  'asset_catalog_collect',
  'vevavi_asset_project',
  'project_file_publish',
  'custom_skill_intake',
  'skill_script',
  'image_inspect',
  'request_user_interaction',
  'ambrel_cli',
  'browser',
];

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
