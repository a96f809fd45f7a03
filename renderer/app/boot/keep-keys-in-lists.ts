/**
 * The list of a `select` is part of the page, so its keys reach the page too. Escape is to close the list alone, not also the
 * bar or dialog below it, and the canvas has no use for the arrows.
 */
export function keepKeysInLists(): void {
  if (!CSS.supports('selector(select:open)')) return;
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.target instanceof Element && event.target.closest('select:open')) event.stopPropagation();
  };
  window.addEventListener('keydown', onKeyDown, { capture: true });
}
