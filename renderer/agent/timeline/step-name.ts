import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import type { Translate } from '../../app/locale/translate.js';

const stepNames: Readonly<Record<string, MessageKey>> = {
  read: 'agent.step.read',
  write: 'agent.step.write',
  edit: 'agent.step.edit',
  ls: 'agent.step.ls',
  find: 'agent.step.find',
  grep: 'agent.step.grep',
  bash: 'agent.step.bash',
  shell_exec: 'agent.step.shell_exec',
  memory_add: 'agent.step.memory_add',
  memory_replace: 'agent.step.memory_replace',
  memory_remove: 'agent.step.memory_remove',
  memory_search: 'agent.step.memory_search',
  session_search: 'agent.step.session_search',
  skill_manage: 'agent.step.skill_manage',
  vevavi_inspect: 'agent.step.vevavi_inspect',
  vevavi_rename: 'agent.step.vevavi_rename',
  vevavi_create_node: 'agent.step.vevavi_create_node',
  vevavi_update_nodes: 'agent.step.vevavi_update_nodes',
  vevavi_fill_node_text: 'agent.step.vevavi_fill_node_text',
  vevavi_delete_nodes: 'agent.step.vevavi_delete_nodes',
  vevavi_restore_nodes: 'agent.step.vevavi_restore_nodes',
  vevavi_set_current_revision: 'agent.step.vevavi_set_current_revision',
  vevavi_connect: 'agent.step.vevavi_connect',
  vevavi_disconnect: 'agent.step.vevavi_disconnect',
  vevavi_move_nodes: 'agent.step.vevavi_move_nodes',
  vevavi_resize_node: 'agent.step.vevavi_resize_node',
  vevavi_layout: 'agent.step.vevavi_layout',
  material_search: 'agent.step.material_search',
  music_search: 'agent.step.music_search',
  music_use: 'agent.step.music_use',
  asset_catalog_collect: 'agent.step.asset_catalog_collect',
  vevavi_asset_project: 'agent.step.vevavi_asset_project',
  project_file_publish: 'agent.step.project_file_publish',
  custom_skill_intake: 'agent.step.custom_skill_intake',
  skill_script: 'agent.step.skill_script',
  image_inspect: 'agent.step.image_inspect',
  ambrel_cli: 'agent.step.ambrel_cli',
  browser: 'agent.step.browser',
};

/** What a step does, in the words of the user. Tools that came with a later version keep their own name. */
export function stepName({ toolName }: Pick<AgentActivity, 'toolName'>, t: Translate): string {
  if (!toolName) return t('agent.tool');
  return Object.hasOwn(stepNames, toolName) ? t(stepNames[toolName]!) : toolName;
}

/** The first of these in what went in. It is JSON, but may have been cut. */
const subjectMember = /"(?:title|path|url|pattern|command|query)":\s*"((?:[^"\\]|\\.)*)"/;

/** What it was done to: the title of a card, a file, a command. */
export function stepSubject({ input = '' }: Pick<AgentActivity, 'input'>): string | undefined {
  const [, written] = subjectMember.exec(input) ?? [];
  if (!written) return undefined;
  const subject: string = JSON.parse(`"${written}"`);
  const [line = ''] = subject.trim().split('\n');
  return line.replace(/^.*[\\/](?=[^\\/]+$)/, '') || undefined;
}
