import type { Static, TObject } from '@sinclair/typebox';
import type { AgentTool } from '../../../packages/agent-loop/index.js';
import { defineTool, type ToolDefinition } from './define-tool.js';
import type { PiRunContext } from './pi-run-context.js';
import { checkpointedVevaviMutation, vevaviMutation } from './vevavi-tool-steps.js';

type ChangeTool<Parameters extends TObject, Change> = Omit<ToolDefinition<Parameters>, 'execute' | 'executionMode'> & {
  change: Change;
};

/** Each call is one change of the database. */
export function atomicTool<Parameters extends TObject>(
  context: PiRunContext,
  { change, ...tool }: ChangeTool<Parameters, (args: Static<Parameters>) => object>,
): AgentTool {
  return defineTool({
    ...tool,
    executionMode: 'sequential',
    execute: (toolCallId, input) =>
      vevaviMutation(context, { toolCallId, toolName: tool.name, input }, () => change(input)),
  });
}

/** Each call is one change that may write files too. It settles with its output right before it commits. */
export function checkpointedTool<Parameters extends TObject>(
  context: PiRunContext,
  { change, ...tool }: ChangeTool<Parameters, (args: Static<Parameters>, settle: (output: object) => void) => object>,
): AgentTool {
  return defineTool({
    ...tool,
    executionMode: 'sequential',
    execute: (toolCallId, input) =>
      checkpointedVevaviMutation(context, { toolCallId, toolName: tool.name, input }, (settle) =>
        change(input, settle),
      ),
  });
}
