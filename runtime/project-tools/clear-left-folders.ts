import { randomUUID } from 'node:crypto';
import { readdir, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { renameSync } from '../../platform/rename.js';

export const commandHomeName = '.home';
export const commandShellName = '.shell';
const leftPrefix = `${commandShellName}-left-`;

export interface ConversationState {
  /** The conversation may have been deleted, with its canvas or project. */
  exists: boolean;
  isWorking: boolean;
}

/**
 * Deletes the temporary files that commands have left in the folders of conversations, and the homes of those that are gone.
 * What else lies there may be the agent's work.
 */
export async function clearLeftFolders(
  projects: string,
  signal: AbortSignal,
  stateOf: (conversationFolder: string) => ConversationState,
): Promise<void> {
  let folders = [projects];
  for (const next of ['canvases', 'sessions', '']) {
    const inner = await Promise.all(
      folders.map(async (folder) => (await list(folder)).map((name) => join(folder, name))),
    );
    folders = inner.flat().map((folder) => join(folder, next));
  }
  for (const folder of folders) {
    if (signal.aborted) return;
    const names = await list(folder);
    const { exists, isWorking } = stateOf(folder);
    if (isWorking) continue;
    const left = names.filter((name) => name.startsWith(leftPrefix));
    if (names.includes(commandShellName)) {
      // In one step, because a command may begin at any moment. It makes the folder anew.
      left.push(leftPrefix + randomUUID());
      renameSync(join(folder, commandShellName), join(folder, left.at(-1)!));
    }
    for (const name of exists ? left : [...left, commandHomeName]) {
      await rm(join(folder, name), { recursive: true, force: true, maxRetries: 5 });
    }
    // Fails where the agent has left something.
    if (!exists) await rmdir(folder).catch(() => {});
  }
}

const list = (folder: string) => readdir(folder).catch((): string[] => []);
