import { type CopySyncOptions, cpSync } from 'node:fs';

/** Copies a folder with all that it holds. */
export function copyFolder(
  source: string,
  target: string,
  options: Pick<CopySyncOptions, 'mode' | 'preserveTimestamps' | 'verbatimSymlinks'> = {},
): void {
  // Without a filter, Node.js on Windows ends at once, or copies nowhere, when a path holds letters beyond ASCII, as the name
  // of many a user does. With one it takes another way.
  cpSync(source, target, { ...options, recursive: true, filter: () => true });
}
