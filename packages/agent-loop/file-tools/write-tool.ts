/*
 * Writes a whole text file, making the folders above it first. Content that carries the
 * placeholder `read` shows for an embedded file is refused before anything touches the disk.
 * Otherwise the folder is made, the content written as given, and its size reported.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { type Static, Type } from '@sinclair/typebox';
import { type AgentTool, textResult } from '../agent-tool.js';
import { leftOutFile } from './embedded-files.js';

/** How the tool reaches files. Every path is absolute. */
export interface WriteOperations {
  mkdir(folder: string): Promise<void>;
  writeFile(path: string, content: string): Promise<void>;
}

const parameters = Type.Object({
  path: Type.String({ minLength: 1, description: 'File to write, absolute or relative to the working folder' }),
  content: Type.String({ description: 'The whole new content' }),
});

const localFiles: WriteOperations = {
  // `recursive` makes missing parents and accepts a folder that is already there. The wrapper
  // drops the path that `mkdir` resolves to, as the interface promises no value.
  async mkdir(folder) {
    await mkdir(folder, { recursive: true });
  },
  writeFile,
};

export function createWriteToolDefinition(cwd: string, options: { operations?: WriteOperations } = {}): AgentTool {
  const { operations = localFiles } = options;
  return {
    name: 'write',
    label: 'write',
    description: 'Write a whole text file. Creates it with its folders, or replaces what is there.',
    promptSnippet: 'Create or replace a file',
    // A turn may write a file and then edit it.
    executionMode: 'sequential',
    parameters,
    async execute(_toolCallId, args) {
      const { path, content } = args as Static<typeof parameters>;
      if (leftOutFile.test(content)) {
        throw new Error('This would lose the embedded files. Use edit, or name each by the path of its own file');
      }
      const absolutePath = resolve(cwd, path);
      // Has to come first: `writeFile` creates a file but not the folder it belongs in.
      await operations.mkdir(dirname(absolutePath));
      await operations.writeFile(absolutePath, content);
      // Counts UTF-8 bytes, not characters: `é` is reported as 2.
      return textResult(`Wrote ${Buffer.byteLength(content)} bytes to ${path}`);
    },
  };
}
