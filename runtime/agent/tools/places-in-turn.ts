import type { ToolCallContent } from '../../../packages/agent-loop/index.js';
import type { Point, Size } from '../../../shared/contracts/foundation.js';
import type { VevaviNodeData } from '../../../shared/contracts/vevavi.js';
import { resultsInRow } from '../../modules/vevavi/layout/places-in-order.js';
import { estimateVevaviNodeSize, sizeForWholeText } from '../../modules/vevavi/layout/vevavi-node-size.js';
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
      const arrangements = rowLengths.map((length) => rowsOf(cards, length).map((row) => row.map(sizeOf)));
      const found = cards.length > 1 ? services.vevaviNodePlacement.nextInRows(sessionId, arrangements) : [];
      places = new Map(found.map((place, index) => [cards[index]!.id, place]));
    }
    return places.get(toolCallId);
  };
}

/** A note that is given a width shows all of its text from the beginning, so that nobody has to enlarge it. */
export function noteContent(text: string, width?: number): Pick<VevaviNodeData, 'description' | 'width' | 'height'> {
  const description = text.trim();
  return { description, ...(width !== undefined && sizeForWholeText({ title: '', description }, width)) };
}

/** A step that the user has approved may bring sources of its own. */
const isOfNothing = ({ sourceNodeIds, interactionStepId }: ToolCallContent['arguments']) =>
  interactionStepId === undefined && !(Array.isArray(sourceNodeIds) && sourceNodeIds.length > 0);

/** Shorter rows are for a view that is too narrow for the usual ones. */
const rowLengths = [resultsInRow, 3, 2];

/** Cards that name the same row stand in it, others in rows of this length. */
function rowsOf(cards: readonly ToolCallContent[], rowLength: number): ToolCallContent[][] {
  const rows: ToolCallContent[][] = [];
  for (const card of cards) {
    const last = rows.at(-1);
    const { row } = card.arguments;
    const goesOn = last && last[0]!.arguments.row === row && (row !== undefined || last.length < rowLength);
    if (goesOn) last.push(card);
    else rows.push([card]);
  }
  return rows;
}

function sizeOf({ arguments: { text, width } }: ToolCallContent): Size {
  const content =
    typeof text === 'string' && text.trim()
      ? noteContent(text, typeof width === 'number' ? width : undefined)
      : { draft: {} };
  return estimateVevaviNodeSize({ kind: 'instruction', data: { title: '', ...content } });
}
