import type { AgentTool } from '../../packages/agent-loop/agent-tool.js';

export interface ServedCall {
  toolCallId: string;
  signal?: AbortSignal;
}

/**
 * The file tools of the agent loop reach files through operations that are not told whom they serve. So every call gets
 * a tool of its own, whose operations know.
 */
export function toolForEachCall(toolFor: (call: ServedCall) => AgentTool): AgentTool {
  return {
    ...toolFor({ toolCallId: '' }),
    execute: (toolCallId, args, signal, ...context) =>
      toolFor({ toolCallId, signal }).execute(toolCallId, args, signal, ...context),
  };
}
