/*
 * Finds the cards that a tool call works on: arguments and target are brought into one shape, and
 * the facts of the tool pick the ids from it.
 */
import { agentToolFacts, texts } from '../../../shared/agents/agent-tools.js';
import { isRecord } from '../../../shared/values/is-record.js';

/** The cards that the canvas marks while the call runs. */
export function vevaviToolWorkNodeIds(
  { nodeWork }: { nodeWork?: { targetNodeId: string } },
  toolName: string,
  args: unknown,
): string[] {
  const given = isRecord(args) ? args : {};
  // The target in the arguments comes first and so wins over that of the run.
  const [target] = texts([given.targetNodeId, nodeWork?.targetNodeId]);
  const call = { args: given, target: target === undefined ? [] : [target] };
  return unique(agentToolFacts(toolName)?.cards?.(call) ?? []);
}

/**
 * A Set keeps the order of first appearance: a, b, a becomes a, b.
 */
const unique = (ids: readonly string[]) => [...new Set(ids)];
