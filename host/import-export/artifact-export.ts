import { lstat, open } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { exportVerifiedAssetFile } from '../../platform/export-verified-asset-file.js';
import { sha256OfFile } from '../../platform/sha256-of-file.js';
import type { AssetAccessDescriptor } from '../../shared/contracts/assets.js';
import { commandLimits } from '../../shared/contracts/command-limits.js';
import { isRecord } from '../../shared/values/is-record.js';
import type { NativeActionDependencies } from '../asset-access/native-action.js';
import { desktopHostCopy } from '../windows/desktop-host-copy.js';
import { artifactExportDirectory, rememberArtifactExportDirectory } from './artifact-export-directory.js';
import { artifactExportFileName } from './artifact-export-file-name.js';
import { bracketedNames } from './bracketed-names.js';
import { type AdmittedExport, type ExportAccess, withClaimedExports } from './claimed-export.js';
import type { CopiesUnderWay } from './copies-under-way.js';

export interface ArtifactExportDependencies extends Omit<NativeActionDependencies, 'getRuntime'>, ExportAccess {
  applicationDataRoot: string;
  downloadsFolder: string;
  copies: CopiesUnderWay;
}

const maxTitleLength = 500;

/** Saves media where the user wants them. Its arguments come from a page as they are. */
export class ArtifactExport {
  readonly #dependencies: ArtifactExportDependencies;

  constructor(dependencies: ArtifactExportDependencies) {
    this.#dependencies = dependencies;
  }

  /** False when the user changes their mind. */
  async saveArtifact(exportToken: unknown, suggestedTitle: unknown): Promise<boolean> {
    const { dialogs, windows } = this.#dependencies;
    const owner = windows.mainWindow;
    if (!owner || typeof exportToken !== 'string') return false;
    const title = parseTitle(suggestedTitle);
    return withClaimedExports(this.#dependencies, [exportToken], async ([claim]) => {
      const file = await claim!.resolve();
      const destination = await dialogs.save({
        owner,
        title: desktopHostCopy(windows.locale, 'dialog.artifact.save'),
        defaultPath: join(await this.#folder(), fileName(file, title)),
      });
      if (!destination) return false;
      const admitted = await claim!.admit(file);
      await this.#dependencies.copies.finish(() => this.#export(admitted, destination));
      return true;
    });
  }

  /** Saves into one folder, in which nothing is overwritten. Answers how many were saved. */
  async saveArtifacts(items: unknown): Promise<number> {
    const { dialogs, windows } = this.#dependencies;
    const owner = windows.mainWindow;
    if (!owner || !Array.isArray(items)) return 0;
    const wanted = parseItems(items);
    const tokens = wanted.map(({ exportToken }) => exportToken);
    return withClaimedExports(this.#dependencies, tokens, async (claims) => {
      const files = await Promise.all(claims.map((claim) => claim.resolve()));
      const [folder] = await dialogs.open({
        owner,
        title: desktopHostCopy(windows.locale, 'dialog.artifact.saveMany', { count: files.length }),
        choose: 'folder',
        createFolder: true,
        defaultPath: await this.#folder(),
      });
      if (!folder) return 0;
      const admitted = await Promise.all(claims.map((claim, index) => claim.admit(files[index]!)));
      await this.#dependencies.copies.finish(async () => {
        for (const [index, file] of admitted.entries()) {
          const name = fileName(file.descriptor, wanted[index]!.title);
          await this.#export(file, await freePath(folder, name, file.descriptor));
        }
      });
      return files.length;
    });
  }

  #folder(): Promise<string> {
    const { applicationDataRoot, downloadsFolder } = this.#dependencies;
    return artifactExportDirectory(applicationDataRoot, downloadsFolder);
  }

  async #export({ descriptor, complete }: AdmittedExport, destination: string): Promise<void> {
    await exportVerifiedAssetFile(descriptor, destination, { afterCommit: complete });
    await rememberArtifactExportDirectory(this.#dependencies.applicationDataRoot, dirname(destination));
  }
}

function parseItems(items: unknown[]): { exportToken: string; title?: string }[] {
  if (items.length < 2 || items.length > commandLimits.nodes) throw new Error('Bulk Artifact export count is invalid');
  return items.map((item) => {
    if (!isRecord(item)) throw new Error('Bulk export input is invalid');
    if (typeof item.exportToken !== 'string') throw new Error('Artifact export grant is invalid');
    return { exportToken: item.exportToken, title: parseTitle(item.suggestedTitle) };
  });
}

function parseTitle(value: unknown): string | undefined {
  if (value === undefined || value === null) return undefined;
  if (typeof value !== 'string' || value.length > maxTitleLength) throw new Error('Artifact export title is invalid');
  return value;
}

function fileName({ name, kind, assetRef }: AssetAccessDescriptor, title: string | undefined): string {
  return artifactExportFileName({ title, originalName: name, kind, versionId: assetRef.versionId });
}

/** Where the file was saved before, or where nothing stands yet. */
async function freePath(folder: string, name: string, file: AssetAccessDescriptor): Promise<string> {
  for (const candidate of bracketedNames(name)) {
    const path = join(folder, candidate);
    const status = await lstat(path).catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT') return undefined;
      throw error;
    });
    if (!status || (status.isFile() && status.size === file.totalBytes && (await holds(path, file)))) return path;
  }
  throw new Error(`No name is free for ${name}`);
}

/** False also of a file that the user may not read. */
async function holds(path: string, { contentHash }: AssetAccessDescriptor): Promise<boolean> {
  const handle = await open(path, 'r').catch(() => undefined);
  if (!handle) return false;
  try {
    return (await sha256OfFile(handle)) === contentHash;
  } finally {
    await handle.close();
  }
}
