/*
 * Puts together the objects that bring files into the workspace and take them out: imports,
 * exports, transfers, skills and the clipboard. They share the grants, the dialogs and the copies
 * under way of one host. Which clipboard lies below depends on the platform, and both kinds fit
 * behind `SystemClipboard`.
 */
import { join } from 'node:path';
import type { VevaviClipboard } from '../bridge/invoke-renderer-command.js';
import type { FileTransfers } from '../bridge/register-desktop-native-ipc.js';
import { BrowserClipboard } from '../clipboard/browser-clipboard.js';
import { clipboardHelper } from '../clipboard/clipboard-helper.js';
import type { SystemClipboard } from '../clipboard/system-clipboard.js';
import { SystemFileClipboard } from '../clipboard/system-file-clipboard.js';
import { VevaviClipboardTransfer } from '../clipboard/vevavi-clipboard-transfer.js';
import { ArtifactExport } from '../import-export/artifact-export.js';
import { AssetImport } from '../import-export/asset-import.js';
import { SkillIntakeImporter } from '../import-export/skill-intake-importer.js';
import { VevaviTransferFiles } from '../import-export/vevavi-transfer-files.js';
import { desktopHostCopy } from '../windows/desktop-host-copy.js';
import type { DesktopHost } from './desktop-host.js';

/** The ways of files into the workspace and out of it. */
export function fileTransfers(host: DesktopHost): FileTransfers & { clipboard: VevaviClipboard } {
  const { shell, windows, paths, assets } = host;
  const { registry, grants, descriptors } = assets;
  const { applicationDataRoot, scratchRoot } = paths;
  // The runtime is fetched through a function because `host.runtime` may be set only after this
  // has run; its value copied here would stay as it was.
  const action = { getRuntime: () => host.runtime, windows, dialogs: shell.dialogs, grants, copies: host.copies };
  const downloadsFolder = shell.application.userFolder('downloads');
  return {
    assets: new AssetImport({ ...action, scratchRoot, pictureCopies: assets.pictureCopies }),
    transfers: new VevaviTransferFiles({ ...action, downloadsFolder }),
    exports: new ArtifactExport({ ...action, registry, descriptors, applicationDataRoot, downloadsFolder }),
    clipboard: new VevaviClipboardTransfer({
      ...action,
      registry,
      descriptors,
      scratchRoot,
      clipboard: systemClipboard(host),
    }),
    skills: new SkillIntakeImporter({ ...action, getArtifactRoot: () => host.layout?.artifactRoot }),
  };
}

function systemClipboard({ shell, paths, windows }: DesktopHost): SystemClipboard {
  const { platform } = process;
  // Linux, for example, takes this branch and gets a file below `state` for copied cards; a
  // clipboard helper is asked for only on macOS and Windows.
  if (platform !== 'darwin' && platform !== 'win32') {
    return new BrowserClipboard(shell.clipboard, join(paths.applicationDataRoot, 'state', 'copied-cards.json'));
  }
  return new SystemFileClipboard({
    helper: clipboardHelper(platform),
    shell: shell.clipboard,
    leaseRoot: join(paths.scratchRoot, 'clipboard-exports'),
    // A function, so the name follows the locale that holds when it is needed.
    fallbackName: () => desktopHostCopy(windows.locale, 'clipboard.fileFallback'),
  });
}
