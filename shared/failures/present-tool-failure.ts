import type { AgentFailureRef } from '../contracts/agent-execution.js';
import { isRecord } from '../values/is-record.js';
import { presentAgentError } from './present-agent-error.js';

/** Tools whose failures are worded by programs and web pages, which may say "401" or "quota exceeded" of anything. */
const toolsOfForeignWords: ReadonlySet<string | undefined> = new Set(['bash', 'shell_exec', 'skill_script', 'browser']);

/** `text` is what the model reads of the failure, `error` what our own components know of it. */
export function presentToolFailure(failure: {
  toolName: string | undefined;
  text: string | undefined;
  error?: unknown;
}): AgentFailureRef {
  const { toolName, text, error } = failure;
  if (!toolsOfForeignWords.has(toolName)) return presentAgentError({ error, message: text }, 'tool');
  if (isRecord(error) && typeof error.code === 'string') {
    return presentAgentError({ code: error.code, ...(isRecord(error.details) && { details: error.details }) }, 'tool');
  }
  return presentAgentError(toolName === 'browser' ? undefined : { code: 'command_failed' }, 'tool');
}
