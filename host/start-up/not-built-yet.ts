import type { VevaviClipboard } from '../bridge/invoke-renderer-command.js';
import type { FileTransfers } from '../bridge/register-desktop-native-ipc.js';

export function notBuiltYet(operation: string): never {
  throw new Error(`${operation} is not built yet`);
}

/** Stands in for the host's work with files and the clipboard, and refuses all of it. */
export const fileTransfersToCome: FileTransfers & { clipboard: VevaviClipboard } = {
  assets: {
    selectAssets: () => notBuiltYet('Importing files'),
    importDroppedAssets: () => notBuiltYet('Importing files'),
    importGeneratedImage: () => notBuiltYet('Importing pictures'),
  },
  transfers: {
    exportVevavi: () => notBuiltYet('Exporting a canvas'),
    importVevavi: () => notBuiltYet('Importing a canvas'),
  },
  exports: {
    saveArtifact: () => notBuiltYet('Saving files'),
    saveArtifacts: () => notBuiltYet('Saving files'),
  },
  clipboard: {
    copyVevaviSelection: () => notBuiltYet('Copying cards'),
    pasteVevaviSelection: () => notBuiltYet('Pasting'),
    copyArtifactFile: () => notBuiltYet('Copying files'),
  },
  skills: { importSkillForIntake: () => notBuiltYet('Importing skills') },
};
