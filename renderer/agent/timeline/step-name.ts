import { type AgentToolName, agentToolFacts } from '../../../shared/agents/agent-tools.js';
import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import type { Translate } from '../../app/locale/translate.js';

/** What a step does, in the words of the user. Tools that came with a later version keep their own name. */
export function stepName({ toolName }: Pick<AgentActivity, 'toolName'>, t: Translate): string {
  if (!toolName) return t('agent.tool');
  return agentToolFacts(toolName) ? t(`agent.step.${toolName as AgentToolName}`) : toolName;
}

/** The first of these in what went in. It is JSON, but may have been cut. */
const subjectMember = /"(title|path|url|pattern|command|query)":\s*"((?:[^"\\]|\\.)*)"/;

/** What a script only gets ready with: options, places, folders, values and remarks. */
const preparation =
  /^(?:\s+|#.*|(?:(?:set|cd|mkdir|export)\s[^\n;&|]*|\w+=(?:"[^"\n]*"|'[^'\n]*'|\$\([^)\n]*\)|[^\s;&|"'$]*))[ \t]*(?:\n|;|&&))+/;

/** What it was done to: the title of a card, a file, a command. */
export function stepSubject({ input = '' }: Pick<AgentActivity, 'input'>): string | undefined {
  const [, member, written] = subjectMember.exec(input) ?? [];
  if (!written) return undefined;
  const subject: string = JSON.parse(`"${written}"`);
  const said = member === 'command' ? subject.replace(preparation, '') || subject : subject;
  const [line = ''] = said.trim().split('\n');
  // Of a command, what follows its last slash says nothing.
  return (member === 'path' ? line.replace(/^.*[\\/](?=[^\\/]+$)/, '') : line) || undefined;
}

/** The command of a step that was given nothing else but its time: people read it as it is, not as JSON. */
export function commandIn(input: string): string | undefined {
  const [, written] = /^\{\s*"command":\s*("(?:[^"\\]|\\.)*")(?:,\s*"timeout":\s*[\d.]+)?\s*\}$/.exec(input) ?? [];
  return written && JSON.parse(written);
}
