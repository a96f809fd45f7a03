import type { AgentToolResult } from '../../../packages/agent-loop/index.js';
import type { ToolLoopCallDefinition } from '../../modules/agent-execution/application/agent-tool-call-lifecycle-service.js';
import type { Services } from '../../store/store-services.js';
import type { ModelToolInvocation } from '../../tool-runtime/bound-tool.js';
import { tellPages } from '../approvals/tell-pages.js';
import { jsonResult } from './json-result.js';
import type { PiRunContext } from './pi-run-context.js';

export type VevaviStep = Omit<ToolLoopCallDefinition, 'kind' | 'maxAttempts'>;

interface StepContext extends Pick<PiRunContext, 'runId' | 'begunAt' | 'knownCards' | 'notifySnapshot'> {
  services: Services<'agentToolCallLifecycle' | 'agentToolCallReads' | 'vevaviRevisions'>;
}

/** A change of the canvas: rows, files and the record of the call are there together, or not at all. */
export function vevaviMutation(context: StepContext, step: VevaviStep, effect: () => object): AgentToolResult {
  const { agentToolCallLifecycle } = context.services;
  return actOnce(context, step, effect, (definition, watched) =>
    agentToolCallLifecycle.executeAtomicToolLoopStep(context.runId, definition, watched),
  );
}

/** Runs an effect that commits more than once, so that no single transaction can hold it and the record of the call. */
export function checkpointedVevaviMutation(
  context: StepContext,
  step: VevaviStep,
  effect: () => object,
): AgentToolResult {
  const { agentToolCallLifecycle } = context.services;
  return actOnce(context, step, effect, (definition, watched) =>
    agentToolCallLifecycle.executeCheckpointedToolLoopStep(context.runId, definition, watched),
  );
}

/** Runs the tool as a durable task. */
export async function executePiHostCapability(
  context: Pick<PiRunContext, 'capabilityRuntime' | 'runId' | 'sessionId' | 'signal'>,
  call: Omit<ModelToolInvocation, 'agentRunId' | 'sessionId'>,
): Promise<AgentToolResult> {
  const { capabilityRuntime, runId, sessionId } = context;
  const signal = call.signal ?? context.signal;
  signal?.throwIfAborted();
  return jsonResult(
    await capabilityRuntime.executeModelTool({ agentRunId: runId, sessionId, ...call, ...(signal && { signal }) }),
  );
}

/**
 * Gives the output of a change that is committed, whatever fails afterwards: a model that hears of a failure makes the
 * change a second time.
 */
function actOnce(
  context: StepContext,
  step: VevaviStep,
  effect: () => object,
  execute: (definition: ToolLoopCallDefinition, effect: () => object) => unknown,
): AgentToolResult {
  const { services, runId } = context;
  let hasBegun = false;
  const watched = () => {
    hasBegun = true;
    return services.vevaviRevisions.asAgent(effect, context.begunAt);
  };
  let output: unknown;
  try {
    output = context.knownCards.noteOwnChange(() => execute({ ...step, kind: 'vevavi_mutation' }, watched));
  } catch (error) {
    const stored = hasBegun ? services.agentToolCallReads.findByToolCall(runId, step.toolCallId) : undefined;
    if (stored?.status !== 'completed') throw error;
    console.error(`[Agent Runtime] ${step.toolName} is done, but not everybody could be told`, error);
    output = stored.output;
  }
  tellPages(() => context.notifySnapshot());
  return jsonResult(output);
}
