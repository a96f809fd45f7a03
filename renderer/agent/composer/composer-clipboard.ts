import { mentionText } from '../references/composer-reference.js';
import { textOf, tokenOf } from './serialize-composer.js';

// Messages are copied with their tokens, so that chips survive the way back into the composer.

const ignoredElements = 'script, style, iframe, object, embed, svg, link, meta, title';
const blockElements = 'DIV, P, LI, TR, H1, H2, H3, H4, H5, H6, BLOCKQUOTE, PRE, SECTION, ARTICLE, UL, OL, TABLE'.split(
  ', ',
);

/** Marks of messages and chips of the composer; a foreign page may only carry what the composer itself could hold. */
const chipClasses =
  '.timeline-inline-skill, .timeline-inline-mention, .composer-inline-token--skill, .composer-inline-token--reference';
const tokenForm =
  /^(?:\/skill:(?:[A-Za-z0-9][A-Za-z0-9._-]*|\p{Script=Han}+)|\u2063reference:[^\s\u2063]+\u2063|@[^\s@]+)$/u;

function chipToken(element: Element): string | undefined {
  const token = tokenOf(element);
  return token && element.matches(chipClasses) && tokenForm.test(token) ? token : undefined;
}

/** Answers the copy event of a message of the user. */
export function copyMessage(event: ClipboardEvent): void {
  copySelection(event, (text) => text.replace(/\n{3,}/g, '\n\n').trimEnd());
}

/** Answers whether there was something to copy. */
export function copySelection(event: ClipboardEvent, tidy = (text: string) => text): boolean {
  const selection = document.getSelection();
  if (!event.clipboardData || !selection?.rangeCount || selection.isCollapsed) return false;
  const copied = selection.getRangeAt(0).cloneContents();
  event.preventDefault();
  event.clipboardData.setData('text/plain', tidy(fragmentText(copied)));
  event.clipboardData.setData('text/html', fragmentHtml(copied));
  return true;
}

function fragmentText(node: Node): string {
  if (node.nodeType === Node.TEXT_NODE) return textOf(node.nodeValue ?? '');
  if (node.nodeName === 'BR') return '\n';
  const token = tokenOf(node);
  // Other programs know no cards.
  if (token && node instanceof HTMLElement) return token.startsWith('/') ? token : mentionText(node.title);
  const text = [...node.childNodes].map(fragmentText).join('');
  return ['DIV', 'P', 'LI'].includes(node.nodeName) ? `${text}\n` : text;
}

function fragmentHtml(copied: Node): string {
  const page = document.createElement('div');
  const write = (node: Node): void => {
    const token = node instanceof Element ? chipToken(node) : undefined;
    if (token) {
      const kind = token.startsWith('/') ? 'skill' : 'reference';
      const chip = document.createElement('span');
      chip.className = `composer-inline-token composer-inline-token--${kind}`;
      chip.dataset.composerToken = token;
      chip.textContent = node.textContent || token;
      page.append(chip);
    } else if (node.nodeType === Node.TEXT_NODE) {
      const lines = textOf(node.nodeValue ?? '').split('\n');
      for (const [index, line] of lines.entries()) {
        if (index) page.append(document.createElement('br'));
        // HTML keeps only one of several blanks.
        page.append(line.replace(/ (?= )/g, '\u00a0'));
      }
    } else for (const child of node.childNodes) write(child);
  };
  write(copied);
  return page.innerHTML;
}

/**
 * What a paste or a drop writes into the composer: always plain text. Pages and programs offer a well-made one beside
 * their HTML, which is read only where it comes alone or holds chips that the text does not name.
 */
export function pastedText(data: DataTransfer): string {
  const plain = data.getData('text/plain').replace(/\r\n?/g, '\n');
  const html = data.getData('text/html');
  if (!html) return plain;
  // A parsed document runs no scripts and loads no pictures.
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  for (const ignored of body.querySelectorAll(ignoredElements)) ignored.remove();
  const tokens = [...body.querySelectorAll(chipClasses)].flatMap((chip) => chipToken(chip) ?? []);
  if (plain && tokens.every((token) => plain.includes(token))) return plain;
  return htmlText(body)
    .replace(/ *\n */g, '\n')
    .replace(/^\n+|\n+$/g, '');
}

function htmlText(node: Node): string {
  if (node.nodeType === Node.TEXT_NODE) {
    const raw = node.nodeValue ?? '';
    const collapsed = node.parentElement?.closest('pre') ? raw : raw.replace(/[ \t\r\n]+/g, ' ');
    return collapsed.replaceAll('\u00a0', ' ');
  }
  if (node.nodeName === 'BR') return '\n';
  const token = node instanceof Element ? chipToken(node) : undefined;
  if (token) return token;
  const text = [...node.childNodes].map(htmlText).join('');
  return blockElements.includes(node.nodeName) && text.trim() ? `${text}\n` : text;
}
