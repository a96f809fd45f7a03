import { type CSSProperties, type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { cardsOnStage } from '../artifact/place-at-card.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { clearPlace } from './clear-place.js';

/** What it may be wide at most. The narrow one fits beside the tools, with its words in two lines. */
const widths = ['', '230px'];
const toolsOfCanvas = '.bar, .stage__group, .stage-aid, .menu, .popover, .notice';

/** Says something over the canvas that nobody has asked for, and so covers no card while there is room beside them. */
export function StageNotice({
  context,
  said,
  isLate = false,
  mark,
}: {
  context: VevaviContext;
  said: string;
  /** Only if it still holds after a moment. */
  isLate?: boolean;
  mark: ReactNode;
}): ReactNode {
  const notice = useRef<HTMLDivElement>(null);
  const [place, setPlace] = useState<CSSProperties>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: other words need other room.
  useLayoutEffect(() => {
    const clear = placeOnStage(notice.current!, context, widths);
    // The style sheet has the middle there.
    setPlace(clear && { top: clear.y, left: clear.x + clear.width / 2, maxWidth: clear.maxWidth });
  }, [said, context]);
  return (
    <div
      ref={notice}
      className={`notice stage__notice ${isLate ? 'stage__notice--late' : ''}`}
      role="status"
      style={place}
    >
      {mark}
      <p>{said}</p>
    </div>
  );
}

/** Gives what the window says over the canvas such a place, too, whenever it gets another size. */
export function useClearPlace(notices: RefObject<HTMLElement | null>, context: VevaviContext | undefined): void {
  useLayoutEffect(() => {
    const { current: element } = notices;
    if (!element || !context) return;
    const observer = new ResizeObserver(() => {
      if (!element.offsetHeight) return;
      const clear = placeOnStage(element, context, ['']);
      // Drawn anew, they would be seen in the old place first.
      element.style.inset = clear ? `${clear.y}px auto auto ${clear.x}px` : '';
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, [notices, context]);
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
  const tools = [...stage.parentElement!.querySelectorAll(toolsOfCanvas)].flatMap((tool) => {
    const { x, y, width, height } = tool.getBoundingClientRect();
    return notice.contains(tool) ? [] : { x: x - left, y: y - top, width, height };
  });
  return clearPlace(sizes, { stage: board, tools, cards: cardsOnStage(flow, board) });
}
