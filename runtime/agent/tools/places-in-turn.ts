import type { ToolCallContent } from '../../../packages/agent-loop/index.js';
import type { Point } from '../../../shared/contracts/foundation.js';
import { estimateVevaviNodeSize } from '../../modules/vevavi/layout/vevavi-node-size.js';
import type { PiRunContext } from './pi-run-context.js';

/**
 * Finds the places of cards that one turn makes of nothing, all at once: they come in rows, as one reads them. Each alone
 * would go wherever there is room for one.
 */
export function placesInTurn({ services, sessionId }: Pick<PiRunContext, 'services' | 'sessionId'>, toolName: string) {
  let turn: readonly ToolCallContent[] | undefined;
  let places = new Map<string, Point>();
  return (toolCallId: string, calls: readonly ToolCallContent[] = []): Point | undefined => {
    if (calls !== turn) {
      turn = calls;
      const cards = calls.filter(({ name, arguments: args }) => name === toolName && isOfNothing(args));
      const found =
        cards.length > 1
          ? services.vevaviNodePlacement.nextForResults(sessionId, cards.map(sizeOf), { sourceNodeIds: [] })
          : [];
      places = new Map(found.map((place, index) => [cards[index]!.id, place]));
    }
    return places.get(toolCallId);
  };
}

/** A step that the user has approved may bring sources of its own. */
const isOfNothing = ({ sourceNodeIds, interactionStepId }: ToolCallContent['arguments']) =>
  interactionStepId === undefined && !(Array.isArray(sourceNodeIds) && sourceNodeIds.length > 0);

function sizeOf({ arguments: { text } }: ToolCallContent) {
  const content = typeof text === 'string' && text.trim() ? { description: text.trim() } : { draft: {} };
  return estimateVevaviNodeSize({ kind: 'instruction', data: { title: '', ...content } });
}
