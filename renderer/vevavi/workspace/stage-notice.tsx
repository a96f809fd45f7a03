import { type CSSProperties, type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { cardsOnStage } from '../artifact/place-at-card.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { clearPlace } from './clear-place.js';

/** What it may be wide at most. The narrow one fits beside the tools, with its words in two lines. */
const widths = ['', '230px'];
const toolsOfCanvas = '.bar, .stage__group, .stage-aid, .menu, .popover';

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
  useLayoutEffect(() => setPlace(placeOnStage(notice.current!, context)), [said, context]);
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

function placeOnStage(
  notice: HTMLElement,
  { flow, stage: { current: stage } }: VevaviContext,
): CSSProperties | undefined {
  if (!flow || !stage?.clientWidth) return undefined;
  const board = { width: stage.clientWidth, height: stage.clientHeight };
  const { maxWidth: before } = notice.style;
  const sizes = widths.map((maxWidth) => {
    notice.style.maxWidth = maxWidth;
    return { maxWidth, width: notice.offsetWidth, height: notice.offsetHeight };
  });
  notice.style.maxWidth = before;
  const { left, top } = stage.getBoundingClientRect();
  const tools = [...stage.querySelectorAll(toolsOfCanvas)].map((tool) => {
    const { x, y, width, height } = tool.getBoundingClientRect();
    return { x: x - left, y: y - top, width, height };
  });
  const place = clearPlace(sizes, { stage: board, tools, cards: cardsOnStage(flow, board) });
  // The style sheet has the middle there.
  return place && { top: place.y, left: place.x + place.width / 2, maxWidth: place.maxWidth };
}
