import { randomUUID } from 'node:crypto';
import { lstat, mkdir, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { AssetAccessDescriptor } from '../../shared/contracts/assets.js';
import { bracketedNames } from '../import-export/bracketed-names.js';
import { safeClipboardExportFileName } from './safe-clipboard-export-file-name.js';
import { copyVerifiedFile } from './verified-file.js';

const staleLeaseAgeMs = 7 * 24 * 60 * 60 * 1000;

/** Copies the files into a new folder, under readable names that no two of them share. Other programs read them there. */
export async function leaseFiles(
  root: string,
  files: readonly AssetAccessDescriptor[],
  fallbackName: string,
): Promise<{ folder: string; filePaths: string[] }> {
  const folder = join(root, randomUUID());
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const taken = new Set<string>();
  const filePaths: string[] = [];
  try {
    for (const file of files) {
      const copy = join(folder, freeName(safeClipboardExportFileName(file.name, fallbackName), taken));
      await copyVerifiedFile(file, copy);
      filePaths.push(copy);
    }
    return { folder, filePaths };
  } catch (error) {
    await rm(folder, { recursive: true, force: true });
    throw error;
  }
}

function freeName(wanted: string, taken: Set<string>): string {
  for (const name of bracketedNames(wanted)) {
    // Many file systems do not tell capital letters from others.
    const key = name.toLowerCase();
    if (taken.has(key)) continue;
    taken.add(key);
    return name;
  }
  throw new Error('Could not allocate a unique system Clipboard filename');
}

/** Removes the copies of earlier starts. The clipboard may still name newer ones. */
export async function removeStaleLeases(root: string, now = Date.now()): Promise<void> {
  for (const name of await readdir(root).catch(() => [])) {
    const folder = join(root, name);
    const status = await lstat(folder).catch(() => undefined);
    if (!status?.isDirectory() || now - status.mtimeMs <= staleLeaseAgeMs) continue;
    // The next start tries again.
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}
