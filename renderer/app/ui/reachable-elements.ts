export const focusableSelector = [
  'button:not(:disabled)',
  '[href]',
  'input:not(:disabled)',
  'select:not(:disabled)',
  'textarea:not(:disabled)',
  '[tabindex]:not([tabindex="-1"])',
].join(', ');

/** What the Tab key finds within the element, in its order. */
export function reachableIn(element: Element): HTMLElement[] {
  return [...element.querySelectorAll<HTMLElement>(focusableSelector)].filter(
    (each) => each.checkVisibility() && !each.closest('[inert], [aria-hidden="true"]'),
  );
}
