import { agentToolFacts, texts } from '../../../shared/agents/agent-tools.js';
import { isRecord } from '../../../shared/values/is-record.js';

/** The cards that the canvas marks while the call runs. */
export function vevaviToolWorkNodeIds(
  { nodeWork }: { nodeWork?: { targetNodeId: string } },
  toolName: string,
  args: unknown,
): string[] {
  const given = isRecord(args) ? args : {};
  const [target] = texts([given.targetNodeId, nodeWork?.targetNodeId]);
  const call = { args: given, target: target === undefined ? [] : [target] };
  return unique(agentToolFacts(toolName)?.cards?.(call) ?? []);
}

/** The cards that a result names. */
export function vevaviToolResultNodeIds(result: unknown): string[] {
  const whole = isRecord(result) ? result : {};
  const details = isRecord(whole.details) ? whole.details : {};
  return unique(
    [whole, details].flatMap(({ nodeId, nodeIds, movedNodeIds }) => [
      ...texts([nodeId]),
      ...texts(nodeIds),
      ...texts(movedNodeIds),
    ]),
  );
}

const unique = (ids: readonly string[]) => [...new Set(ids)];
