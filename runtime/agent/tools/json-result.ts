import type { AgentToolResult } from '../../../packages/agent-loop/index.js';

/** The model reads the value as JSON; the application finds it in `details`. */
export function jsonResult(value: unknown): AgentToolResult {
  return { content: [{ type: 'text', text: JSON.stringify(value) }], details: value };
}
