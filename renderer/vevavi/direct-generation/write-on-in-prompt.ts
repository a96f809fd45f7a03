// Keys that are pressed at a card while its prompt lies open in front of whoever types.

/** Puts the caret at the end of the prompt. What the pressed key writes comes there. */
export function writeOnInPrompt(prompt: HTMLElement): void {
  prompt.focus({ preventScroll: true });
  if (prompt instanceof HTMLTextAreaElement) prompt.selectionStart = prompt.value.length;
  else {
    getSelection()?.selectAllChildren(prompt);
    getSelection()?.collapseToEnd();
  }
}

/** Writes what a space bar would have that is let go by now. Only this command does so as a key, with a step for undo. */
export function writeSpaceInPrompt(prompt: HTMLElement): void {
  writeOnInPrompt(prompt);
  document.execCommand('insertText', false, ' ');
}

export const isWrittenPrompt = (prompt: HTMLElement): boolean =>
  (prompt instanceof HTMLTextAreaElement ? prompt.value : prompt.textContent).trim() !== '';
