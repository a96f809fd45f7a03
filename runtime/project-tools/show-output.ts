import { type AgentTool, textResult } from '../../packages/agent-loop/agent-tool.js';

export type ToolUpdate = Parameters<AgentTool['execute']>[3];

const longestShown = 16_000;

/** Shows what a program prints while it runs; of much, the end. The model reads it when the user stops the program. */
export const showOutput =
  (onUpdate: ToolUpdate) =>
  (output: string): void =>
    onUpdate?.(textResult(output.slice(-longestShown)));
