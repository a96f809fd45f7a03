import type { WorkspaceCapabilities } from '../../../shared/contracts/workspace.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import type { Translate } from '../../app/locale/translate.js';

type Tool = WorkspaceCapabilities['tools'][number];

export function toolCategory({ capability }: Tool): 'agent' | 'vevavi' | 'web' {
  if (capability === 'ambrel.browser') return 'web';
  return /^(?:agent\.|system\.shell\.|skill\.script\.execute$)/.test(capability) ? 'agent' : 'vevavi';
}

const capabilityToolDescriptions = new Map<string, MessageKey>([
  ['system.shell.exec', 'capability.tools.description.projectShell'],
  ['system.shell.exec.elevated', 'capability.tools.description.shellExec'],
  ['skill.script.execute', 'capability.tools.description.skillScript'],
  ['ambrel.vevavi_inspect', 'capability.tools.description.vevaviInspect'],
  ['ambrel.vevavi_rename', 'capability.tools.description.vevaviRename'],
  ['ambrel.vevavi_create_node', 'capability.tools.description.vevaviCreateNode'],
  ['ambrel.vevavi_update_nodes', 'capability.tools.description.vevaviUpdateNodes'],
  ['ambrel.vevavi_delete_nodes', 'capability.tools.description.vevaviDeleteNodes'],
  ['ambrel.vevavi_restore_nodes', 'capability.tools.description.vevaviRestoreNodes'],
  ['ambrel.vevavi_set_current_revision', 'capability.tools.description.vevaviSetCurrentRevision'],
  ['ambrel.vevavi_connect', 'capability.tools.description.vevaviConnect'],
  ['ambrel.vevavi_disconnect', 'capability.tools.description.vevaviDisconnect'],
  ['ambrel.vevavi_move_nodes', 'capability.tools.description.vevaviMoveNodes'],
  ['ambrel.vevavi_resize_node', 'capability.tools.description.vevaviResizeNode'],
  ['ambrel.vevavi_layout', 'capability.tools.description.vevaviLayout'],
  ['ambrel.vevavi_asset_project', 'capability.tools.description.vevaviAssetProject'],
  ['ambrel.material_search', 'capability.tools.description.materialSearch'],
  ['ambrel.asset_catalog_collect', 'capability.tools.description.assetCatalogCollect'],
  ['ambrel.image_inspect', 'capability.tools.description.imageInspect'],
  ['ambrel.project_file_publish', 'capability.tools.description.projectFilePublish'],
  ['ambrel.ambrel_cli', 'capability.tools.description.ambrelCli'],
  ['ambrel.browser', 'capability.tools.description.browser'],
]);

/** What the tool does, in the user's language where it is known here. */
export function toolDescription({ capability, name, description }: Tool, t: Translate): string {
  if (capability.startsWith('agent.')) return t('capability.tools.description.builtin', { name });
  const key = capabilityToolDescriptions.get(capability);
  return key ? t(key) : description;
}
