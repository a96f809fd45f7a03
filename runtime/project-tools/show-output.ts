import { type AgentTool, textResult } from '../../packages/agent-loop/agent-tool.js';

export type ToolUpdate = Parameters<AgentTool['execute']>[3];

const longestShown = 16_000;
const intervalMs = 100;

/**
 * Shows what a program prints while it runs; of much, the end. The model reads it when the user stops the program. Only now
 * and then, because some programs print thousands of pieces a second.
 */
export function showOutput(onUpdate: ToolUpdate): (output: string) => void {
  let latest = '';
  let isDue = false;
  const show = () => {
    isDue = false;
    onUpdate?.(textResult(latest.slice(-longestShown)));
  };
  return (output) => {
    latest = output;
    if (!isDue) setTimeout(show, intervalMs).unref();
    isDue = true;
  };
}
