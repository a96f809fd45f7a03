// An answer grows by a few letters at a time. Only the paragraph that grows is read again, and its marks are closed for
// it, so that nothing flickers: no asterisks that turn into bold type a moment later.

/** Backticks with others behind them in the same line begin no block. */
const fence = /^ {0,3}(`{3,}(?!.*`)|~{3,})/;
const listItem = /^ {0,3}(?:[-*+]|\d{1,9}[.)])(?: |$)/;
/** A definition says what marks elsewhere in the text mean, so such a text is read as a whole. */
const definition = /^ {0,3}\[[^\]]+\]:/m;

/** Cuts markdown into pieces that can be read one by one. */
export function markdownBlocks(text: string): string[] {
  if (definition.test(text)) return [text];
  const blocks: string[][] = [[]];
  let openFence = '';
  let inList = false;
  let afterBlank = false;
  for (const line of text.split('\n')) {
    const isItem = listItem.test(line);
    const belongsToList = inList && (isItem || /^\s/.test(line));
    if (!openFence && afterBlank && line && !/^( {4}|\t)/.test(line) && !belongsToList) {
      blocks.push([]);
      inList = false;
    }
    openFence = fenceAfter(openFence, line);
    inList ||= isItem && !openFence;
    afterBlank = line.trim() === '';
    blocks.at(-1)?.push(line);
  }
  return blocks.map((lines) => lines.join('\n')).filter((block) => block.trim());
}

/** The mark of the code that goes on behind the line, if any. */
function fenceAfter(openFence: string, line: string): string {
  const mark = fence.exec(line)?.[1] ?? '';
  if (!openFence) return mark;
  return mark.startsWith(openFence) && !line.trim().slice(mark.length) ? '' : openFence;
}

/** Sixty steps of indentation, lists or quotes. */
const deepLine = /^(?:[ \t>]|[-*+] |\d{1,9}[.)] ){60}/;
const mostCells = 6_000;
const longestBlock = 50_000;

/**
 * Nobody writes such a block to be read, and drawing it would hold up the window for seconds: a web page can talk the
 * agent into repeating one. Code may be as long and deep as it likes.
 */
export function isTooMuchToDraw(block: string): boolean {
  let openFence = '';
  let length = 0;
  let cells = 0;
  for (const line of block.split('\n')) {
    const isInCode = openFence !== '';
    openFence = fenceAfter(openFence, line);
    if (isInCode || openFence) continue;
    if (deepLine.test(line)) return true;
    length += line.length;
    cells += line.split('|').length - 1;
  }
  return length > longestBlock || cells > mostCells;
}

/** The browser needs seconds for a letter with thousands of accents. No language has more than a few. */
export function withoutHeapsOfAccents(text: string): string {
  return text.replace(/(\p{M}{20})\p{M}+/gu, '$1');
}

/** How a block looks while it is being written: as it will look, as far as that is known. */
export function growingMarkdown(block: string): string {
  const lines = block.split('\n');
  if (lines.reduce(fenceAfter, '')) return block;
  // Such a line may still become a heading, an item, a rule or part of a table: its next letters tell.
  if (/^\s*(?:#{1,6}|[-*_=+>|:\s]+|\d{1,9}[.)]?)$/.test(lines.at(-1) ?? '')) lines.pop();
  let start = lines.length - 1;
  while (start > 0 && lines[start - 1]?.trim() && !beginsAnew.test(lines[start] ?? '')) start -= 1;
  const open = lines.slice(start).join('\n');
  const before = lines.slice(0, start);
  // Until its second line has come, a table would show as a row of bars.
  if (/^\s*\|/.test(open) && start === 0 && lines.length < 2) return '';
  return [...before, closedMarks(open)].join('\n');
}

const beginsAnew = /^\s*(?:[-*+] |\d{1,9}[.)] |#{1,6} |>|\|)/;

/** A link or a picture without its end: so far it is its words. */
const unfinishedLink = /!?\[([^\][]*)(?:\]\([^)\s]*)?$/;

function closedMarks(text: string): string {
  let shown = text.replace(unfinishedLink, '$1');
  const open: string[] = [];
  for (const { 0: mark, index } of shown.matchAll(/\\.|`+|\*\*|\*|~~/g)) {
    if (mark.startsWith('\\')) continue;
    const isInCode = open.at(-1)?.startsWith('`');
    const place = isInCode ? (open.at(-1) === mark ? open.length - 1 : -1) : open.lastIndexOf(mark);
    const [before, after] = [shown[index - 1], shown[index + mark.length]];
    if (place >= 0 && before?.trim()) open.splice(place, 1);
    else if (isInCode) continue;
    else if (after?.trim()) open.push(mark);
    else if (after === undefined) {
      // Half of a mark, or one with nothing in it yet.
      shown = shown.slice(0, index);
      break;
    }
  }
  return open.length ? shown.trimEnd() + open.reverse().join('') : shown;
}
