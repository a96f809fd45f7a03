import { withoutEmbeddedFiles } from '../../packages/agent-loop/file-tools/embedded-files.js';

/** Longer lines are searched and shown up to here. */
export const maxLineLength = 2000;

/** The number of files that are looked at before the newest of them are taken. */
export const maxListedFiles = 10_000;

export interface TextSearch {
  expression: RegExp;
  /** Stands before the line numbers: the name of the file. */
  label: string;
  /** Lines to show before and after a match. */
  context: number;
  /** Matching lines at most. */
  limit: number;
}

export interface TextMatches {
  matchCount: number;
  /** Ready to show: each match with the lines around it, though a line may have been shown with the one before. */
  lines: string[];
  hasCutLines: boolean;
}

export function searchText(text: string, { expression, label, context, limit }: TextSearch): TextMatches {
  const source = withoutEmbeddedFiles(text).replace(/\r\n?/g, '\n').split('\n');
  const found: TextMatches = { matchCount: 0, lines: [], hasCutLines: false };
  const lineAt = (index: number) => {
    const line = source[index]!;
    if (line.length > maxLineLength) found.hasCutLines = true;
    return line.slice(0, maxLineLength);
  };
  for (let index = 0; index < source.length && found.matchCount < limit; index += 1) {
    if (!expression.test(lineAt(index))) continue;
    found.matchCount += 1;
    const end = Math.min(index + context, source.length - 1);
    for (let shown = Math.max(index - context, 0); shown <= end; shown += 1) {
      const [before, after] = shown === index ? [':', ': '] : ['-', '- '];
      found.lines.push(`${label}${before}${shown + 1}${after}${lineAt(shown)}`);
    }
  }
  return found;
}
