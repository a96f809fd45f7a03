import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { parseJson } from '../../../shared/values/parse-json.js';

/** The arguments with the words of each tool that changes what the agent remembers. */
const tellingArguments: Readonly<Record<string, readonly string[]>> = {
  memory_add: ['content', 'failure_reason'],
  memory_replace: ['content'],
  memory_remove: ['old_text'],
  skill_manage: ['name', 'description', 'scope', 'section', 'content'],
};

/**
 * What the agent has remembered or forgotten with this step. It steers conversations to come, so the user finds it in this one
 * without opening anything.
 */
export function rememberedWords({ kind, status, toolName = '', input = '' }: AgentActivity): string | undefined {
  if (kind !== 'tool' || status !== 'completed' || !Object.hasOwn(tellingArguments, toolName)) return undefined;
  const args = parseJson(input);
  if (!isRecord(args)) return input;
  if (toolName === 'skill_manage' && args.action === 'view') return undefined;
  // A step that the user was asked about has the words of the question.
  const names = ['words', ...(tellingArguments[toolName] ?? [])];
  return names
    .map((name) => args[name])
    .filter(Boolean)
    .join('\n');
}
