import { type ReactNode, type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import type { Rectangle } from '../../../shared/contracts/foundation.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { cardsOnStage } from '../artifact/place-at-card.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { seenCards, shownFor } from '../flow/fit-cards.js';
import { leadTo, recognisedCards } from '../flow/way-to-results.js';
import { overlaps } from '../rules/rectangles.js';
import { clearPlace } from './clear-place.js';

/** What it may be wide at most. The narrow one fits beside the tools, with its button below the words. */
const widths = ['', '230px'];
const anyWidth = [''];
const toolsOfCanvas = '.bar, .stage__group, .stage-aid, :is(.menu, .popover, .notice):not([inert])';
/** What the user has called: a prompt or a tool at a card, and the editor of a text. */
const calledPanels = '.generation-bar, .is-clear > .viewer';
/** Soon enough for whoever has just opened one. */
const lookEveryMs = 200;

/** Says something over the canvas that nobody has asked for, and so covers no card while there is room beside them. */
export function StageNotice({
  context,
  said,
  nodeIds,
  isLate = false,
  mark,
}: {
  context: VevaviContext;
  said: string;
  /** The cards to which it leads. */
  nodeIds?: string[];
  /** Only if it still holds after a moment. */
  isLate?: boolean;
  mark: ReactNode;
}): ReactNode {
  const { t } = useLocale();
  const notice = useRef<HTMLDivElement>(null);
  useClearPlace(notice, context, widths);
  useEndOnceSeen(context, nodeIds);
  return (
    <div ref={notice} className={`notice stage__notice ${isLate ? 'stage__notice--late' : ''}`} role="status">
      <p>
        {mark}
        <span>{said}</span>
      </p>
      {nodeIds && (
        <button
          type="button"
          className="btn btn--small btn--line"
          onClick={() => {
            context.view.update({ unseenWork: undefined });
            leadTo(context, nodeIds);
          }}
        >
          {t('agent.run.showResults')}
        </button>
      )}
    </div>
  );
}

/** Nobody needs a way to what they have come to see by themselves. */
function useEndOnceSeen(context: VevaviContext, nodeIds?: string[]): void {
  useEffect(() => {
    const { flow, stage, view } = context;
    if (!nodeIds || !flow || !stage.current) return;
    const { current } = stage;
    const seen = () => seenCards(flow, current, shownFor(flow, nodeIds));
    // An edge may have been in sight before.
    const atFirst = new Set(seen());
    const looks = setInterval(() => {
      if (seen().every((id) => atFirst.has(id)) && !recognisedCards(context, nodeIds).length) return;
      view.update(({ unseenWork }) => (unseenWork?.nodeIds === nodeIds ? { unseenWork: undefined } : {}));
    }, lookEveryMs);
    return () => clearInterval(looks);
  }, [context, nodeIds]);
}

/**
 * Places what is said over the canvas, in the first of these widths that has room. It gives way to what the user opens meanwhile,
 * and to cards on which it would lie when the view has moved.
 */
export function useClearPlace(
  notices: RefObject<HTMLElement | null>,
  context: VevaviContext | undefined,
  widths = anyWidth,
): void {
  useLayoutEffect(() => {
    const { current: element } = notices;
    if (!element || !context) return;
    const place = () => {
      const clear = placeOnStage(element, context, widths);
      // Drawn anew, they would be seen in the old place first.
      element.style.inset = clear ? `${clear.y}px auto auto ${clear.x}px` : '';
      element.style.maxWidth = clear?.maxWidth ?? '';
    };
    const viewNow = () => Object.values(context.flow?.getViewport() ?? {}).join();
    let looks: ReturnType<typeof setInterval>;
    const observer = new ResizeObserver(() => {
      clearInterval(looks);
      if (!element.offsetHeight) return;
      place();
      let placedIn = viewNow();
      let lastView = placedIn;
      // Nothing tells of a panel that opens under them, or goes there with its card.
      looks = setInterval(() => {
        const said = element.getBoundingClientRect();
        const view = viewNow();
        // They would jump about under a view that still moves.
        const hasMoved = view !== placedIn && view === lastView;
        lastView = view;
        if (hasMoved) placedIn = view;
        const under = [...placesOf(document, calledPanels), ...(hasMoved ? cardsInWindow(context) : [])];
        if (under.some((panel) => overlaps(said, panel))) place();
      }, lookEveryMs);
    });
    observer.observe(element);
    return () => {
      clearInterval(looks);
      observer.disconnect();
    };
  }, [notices, context, widths]);
}

function placeOnStage(notice: HTMLElement, { flow, stage: { current: stage } }: VevaviContext, widths: string[]) {
  // The material library covers all cards.
  if (!flow || !stage?.clientWidth || stage.querySelector('.is-covered')) return undefined;
  const board = { width: stage.clientWidth, height: stage.clientHeight };
  const { maxWidth: before } = notice.style;
  const sizes = widths.map((maxWidth) => {
    notice.style.maxWidth = maxWidth;
    return { maxWidth, width: notice.offsetWidth, height: notice.offsetHeight };
  });
  notice.style.maxWidth = before;
  const { left, top } = stage.getBoundingClientRect();
  // What the window says lies beside the stage in the page.
  const taken = [...placesOf(stage.parentElement!, toolsOfCanvas, notice), ...placesOf(document, calledPanels)];
  const tools = taken.map(({ x, y, width, height }) => ({ x: x - left, y: y - top, width, height }));
  return clearPlace(sizes, { stage: board, tools, cards: cardsOnStage(flow, board) });
}

function cardsInWindow({ flow, stage: { current: stage } }: VevaviContext): Rectangle[] {
  if (!flow || !stage) return [];
  const { left, top } = stage.getBoundingClientRect();
  const cards = cardsOnStage(flow, { width: stage.clientWidth, height: stage.clientHeight });
  return cards.map((card) => ({ ...card, x: card.x + left, y: card.y + top }));
}

const placesOf = (within: ParentNode, selector: string, except?: Element): DOMRect[] =>
  [...within.querySelectorAll(selector)].flatMap((part) =>
    except?.contains(part) ? [] : part.getBoundingClientRect(),
  );
