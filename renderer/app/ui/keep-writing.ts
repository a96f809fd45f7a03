import { isFocusUnclaimed } from './claim-focus.js';
import { hear } from './hear.js';
import { isWritable } from './write-ahead.js';

/** What may stay when something in it goes away. */
const places = 'form, [role="dialog"], [tabindex="-1"], .node-bar, .agent-panel';
const prompt = '.generation-bar :is(textarea, [contenteditable="true"])';

/**
 * Leaves the keys to whoever is writing. A pressed button takes the focus, and some go away with it or are switched off: the
 * next letters would be orders to the canvas, where one of them deletes cards.
 */
export function keepWriting(): void {
  let written: Element | undefined;
  const goOnIn = (place: Element | null | undefined) => {
    const isBack = written && place?.contains(written);
    const field = isBack ? written : (place?.querySelector(prompt) ?? place);
    if (field instanceof HTMLElement) field.focus({ preventScroll: true });
    // Browsers begin before the text.
    if (!isBack && field instanceof HTMLTextAreaElement) field.selectionStart = field.value.length;
  };
  const focusin = ({ target }: FocusEvent) => {
    if (!(target instanceof Element)) return;
    if (isWritable(target)) written = target;
    // Whoever has gone to a card since goes on there.
    else if (!placesAround(target).some((place) => written && place.contains(written))) written = undefined;
  };
  const focusout = ({ target, relatedTarget }: FocusEvent) => {
    if (relatedTarget || !(target instanceof Element)) return;
    const around = placesAround(target);
    // The element is still there when it loses the focus.
    queueMicrotask(() => {
      if (isFocusUnclaimed() && !isUsable(target)) goOnIn(around.find(isUsable));
    });
  };
  hear(document, { focusin, focusout });
  // Lists give the focus back to what had it when they were opened, so it has to be the prompt before the button is told.
  const released = ({ type, target, detail }: MouseEvent) => {
    const isByHand = detail > 0 || type === 'dragend';
    const part = isByHand && target instanceof Element ? target.closest('.generation-bar :is(button, li)') : null;
    const bar = part?.closest('.generation-bar');
    if (bar?.querySelector(prompt)) goOnIn(bar);
  };
  hear(document, { click: released, dragend: released }, { capture: true });
}

function placesAround(element: Element): Element[] {
  const place = element.parentElement?.closest(places);
  return place ? [place, ...placesAround(place)] : [];
}

const isUsable = (element: Element) =>
  element.isConnected && !element.matches(':disabled') && !element.closest('[inert]');
