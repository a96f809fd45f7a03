import type { Static, TObject } from '@sinclair/typebox';
import type { AgentTool } from '../../../packages/agent-loop/index.js';
import { defineTool, type ToolDefinition } from './define-tool.js';
import type { PiRunContext } from './pi-run-context.js';
import { vevaviMutation } from './vevavi-tool-steps.js';

interface CanvasChangeTool<Parameters extends TObject>
  extends Omit<ToolDefinition<Parameters>, 'execute' | 'executionMode'> {
  /** Everything that it does is one unit of work, which also keeps its output. */
  change: (args: Static<Parameters>) => object;
}

/** A tool of which each call changes the canvas once, also when the process ends meanwhile. */
export function canvasChangeTool<Parameters extends TObject>(
  context: PiRunContext,
  { change, ...tool }: CanvasChangeTool<Parameters>,
): AgentTool {
  return defineTool({
    ...tool,
    executionMode: 'sequential',
    execute: (toolCallId, input) =>
      vevaviMutation(context, { toolCallId, toolName: tool.name, input }, () => change(input)),
  });
}
