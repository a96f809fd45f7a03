import type { VevaviClipboard } from '../bridge/invoke-renderer-command.js';
import type { FileTransfers } from '../bridge/register-desktop-native-ipc.js';

export function notBuiltYet(operation: string): never {
  throw new Error(`${operation} is not built yet`);
}

/** Stands in for the host's work with the clipboard, and refuses all of it. */
export const clipboardToCome: FileTransfers['clipboard'] & VevaviClipboard = {
  copyVevaviSelection: () => notBuiltYet('Copying cards'),
  pasteVevaviSelection: () => notBuiltYet('Pasting'),
  copyArtifactFile: () => notBuiltYet('Copying files'),
};
