const writingFields = 'input:not([type="range"]), textarea, select, [contenteditable="true"]';

/** Whether the key goes into a text, or to a menu that lies over the viewer. Escape means nothing in a text. */
export function isTakenKey({ target, key }: KeyboardEvent): boolean {
  const takers = key === 'Escape' ? '[role="menu"]' : `${writingFields}, [role="menu"]`;
  // A prevented default says nothing: the graph view behind prevents that of every space bar.
  return target instanceof Element && target.closest(takers) !== null;
}

/** Whether the key is for the viewer: no shortcut of the window such as Ctrl+R, and nothing that somebody writes. */
export function isBareKey(event: KeyboardEvent): boolean {
  return !event.ctrlKey && !event.metaKey && !event.altKey && !isTakenKey(event);
}
