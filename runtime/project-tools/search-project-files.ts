import { lstatSync } from 'node:fs';
import { basename, relative, sep } from 'node:path';
import { type TruncationRecord, truncateHead } from '../../packages/agent-loop/file-tools/truncate-head.js';
import { decodeText } from '../../platform/decode-text.js';
import { listProjectFiles } from './list-project-files.js';
import type { ProjectReadBoundary } from './project-read-boundary.js';
import { maxListedFiles, searchText } from './search-text.js';

const maxFileBytes = 4 * 1024 * 1024;
/** The most bytes of a file that is searched by itself. */
const maxNamedFileBytes = 32 * 1024 * 1024;
const maxTotalBytes = 64 * 1024 * 1024;

export type TextSearchRequest = {
  expression: RegExp;
  /** The real path of a file or folder. */
  target: string;
  glob: string;
  context: number;
  limit: number;
};

export interface TextSearchOutcome {
  matchCount: number;
  text: string;
  truncation?: TruncationRecord;
  hasCutLines: boolean;
  /** Texts that were passed over for their size. */
  notSearched: string[];
}

/** Looks for an expression in every text file of a folder, or in one file. What is no text or closed to us is passed over. */
export function searchProjectFiles(boundary: ProjectReadBoundary, request: TextSearchRequest): TextSearchOutcome {
  const { expression, target, glob: pattern, context, limit } = request;
  const isFolder = lstatSync(target).isDirectory();
  const files = isFolder
    ? listProjectFiles(boundary, { pattern, folder: target, ignore: [], limit: maxListedFiles })
    : [target];

  const lines: string[] = [];
  let matchCount = 0;
  let hasCutLines = false;
  let bytesLeft = maxTotalBytes;
  const notSearched: string[] = [];
  for (const file of files) {
    const most = Math.min(bytesLeft, isFolder ? maxFileBytes : maxNamedFileBytes);
    const bytes = file.endsWith(sep) ? undefined : textOf(boundary, file, most);
    if (bytes === undefined) continue;
    const label = isFolder ? relative(target, file).replaceAll(sep, '/') : basename(file);
    if (bytes === null) {
      notSearched.push(label);
      continue;
    }
    bytesLeft -= bytes.length;
    const found = searchText(decodeText(bytes), {
      expression,
      label,
      context,
      limit: limit - matchCount,
    });
    matchCount += found.matchCount;
    hasCutLines ||= found.hasCutLines;
    for (const line of found.lines) lines.push(line);
    if (matchCount >= limit) break;
  }
  return { matchCount, hasCutLines, notSearched, ...truncateHead(lines.join('\n')) };
}

function textOf(boundary: ProjectReadBoundary, file: string, maxBytes: number): Buffer | null | undefined {
  try {
    return boundary.readTextSync(file, maxBytes);
  } catch {
    // Replaced by a link, gone, or closed to us.
    return undefined;
  }
}
