import {
  modelVisibleToolFailure,
  readRawToolCalls,
  rewriteToolTurn,
  sequenceVevaviToolBatch,
  serializeToolTurn,
  type VisibleToolTurn,
  visibleToolTurn,
} from './agent-tool-turn.js';
import type { OrderedAgentToolBatchGate } from './ordered-agent-tool-batch-gate.js';

/** A tool of a model pipeline: it hears of its input before it is called. */
export interface GatedTool {
  onInputAvailable?(call: { toolCallId: string; input: unknown }): unknown;
  execute?(input: unknown, call: { toolCallId: string; signal?: AbortSignal }): unknown;
}

/**
 * Leaves of each turn what may run, before any tool hears of it. Meant for a model pipeline that calls the tools of a turn
 * side by side; the agent's own loop calls one after the other.
 */
export function createAgentToolBatchMiddleware(
  gate: OrderedAgentToolBatchGate,
  onVisibleToolTurn?: (turn: VisibleToolTurn) => Promise<void>,
) {
  return {
    async wrapGenerate<Response extends { content: unknown[] }>(generate: () => Promise<Response>): Promise<Response> {
      const response = await generate();
      const calls = readRawToolCalls(response.content);
      const content =
        calls.length > 1
          ? rewriteToolTurn(response.content, sequenceVevaviToolBatch(calls) ?? serializeToolTurn(calls))
          : response.content;
      gate.capture(content);
      const turn = visibleToolTurn(content);
      if (turn) await onVisibleToolTurn?.(turn);
      return content === response.content ? response : { ...response, content };
    },
  };
}

/** Wraps tools, by name, so that they wait at the gate for their turn. */
export function wrapToolsWithAgentToolBatchGate<Tool extends GatedTool>(
  tools: ReadonlyMap<string, Tool>,
  gate: OrderedAgentToolBatchGate,
): Map<string, Tool> {
  return new Map(Array.from(tools, ([name, tool]) => [name, wrapTool(name, tool, gate)]));
}

function wrapTool<Tool extends GatedTool>(toolName: string, tool: Tool, gate: OrderedAgentToolBatchGate): Tool {
  const gated: GatedTool = {
    async onInputAvailable(call) {
      await tool.onInputAvailable?.(call);
      await gate.registerInput(call.toolCallId, toolName, call.input);
    },
  };
  if (tool.execute) {
    gated.execute = async (input, call) => {
      const { toolCallId, signal } = call;
      try {
        const admission = await gate.beforeExecute({ toolCallId, toolName, input, ...(signal && { signal }) });
        if (admission.batched && admission.replayed) return admission.output;
        const output = await tool.execute!(input, call);
        gate.complete(toolCallId, toolName, output);
        return output;
      } catch (error) {
        const failure = modelVisibleToolFailure(error);
        throw gate.fail(toolCallId, toolName, failure) ?? failure;
      }
    };
  }
  return { ...tool, ...gated };
}
