/*
 * Lists the names in one folder, sorted, with a slash after those that are folders. The folder is
 * checked for existence and kind before it is read, so that both mistakes get a message with the
 * path as the caller gave it. Entries are then examined one by one through `stat`, up to the
 * limit, and a closing note tells how many there are in all.
 */
import { existsSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { type Static, Type } from '@sinclair/typebox';
import { type AgentTool, textResult } from '../agent-tool.js';

/** How the tool reaches folders. Every path is absolute. */
export interface LsOperations {
  exists(path: string): Promise<boolean>;
  stat(path: string): Promise<{ isDirectory(): boolean; size: number; mtimeMs: number }>;
  readdir(path: string): Promise<string[]>;
}

const standardLimit = 500;

const parameters = Type.Object({
  path: Type.Optional(Type.String({ description: 'Folder to list; the working folder if not given' })),
  limit: Type.Optional(Type.Integer({ minimum: 1, description: `Entries at most, ${standardLimit} if not given` })),
});

/**
 * `existsSync` and `stat` both follow links, so a link to a folder can be listed like the folder
 * itself.
 */
const localFolders: LsOperations = { exists: async (path) => existsSync(path), stat, readdir };

export function createLsToolDefinition(cwd: string, options: { operations?: LsOperations } = {}): AgentTool {
  const { operations = localFolders } = options;
  return {
    name: 'ls',
    label: 'ls',
    description: 'List a folder.',
    promptSnippet: 'List folder contents',
    parameters,
    async execute(_toolCallId, args) {
      const { path = '.', limit = standardLimit } = args as Static<typeof parameters>;
      const folder = resolve(cwd, path);
      if (!(await operations.exists(folder))) throw new Error(`${path} does not exist`);
      if (!(await operations.stat(folder)).isDirectory()) throw new Error(`${path} is no folder`);

      // Sorted before the limit applies, so a shortened list holds the first names in order,
      // whatever order `readdir` gave.
      const names = (await operations.readdir(folder)).sort((left, right) => left.localeCompare(right));
      // Rejects when `stat` does; the caller below turns that into a plain name, so one bad entry
      // does not fail the list.
      const isFolder = async (name: string) => (await operations.stat(join(folder, name))).isDirectory();
      const lines = await Promise.all(
        // An entry that cannot be examined, such as a broken link, is still there.
        names.slice(0, limit).map(async (name) => ((await isFolder(name).catch(() => false)) ? `${name}/` : name)),
      );
      // With 700 names and a limit of 500 this adds a blank line and `[500 of 700 entries]`.
      if (names.length > limit) lines.push('', `[${limit} of ${names.length} entries]`);
      return textResult(lines.join('\n') || '(empty folder)');
    },
  };
}
