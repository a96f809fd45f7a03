import { messageOf } from '../../../shared/values/message-of.js';
import { tellPages } from '../approvals/tell-pages.js';
import type { PiRunContext } from './pi-run-context.js';
import type { VevaviStep } from './vevavi-tool-steps.js';

/**
 * Delivers files that become cards, which takes more than one transaction. `settle` is called with what the model
 * hears, within the change that makes the cards: a call that is repeated after a crash makes no second ones.
 */
export async function deliverOnce(
  context: PiRunContext,
  step: VevaviStep,
  deliver: (settle: (answer: object) => void) => Promise<object>,
): Promise<unknown> {
  const { agentToolCallLifecycle: calls, agentToolCallReads } = context.services;
  const { step: call, reused, output } = calls.beginAgentToolCall(context.runId, { ...step, kind: 'vevavi_mutation' });
  if (reused) return output;
  let placed: object | undefined;
  try {
    return await deliver((answer) => {
      calls.completeAgentToolCall(call.id, answer);
      placed = answer;
    });
  } catch (error) {
    if (!placed || agentToolCallReads.get(call.id)?.status !== 'completed') {
      calls.failAgentToolCall(call.id, messageOf(error));
      throw error;
    }
    // The card is there. A model that hears of a failure makes a second one.
    console.error(`[Agent Runtime] ${step.toolName} has made its card, but its copy in the project is to come`, error);
    return placed;
  } finally {
    tellPages(() => context.notifySnapshot());
  }
}
