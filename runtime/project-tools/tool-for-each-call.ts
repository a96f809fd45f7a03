import type { AgentTool } from '../../packages/agent-loop/agent-tool.js';
import type { ToolUpdate } from './show-output.js';

export interface ServedCall {
  toolCallId: string;
  signal?: AbortSignal;
  onUpdate?: ToolUpdate;
}

/**
 * The file tools of the agent loop reach files through operations that are not told whom they serve. So every call gets
 * a tool of its own, whose operations know.
 */
export function toolForEachCall(toolFor: (call: ServedCall) => AgentTool): AgentTool {
  return {
    ...toolFor({ toolCallId: '' }),
    execute: (toolCallId, args, signal, onUpdate, context) =>
      toolFor({ toolCallId, signal, onUpdate }).execute(toolCallId, args, signal, onUpdate, context),
  };
}
