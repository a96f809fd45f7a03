import type { ToolCallContent } from '../../../packages/agent-loop/index.js';
import type { Point, Rectangle, Size } from '../../../shared/contracts/foundation.js';
import type { VevaviNodeData, VevaviNodeGenerationSpec } from '../../../shared/contracts/vevavi.js';
import type { CanvasCard } from '../../modules/vevavi/layout/canvas-in-sight.js';
import { resultsInRow } from '../../modules/vevavi/layout/places-in-order.js';
import { estimateVevaviNodeSize, sizeForWholeText } from '../../modules/vevavi/layout/vevavi-node-size.js';
import type { PiRunContext } from './pi-run-context.js';

/**
 * Finds the places of cards that an agent makes of nothing, in rows as one reads them: for those of one turn all at once, and
 * for one that comes later in line with what came before. Each alone would go wherever there is room for one.
 */
export class PlacesInTurn {
  readonly #context: Pick<PiRunContext, 'services' | 'sessionId'>;
  readonly #toolName: string;
  #turn: readonly ToolCallContent[] | undefined;
  #places = new Map<string, Point>();
  /** What has come so far, the latest at the end. */
  #line: CanvasCard[] = [];

  constructor(context: Pick<PiRunContext, 'services' | 'sessionId'>, toolName: string) {
    this.#context = context;
    this.#toolName = toolName;
  }

  /** Nothing for a card that has sources, or with which a line begins. */
  find(toolCallId: string, args: ToolCallContent['arguments'], calls: readonly ToolCallContent[] = []) {
    const { services, sessionId } = this.#context;
    if (!isOfNothing(args)) return undefined;
    if (calls !== this.#turn) {
      this.#turn = calls;
      const cards = calls.filter((call) => call.name === this.#toolName && isOfNothing(call.arguments));
      const arrangements = rowLengths.map((length) => rowsOf(cards, length).map((row) => row.map(sizeOf)));
      const found = cards.length > 1 ? services.vevaviNodePlacement.nextInRows(sessionId, arrangements) : [];
      this.#places = new Map(found.map((place, index) => [cards[index]!.id, place]));
      if (found.length > 0) this.#line = [];
    }
    const place =
      this.#places.get(toolCallId) ??
      (isForSeveral(args)
        ? undefined
        : services.vevaviNodePlacement.nextInLine(sessionId, this.#line, sizeOf({ arguments: args })));
    if (!place) this.#line = [];
    return place;
  }

  /** Tells where the card has come, so that the next one follows it. */
  note(args: ToolCallContent['arguments'], { nodeId, frame }: { nodeId?: string; frame?: Rectangle }): void {
    if (!nodeId || !frame || !isOfNothing(args) || this.#line.some(({ id }) => id === nodeId)) return;
    this.#line.push({ id: nodeId, ...frame });
  }
}

/** A note that is given a width shows all of its text from the beginning, so that nobody has to enlarge it. */
export function noteContent(text: string, width?: number): Pick<VevaviNodeData, 'description' | 'width' | 'height'> {
  const description = text.trim();
  return { description, ...(width !== undefined && sizeForWholeText({ title: '', description }, width)) };
}

/** A step that the user has approved may bring sources of its own. */
const isOfNothing = ({ sourceNodeIds, interactionStepId }: ToolCallContent['arguments']) =>
  interactionStepId === undefined && !(Array.isArray(sourceNodeIds) && sourceNodeIds.length > 0);

/** A draft of several pictures needs room for all of them. */
const isForSeveral = ({ generation }: ToolCallContent['arguments']) =>
  Number((generation as VevaviNodeGenerationSpec | undefined)?.parameters?.batch ?? 1) > 1;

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

function sizeOf({ arguments: { text, width } }: Pick<ToolCallContent, 'arguments'>): Size {
  const content =
    typeof text === 'string' && text.trim()
      ? noteContent(text, typeof width === 'number' ? width : undefined)
      : { draft: {} };
  return estimateVevaviNodeSize({ kind: 'instruction', data: { title: '', ...content } });
}
