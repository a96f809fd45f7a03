import { pictureCopyAddress, smallestPictureCopy } from '../../../shared/files/picture-copy.js';
import { resourceAddress } from '../../app/bridge/resource-address.js';
import { type ComposerReference, cardToken, chipLabel, textWithTokens } from '../references/composer-reference.js';

// The message is a plain text; the elements of the editor only draw it. Each chip stands for its token, and line feeds
// stand in the text itself.

/** Gives the caret a place to stand after a chip or in an empty last line. It is no part of the text. */
const caretRoom = '\u200b';

/** The text as it was written, without what only the browser needs. */
export const textOf = (raw: string) => raw.replaceAll('\u00a0', ' ').replaceAll(caretRoom, '');

export function tokenOf(node: Node): string | null {
  return node instanceof Element ? node.getAttribute('data-composer-token') : null;
}

function serializeNode(node: Node): string {
  if (node.nodeName === 'BR') return '\n';
  return textOf(tokenOf(node) ?? node.textContent ?? '');
}

export function serializeComposer(root: Node): string {
  return [...root.childNodes].map(serializeNode).join('');
}

/** The skill that a message asks for, as people call it. */
export interface SkillChip {
  token: string;
  title: string;
}

export function composerFragment(text: string, references: ComposerReference[], skill?: SkillChip): DocumentFragment {
  const byToken = new Map(references.map((reference) => [cardToken(reference), reference]));
  const fragment = document.createDocumentFragment();
  for (const [index, piece] of textWithTokens(text, byToken.keys()).entries()) {
    const reference = byToken.get(piece);
    if (reference) fragment.append(referenceChip(piece, reference));
    else if (index % 2 && piece === skill?.token) fragment.append(chip(piece, 'skill', skill.title));
    else fragment.append(piece);
  }
  fragment.normalize();
  giveCaretRoom(fragment);
  return fragment;
}

function chip(token: string, kind: 'skill' | 'reference', label: string, title = token): HTMLElement {
  const element = document.createElement('span');
  element.className = `composer-inline-token--${kind}`;
  element.dataset.composerToken = token;
  element.contentEditable = 'false';
  element.title = title;
  element.append(label);
  return element;
}

function referenceChip(token: string, { title, previewUrl, previewKind }: ComposerReference): HTMLElement {
  const element = chip(token, 'reference', chipLabel(title), title);
  element.setAttribute('aria-label', title);
  if (previewUrl && previewKind === 'image') {
    const image = new Image();
    image.alt = '';
    image.draggable = false;
    image.onerror = () => image.remove();
    image.src = resourceAddress(pictureCopyAddress({ previewUrl }, smallestPictureCopy) ?? '');
    element.prepend(image);
  }
  return element;
}

function giveCaretRoom(root: Node): void {
  const { lastChild } = root;
  if (!lastChild) return;
  if (!(lastChild instanceof Text)) root.appendChild(document.createTextNode(caretRoom));
  else if (lastChild.data ? lastChild.data.endsWith('\n') : lastChild.previousSibling) lastChild.appendData(caretRoom);
}

/**
 * Takes away what is no text, with the caret in its place. Needed after an edit of the browser's own, which leaves an
 * element where a line has become empty, and before Backspace, which must not be spent on something invisible.
 */
export function tidyComposer(editor: HTMLElement): void {
  while (editor.lastChild?.nodeName === 'BR') editor.lastChild.remove();
  for (const child of editor.childNodes) {
    if (!(child instanceof Text)) continue;
    for (let place = child.data.indexOf(caretRoom); place >= 0; place = child.data.indexOf(caretRoom)) {
      child.deleteData(place, 1);
    }
  }
  giveCaretRoom(editor);
}

/** Where a point of the editor lies in its text. */
export function textOffset(editor: HTMLElement, node: Node, offset: number): number {
  const before = document.createRange();
  before.setStart(editor, 0);
  before.setEnd(node, offset);
  return serializeComposer(before.cloneContents()).length;
}

/** What is selected in the editor, as places in its text; without a selection there, its end. */
export function selectedText(editor: HTMLElement): { start: number; end: number } {
  const selection = document.getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  if (!range || !editor.contains(range.startContainer) || !editor.contains(range.endContainer)) {
    const { length } = serializeComposer(editor);
    return { start: length, end: length };
  }
  return {
    start: textOffset(editor, range.startContainer, range.startOffset),
    end: textOffset(editor, range.endContainer, range.endOffset),
  };
}

/** The chip that Backspace or Delete would take at the caret; browsers do not always find it. */
export function chipBesideCaret(editor: HTMLElement, key: string): { start: number; end: number } | undefined {
  const selection = document.getSelection();
  const { focusNode: node, focusOffset: offset = 0 } = selection ?? {};
  const direction = { Backspace: -1, Delete: 1 }[key];
  if (!direction || !selection?.isCollapsed || !node || !editor.contains(node)) return undefined;
  let neighbour: Node | null | undefined;
  if (node === editor) neighbour = editor.childNodes[direction < 0 ? offset - 1 : offset];
  else if (direction < 0) neighbour = offset === 0 ? node.previousSibling : null;
  else neighbour = offset === (node as Text).length ? node.nextSibling : null;
  const token = neighbour && tokenOf(neighbour);
  if (!token) return undefined;
  const caret = textOffset(editor, node, offset);
  return direction < 0 ? { start: caret - token.length, end: caret } : { start: caret, end: caret + token.length };
}

/**
 * Brings the caret out of a pressed chip, to its nearer side: inside, the browser would show none and take no letter. A
 * selection takes the whole chip.
 */
export function leaveChips(editor: HTMLElement, pressed: Node, x: number): void {
  const selection = document.getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : document.createRange();
  if (!range.collapsed && editor.contains(range.commonAncestorContainer)) {
    const [first, last] = [chipAround(range.startContainer), chipAround(range.endContainer)];
    if (!first && !last) return;
    if (first) range.setStartBefore(first);
    if (last) range.setEndAfter(last);
  } else {
    const chip = chipAround(pressed);
    if (!chip) return;
    const { left, width } = chip.getBoundingClientRect();
    range.selectNode(chip);
    range.collapse(x < left + width / 2);
  }
  selection?.removeAllRanges();
  selection?.addRange(range);
}

function chipAround(node: Node): Element | null | undefined {
  return (node instanceof Element ? node : node.parentElement)?.closest('[data-composer-token]');
}

export function caretOffset(editor: HTMLElement): number {
  const { focusNode, focusOffset } = document.getSelection() ?? {};
  const isInside = focusNode && focusOffset !== undefined && editor.contains(focusNode);
  return isInside ? textOffset(editor, focusNode, focusOffset) : serializeComposer(editor).length;
}

export function placeCaret(editor: HTMLElement, offset: number): void {
  const range = document.createRange();
  range.selectNodeContents(editor);
  range.collapse(false);
  let left = offset;
  for (const child of editor.childNodes) {
    const { length } = serializeNode(child);
    if (child.nodeType === Node.TEXT_NODE && left <= length) {
      range.setStart(child, rawOffset(child.nodeValue ?? '', left));
      range.collapse(true);
      break;
    }
    if (left < length) {
      if (left > 0) range.setStartAfter(child);
      else range.setStartBefore(child);
      range.collapse(true);
      break;
    }
    left -= length;
  }
  const selection = document.getSelection();
  selection?.removeAllRanges();
  selection?.addRange(range);
  showCaret(editor, range);
}

/** Browsers scroll to the caret only when the user types. */
function showCaret(editor: HTMLElement, range: Range): void {
  const caret = range.getBoundingClientRect();
  // It has no box beside a chip, where it is in sight anyway.
  if (!caret.height) return;
  const view = editor.getBoundingClientRect();
  editor.scrollTop += Math.max(0, caret.bottom - view.bottom) + Math.min(0, caret.top - view.top);
}

/** The first place in the raw text with so much text before it. */
function rawOffset(raw: string, offset: number): number {
  let place = 0;
  for (let left = offset; left > 0; place += 1) if (raw[place] !== caretRoom) left -= 1;
  return place;
}
