/*
 * Sorts a tool into a category by its capability string and picks its description, preferring the
 * shared facts for its name.
 */
import { agentToolFacts } from '../../../shared/agents/agent-tools.js';
import type { WorkspaceCapabilities } from '../../../shared/contracts/workspace.js';
import type { AppLocale } from '../../../shared/copy/locale.js';

type Tool = WorkspaceCapabilities['tools'][number];

export function toolCategory({ capability }: Tool): 'agent' | 'vevavi' | 'web' {
  if (capability === 'ambrel.browser') return 'web';
  // The `$` belongs to the last alternative only: `agent.` and `system.shell.` match as prefixes,
  // `skill.script.execute` as a whole.
  return /^(?:agent\.|system\.shell\.|skill\.script\.execute$)/.test(capability) ? 'agent' : 'vevavi';
}

/** What the tool does, in the user's language where it is known here. */
export function toolDescription({ name, description }: Tool, locale: AppLocale): string {
  return agentToolFacts(name)?.settings?.texts[locale === 'zh-CN' ? 0 : 1] ?? description;
}
