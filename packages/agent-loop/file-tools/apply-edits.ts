export interface TextEdit {
  oldText: string;
  newText: string;
}

/**
 * Replaces each old text, which must occur exactly once. All edits look at the text as it was. Old texts match whatever line
 * ends the file has, new ones take them over, and everything around them stays as it is.
 */
export function applyEdits(text: string, edits: readonly TextEdit[]): string {
  const lineEnd = usualLineEnd(text);
  const places = edits
    .map((edit, index) => ({ ...findOnce(text, edit.oldText, index), newText: edit.newText, index }))
    .sort((left, right) => left.start - right.start);

  let result = '';
  let end = 0;
  for (const place of places) {
    if (place.start < end) throw new Error(`Edit ${place.index + 1} overlaps another one. Make one edit of both`);
    result += text.slice(end, place.start) + place.newText.replace(/\r?\n/g, lineEnd);
    end = place.end;
  }
  result += text.slice(end);
  if (result === text) throw new Error('The edits change nothing');
  return result;
}

function findOnce(text: string, oldText: string, index: number): { start: number; end: number } {
  const name = `The old text of edit ${index + 1}`;
  if (!oldText) throw new Error(`${name} is empty`);
  const pattern = oldText
    .split(/\r?\n/)
    .map((line) => line.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'))
    .join('\\r?\\n');
  const search = new RegExp(pattern, 'g');
  const match = search.exec(text);
  if (!match) throw new Error(`${name} does not occur. Read the file again and copy the text exactly`);
  // Overlapping occurrences count too.
  search.lastIndex = match.index + 1;
  if (search.test(text)) throw new Error(`${name} occurs more than once. Add lines around it until it is unique`);
  return { start: match.index, end: match.index + match[0].length };
}

function usualLineEnd(text: string): '\n' | '\r\n' {
  const all = text.split('\n').length - 1;
  const windows = text.split('\r\n').length - 1;
  return windows > all / 2 ? '\r\n' : '\n';
}
