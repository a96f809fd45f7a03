/** None while the card is out of view on a large canvas. */
export function nodeElement(nodeId: string): HTMLElement | undefined {
  return document.querySelector<HTMLElement>(`.react-flow__node[data-id="${CSS.escape(nodeId)}"]`) ?? undefined;
}

/** What is drawn for a card lies above all cards, and a right click there asks for what can be done with that one. */
export function callCardMenu(nodeId: string, event: Pick<MouseEvent, 'clientX' | 'clientY' | 'preventDefault'>): void {
  event.preventDefault();
  const { clientX, clientY } = event;
  const atCard = new MouseEvent('contextmenu', { clientX, clientY, bubbles: true, cancelable: true });
  nodeElement(nodeId)?.dispatchEvent(atCard);
}
