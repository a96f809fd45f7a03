/** Whether a button in it has opened a list or menu. Escape closes that first. */
export function hasOpenList(element: Element): boolean {
  return element.querySelector('[aria-expanded="true"]') !== null;
}
