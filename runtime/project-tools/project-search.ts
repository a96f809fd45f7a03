/*
 * Finds files by name pattern and lines by regular expression within a project. Both ways in check
 * their arguments and resolve the place through the boundary before `runProjectSearch` does the
 * work, so a bad request fails before a search starts. Paths go back as they come, while matching
 * lines become a tool result for the model, ending with a notice in brackets when something was
 * limited, cut or left out.
 */
import { lstatSync } from 'node:fs';
import { type Static, Type } from '@sinclair/typebox';
import { type AgentToolResult, textResult } from '../../packages/agent-loop/agent-tool.js';
import type { ConversationCopy } from '../../shared/copy/persisted-conversation-copy.js';
import type { ProjectReadBoundary } from './project-read-boundary.js';
import { type ProjectSearchLimits, runProjectSearch } from './run-project-search.js';
import type { TextSearchOutcome } from './search-project-files.js';
import { maxLineLength, maxListedFiles } from './search-text.js';

const maxPatternLength = 512;
const maxGlobLength = 1024;

export const projectGrepParameters = Type.Object({
  pattern: Type.String({ minLength: 1, maxLength: maxPatternLength, description: 'Regular expression, or plain text' }),
  path: Type.Optional(Type.String({ maxLength: 4096, description: 'File or folder; the Project if not given' })),
  glob: Type.Optional(Type.String({ maxLength: maxGlobLength, description: 'Files to search, such as **/*.md' })),
  ignoreCase: Type.Optional(Type.Boolean({ default: false })),
  literal: Type.Optional(Type.Boolean({ default: false, description: 'Take the pattern as plain text' })),
  context: Type.Optional(
    Type.Integer({ minimum: 0, maximum: 20, default: 0, description: 'Lines to show around each match' }),
  ),
  limit: Type.Optional(
    Type.Integer({ minimum: 1, maximum: 1000, default: 100, description: 'Matching lines at most' }),
  ),
});
export type ProjectGrepInput = Static<typeof projectGrepParameters>;

/** Absolute paths of what matches below the folder, those of folders with a separator at their end. */
export async function glob(
  boundary: ProjectReadBoundary,
  request: { pattern: string; folder: string; ignore: readonly string[]; limit?: number },
  limits?: ProjectSearchLimits,
): Promise<string[]> {
  const { pattern, ignore, limit = 1000 } = request;
  if (!pattern || pattern.length > maxGlobLength || pattern.includes('\0')) {
    throw new Error('Project file match pattern is invalid or too long');
  }
  const folder = boundary.requireExistingPath(request.folder);
  // `lstatSync` does not follow links, so a path that is still a link at this point is refused
  // even when it leads to a folder.
  if (!lstatSync(folder).isDirectory()) throw new Error('Project file search root is not a directory');
  if (!isIntegerWithin(limit, 1, maxListedFiles)) {
    throw new Error(`Project search limit must be an integer between 1 and ${maxListedFiles}`);
  }
  return runProjectSearch(boundary, { pattern, folder, ignore, limit }, limits);
}

/** Lines that match an expression, as the model reads them. */
export async function grep(
  boundary: ProjectReadBoundary,
  input: ProjectGrepInput,
  { copy, ...limits }: ProjectSearchLimits & { copy: ConversationCopy },
): Promise<AgentToolResult> {
  const { path, glob, context = 0, limit = 100 } = input;
  limits.signal?.throwIfAborted();
  requireBounds(input);
  const expression = expressionOf(input);
  // An empty path means the project root, just as a missing one does, hence `||` and not `??`. The
  // same goes for the glob below.
  const target = boundary.requireExistingPath(path || boundary.projectRoot);
  const search = { expression, target, glob: glob || '**/*', context, limit };
  const outcome = await runProjectSearch(boundary, search, limits);
  return resultOf(outcome, limit, copy);
}

/**
 * Checks the bounds of the schema again at run time, because the type derived from it says no more
 * than string, number and boolean. Refusing NUL characters is added here; the schema does not
 * mention them.
 */
function requireBounds({ pattern, glob = '', context = 0, limit = 100 }: ProjectGrepInput): void {
  if (!pattern || pattern.length > maxPatternLength || pattern.includes('\0')) {
    throw new Error('Project grep pattern is invalid or too long');
  }
  if (glob.length > maxGlobLength || glob.includes('\0')) throw new Error('Project grep glob is invalid or too long');
  if (!isIntegerWithin(context, 0, 20)) throw new Error('Project grep context must be an integer between 0 and 20');
  if (!isIntegerWithin(limit, 1, 1000)) throw new Error('Project grep limit must be an integer between 1 and 1000');
}

function expressionOf({ pattern, literal, ignoreCase }: ProjectGrepInput): RegExp {
  // Literal text gets a backslash before each character with a meaning in expressions: `a.b(`
  // becomes `a\.b\(`, which matches just that text and cannot fail to compile for an open bracket.
  const source = literal ? pattern.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&') : pattern;
  try {
    // Without the `g` flag the expression keeps no `lastIndex`, so testing one line does not shift
    // where the next test begins.
    return new RegExp(source, ignoreCase ? 'i' : '');
  } catch (cause) {
    throw new Error('Project grep pattern is not a valid regular expression', { cause });
  }
}

function resultOf(outcome: TextSearchOutcome, limit: number, copy: ConversationCopy): AgentToolResult {
  const { matchCount, truncation, hasCutLines, notSearched } = outcome;
  const text = matchCount > 0 ? outcome.text : copy('tool.grep.noMatches');
  // Reaching the limit exactly counts too: with a limit of 100 and 100 matches the notice appears,
  // as the count alone cannot tell whether there was a 101st.
  const isLimitReached = matchCount >= limit;
  const notices = [
    ...(isLimitReached ? [copy('tool.grep.matchLimit', { limit })] : []),
    ...(truncation ? [copy('tool.grep.outputLimit')] : []),
    ...(hasCutLines ? [copy('tool.grep.linesTruncated', { limit: maxLineLength })] : []),
    ...(notSearched.length > 0 ? [copy('tool.grep.notSearched', { files: firstOf(notSearched) })] : []),
  ];
  if (notices.length === 0) return textResult(text);
  // Spreading `false` adds no key, so the details name just what applies and carry the same
  // conditions as the notices above.
  const details = {
    ...(isLimitReached && { matchLimitReached: limit }),
    ...(truncation && { truncation }),
    ...(hasCutLines && { linesTruncated: true }),
    ...(notSearched.length > 0 && { notSearched: notSearched.length }),
  };
  return { ...textResult(`${text}\n\n[${notices.join('. ')}]`), details };
}

const mostNamedFiles = 10;

/**
 * Keeps the notice short: 12 files give the first ten names and `+2`, while ten or fewer are
 * listed without a suffix.
 */
function firstOf(files: readonly string[]): string {
  const others = files.length - mostNamedFiles;
  return [...files.slice(0, mostNamedFiles), ...(others > 0 ? [`+${others}`] : [])].join(', ');
}

function isIntegerWithin(value: number, minimum: number, maximum: number): boolean {
  return Number.isInteger(value) && value >= minimum && value <= maximum;
}
