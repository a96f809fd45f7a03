/*
 * Finds files and folders by glob pattern and answers their paths, one to a line. A call first
 * makes sure that the folder exists, then has the pattern checked for length, number of brace
 * combinations and ways out of the folder, and only then lets `glob` walk the disk. What comes
 * back is shortened to paths relative to the search folder and cut to the size of one answer.
 * Replaced operations take over the disk access, but the pattern check stays in force for them
 * too.
 */
import { existsSync } from 'node:fs';
import { isAbsolute, relative, resolve } from 'node:path';
import { type Static, Type } from '@sinclair/typebox';
import { type AgentTool, textResult } from '../agent-tool.js';
import { truncateHead } from './truncate-head.js';

/** How the tool reaches files. `glob` answers absolute paths, folders with a separator at their end. */
export interface FindOperations {
  exists(path: string): Promise<boolean>;
  /**
   * The separator at a folder's end matters: `shownPath` tells folders from files by it.
   */
  glob(pattern: string, folder: string, options: { ignore: string[]; limit?: number }): Promise<string[]>;
}

const standardLimit = 1_000;
const deepestFolder = 64;
/**
 * Checked before the matcher sees the pattern, so that a huge one is not even parsed.
 */
const longestPattern = 1_024;
/** The matcher resolves braces into one pattern for each combination: a few short ones make thousands. */
const mostCombinations = 1_000;
/**
 * One above the limit, so that too many combinations can still be noticed: expansion stops at
 * 1,001, which is more than 1,000. A cap equal to the limit would make an excess look like an
 * exact fit.
 */
const braceExpandMax = mostCombinations + 1;

const parameters = Type.Object({
  pattern: Type.String({ minLength: 1, description: 'Glob pattern, such as **/*.png' }),
  path: Type.Optional(Type.String({ description: 'Folder to search in; the working folder if not given' })),
  limit: Type.Optional(
    Type.Integer({ minimum: 1, maximum: 10_000, description: `Results at most, ${standardLimit} if not given` }),
  ),
});

const localFiles: FindOperations = {
  exists: async (path) => existsSync(path),
  async glob(pattern, folder, { ignore, limit = standardLimit }) {
    const found: string[] = [];
    const options = {
      cwd: folder,
      ignore,
      absolute: true,
      dot: true,
      mark: true,
      follow: false,
      maxDepth: deepestFolder,
      braceExpandMax,
    };
    const { globIterate } = await import('glob');
    for await (const path of globIterate(pattern, options)) {
      found.push(path);
      // Ends the walk: the rest of a large disk is not looked at.
      if (found.length >= limit) break;
    }
    // Sorts what the walk met first. With a limit these need not be the first names of the whole
    // tree.
    return found.sort((left, right) => left.localeCompare(right));
  },
};

export function createFindToolDefinition(cwd: string, options: { operations?: FindOperations } = {}): AgentTool {
  const { operations = localFiles } = options;
  return {
    name: 'find',
    label: 'find',
    description: 'Find files and folders by glob pattern.',
    promptSnippet: 'Find files by glob pattern',
    parameters,
    async execute(_toolCallId, args) {
      const { pattern, path = '.', limit = standardLimit } = args as Static<typeof parameters>;
      const folder = resolve(cwd, path);
      if (!(await operations.exists(folder))) throw new Error(`${path} does not exist`);
      await requireSearchable(pattern);
      const ignore = ['**/.git/**', '**/node_modules/**'];
      const found = await operations.glob(pattern, folder, { ignore, limit });
      if (found.length === 0) return textResult('No files match the pattern');
      const { text, truncation } = truncateHead(found.map((file) => shownPath(folder, file)).join('\n'));
      // Either cut can hide results: the size of the answer or the limit. Exactly `limit` matches
      // look the same as more, hence the careful wording of the note.
      const incomplete = truncation || found.length >= limit;
      return textResult(incomplete ? `${text}\n\n[There may be more. Narrow the pattern or the folder]` : text);
    },
  };
}

async function requireSearchable(pattern: string): Promise<void> {
  if (pattern.length > longestPattern) {
    throw new Error(`The pattern is too long: ${pattern.length} characters, ${longestPattern} at most`);
  }
  const { Glob } = await import('glob');
  const { patterns } = new Glob(pattern, { braceExpandMax });
  if (patterns.length > mostCombinations) {
    throw new Error(
      `The braces of the pattern make more than ${mostCombinations} combinations. Search in several calls`,
    );
  }
  // The matcher would follow such patterns up to the root of the disk.
  if (patterns.some((part) => part.isAbsolute() || /^\.\.(?:\/|$)/.test(part.globString()))) {
    throw new Error('The pattern leads out of the search folder. Name the folder in `path` instead');
  }
}

/** A search folder that is reached through a link has results elsewhere; they keep their full path. */
function shownPath(folder: string, file: string): string {
  const inside = relative(folder, file);
  if (inside.startsWith('..') || isAbsolute(inside)) return file;
  // `relative` drops the separator at the end, so a folder gets its slash back here: `/w/a/b/`
  // seen from `/w` becomes `a/b/`.
  return inside.replaceAll('\\', '/') + (/[\\/]$/.test(file) ? '/' : '');
}
