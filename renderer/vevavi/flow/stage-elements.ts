import type { Point } from '../../../shared/contracts/foundation.js';

const nodeSelector = '.react-flow__node';

/** The part of the window that shows the canvas. */
export function stageElement(): HTMLElement | undefined {
  return document.querySelector<HTMLElement>('.vevavi-flow') ?? undefined;
}

/** Where the user writes what is to be made on the card, while its bar shows. */
export function promptElement(nodeId: string): HTMLElement | undefined {
  const bar = `.node-bar[data-id~="${CSS.escape(nodeId)}"]`;
  const fields = ':is([contenteditable], .tool-bar__text)';
  return document.querySelector<HTMLElement>(`${bar} .generation-bar ${fields}`) ?? undefined;
}

/** The words of a closed prompt at its marked card, unless there was only room for their button. */
export function promptLine(nodeId: string): HTMLElement | undefined {
  const bar = `.node-bar[data-id~="${CSS.escape(nodeId)}"]:not(.is-folded)`;
  return document.querySelector<HTMLElement>(`${bar} .folded-prompt > .cut`) ?? undefined;
}

/** The topmost card at the point; where something else lies above, the first one whose rectangle holds it. */
export function nodeIdAtPoint({ x, y }: Point, accepts: (nodeId: string) => boolean = () => true): string | undefined {
  const accepted = (element: Element | null | undefined) => {
    const id = (element as HTMLElement | null | undefined)?.dataset.id;
    return id !== undefined && accepts(id) ? id : undefined;
  };
  const top = accepted(document.elementFromPoint(x, y)?.closest(nodeSelector));
  if (top) return top;
  for (const element of document.querySelectorAll(nodeSelector)) {
    const { left, right, top: upper, bottom } = element.getBoundingClientRect();
    const id = x >= left && x <= right && y >= upper && y <= bottom ? accepted(element) : undefined;
    if (id) return id;
  }
  return undefined;
}
