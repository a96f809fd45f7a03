import { access, readFile, writeFile } from 'node:fs/promises';
import { resolve } from 'node:path';
import { type Static, Type } from '@sinclair/typebox';
import { type AgentTool, textResult } from '../agent-tool.js';
import { applyEdits } from './apply-edits.js';

/** How the tool reaches files, called in this order within one execution. Every path is absolute. */
export interface EditOperations {
  access(path: string): Promise<void>;
  readFile(path: string): Promise<Uint8Array>;
  writeFile(path: string, content: string): Promise<void>;
}

const parameters = Type.Object({
  path: Type.String({ minLength: 1, description: 'File to change, absolute or relative to the working folder' }),
  edits: Type.Array(
    Type.Object({
      oldText: Type.String({ description: 'Text to replace, exactly as in the file; it must occur only once' }),
      newText: Type.String({ description: 'Text to put in its place' }),
    }),
    { minItems: 1, description: 'Replacements, each found in the file as it is now' },
  ),
});

export function createEditToolDefinition(cwd: string, options: { operations?: EditOperations } = {}): AgentTool {
  const { operations = { access, readFile, writeFile } } = options;
  return {
    name: 'edit',
    label: 'edit',
    description: 'Change a text file by replacing exact pieces of its text.',
    promptSnippet: 'Change a file by exact text replacement',
    // Two edits of one file side by side would each write back the other's old text.
    executionMode: 'sequential',
    parameters,
    async execute(_toolCallId, args) {
      const { path, edits } = args as Static<typeof parameters>;
      const absolutePath = resolve(cwd, path);
      await operations.access(absolutePath);
      const text = decodeText(await operations.readFile(absolutePath), path);
      await operations.writeFile(absolutePath, applyEdits(text, edits));
      return textResult(`Changed ${path} in ${edits.length === 1 ? 'one place' : `${edits.length} places`}`);
    },
  };
}

/** Keeps a byte-order mark. Text in another encoding would come back damaged, so it is refused. */
function decodeText(bytes: Uint8Array, path: string): string {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    throw new Error(`${path} is not UTF-8 text and cannot be edited`);
  }
}
