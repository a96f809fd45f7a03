/*
 * Saves media and text cards to places that the user picks in a dialog. Media are resolved from
 * their tokens before the dialog and admitted after it; texts have no token and are looked up
 * through the runtime once the folder is known. The copying then runs inside copies.finish. A
 * finished media export remembers its folder, and the next dialog starts there while that folder
 * can still be used.
 */
import { lstat, open } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { exportVerifiedAssetFile } from '../../platform/export-verified-asset-file.js';
import { inspectImportedAssetFile } from '../../platform/inspect-imported-asset-file.js';
import { sha256OfFile } from '../../platform/sha256-of-file.js';
import type { ExactFile } from '../../platform/verified-asset-source.js';
import type { AssetAccessDescriptor } from '../../shared/contracts/assets.js';
import { commandLimits } from '../../shared/contracts/command-limits.js';
import { isRecord } from '../../shared/values/is-record.js';
import type { NativeActionDependencies } from '../asset-access/native-action.js';
import { desktopHostCopy } from '../windows/desktop-host-copy.js';
import { artifactExportDirectory, rememberArtifactExportDirectory } from './artifact-export-directory.js';
import { artifactExportFileName, textFileName } from './artifact-export-file-name.js';
import { bracketedNames } from './bracketed-names.js';
import { type AdmittedExport, type ExportAccess, withClaimedExports } from './claimed-export.js';
import type { CopiesUnderWay } from './copies-under-way.js';

export interface ArtifactExportDependencies extends NativeActionDependencies, ExportAccess {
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
    // Without a main window or a token in text form the answer is the same as for a cancelled
    // dialog. An invalid title throws instead, before anything is claimed.
    if (!owner || typeof exportToken !== 'string') return false;
    const title = parseTitle(suggestedTitle);
    return withClaimedExports(this.#dependencies, [exportToken], async ([claim]) => {
      // This comes before the dialog because the proposed file name needs the name, kind and
      // version from the descriptor.
      const file = await claim!.resolve();
      const destination = await dialogs.save({
        owner,
        title: desktopHostCopy(windows.locale, 'dialog.artifact.save'),
        defaultPath: join(await this.#folder(), fileName(file, title)),
      });
      if (!destination) return false;
      // The dialog may have been open for a long time, so the file found before it is put to the
      // claim again before anything is written.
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
    // Tokens, claims, files and admitted exports all follow the order of this list, and the title
    // is found later by the same index. Sorting or filtering any one of them alone would give
    // files the wrong names.
    const media = wanted.filter((item) => 'exportToken' in item);
    const texts = wanted.filter((item) => 'nodeId' in item);
    const tokens = media.map(({ exportToken }) => exportToken);
    return withClaimedExports(this.#dependencies, tokens, async (claims) => {
      const files = await Promise.all(claims.map((claim) => claim.resolve()));
      const [folder] = await dialogs.open({
        owner,
        title: desktopHostCopy(windows.locale, 'dialog.artifact.saveMany', { count: wanted.length }),
        choose: 'folder',
        createFolder: true,
        defaultPath: await this.#folder(),
      });
      // A cancelled dialog yields an empty list, so folder is undefined here.
      if (!folder) return 0;
      const admitted = await Promise.all(claims.map((claim, index) => claim.admit(files[index]!)));
      // Whatever somebody has written until now belongs to them.
      const textFiles = await Promise.all(texts.map((text) => this.#findText(text)));
      await this.#dependencies.copies.finish(async () => {
        // The files are written one after another because freePath looks at what already lies in
        // the folder. If two items share a name, the second must find the first one finished; side
        // by side, both could choose the same path.
        for (const [index, file] of admitted.entries()) {
          const name = fileName(file.descriptor, media[index]!.title);
          // Media go through the export even when freePath has found an equal file, because the
          // claim's complete callback is handed over there.
          await this.#export(file, await freePath(folder, name, file.descriptor));
        }
        for (const { name, file } of textFiles) {
          const destination = await freePath(folder, name, file);
          // The path is either unused or already holds this very text. In the second case there is
          // nothing to write.
          if (!(await holds(destination, file))) await exportVerifiedAssetFile(file, destination);
        }
      });
      // Counts the items asked for, including texts that were in the folder already. A failing
      // item throws, so a partial count is never returned.
      return wanted.length;
    });
  }

  /** The file of a text card, which has no token: it is the card itself, and others may write in it. */
  async #findText({ nodeId, title }: WantedText): Promise<{ name: string; file: ExactFile }> {
    // Throws where the public methods would quietly answer false or 0: by now the user has chosen
    // a folder and expects files in it.
    const { getRuntime, grants } = this.#dependencies;
    const sessionId = grants.activeAssetGrantSessionId;
    const runtime = getRuntime();
    if (!runtime || !sessionId) throw new Error('No canvas is open whose texts could be saved');
    const { runtimeLocator } = await runtime.query({ type: 'vevavi.node.file.resolve', sessionId, nodeId });
    // Others may change the text at any moment, so size and hash are taken once here. Comparisons
    // with files in the folder use this state.
    const { totalBytes, contentHash } = await inspectImportedAssetFile(runtimeLocator);
    return { name: textFileName(title, runtimeLocator), file: { runtimeLocator, totalBytes, contentHash } };
  }

  #folder(): Promise<string> {
    const { applicationDataRoot, downloadsFolder } = this.#dependencies;
    return artifactExportDirectory(applicationDataRoot, downloadsFolder);
  }

  async #export({ descriptor, complete }: AdmittedExport, destination: string): Promise<void> {
    // The order matters: when the export throws, the folder is not remembered.
    await exportVerifiedAssetFile(descriptor, destination, { afterCommit: complete });
    await rememberArtifactExportDirectory(this.#dependencies.applicationDataRoot, dirname(destination));
  }
}

interface WantedText {
  nodeId: string;
  title?: string;
}

function parseItems(items: unknown[]): ({ exportToken: string; title?: string } | WantedText)[] {
  // A lone text card is allowed, while a lone media item is refused here, since saveArtifact
  // handles that case. Otherwise there must be at least two items and no more than the node limit.
  const isOneText = items.length === 1 && isRecord(items[0]) && 'nodeId' in items[0];
  if ((items.length < 2 && !isOneText) || items.length > commandLimits.nodes) {
    throw new Error('Bulk Artifact export count is invalid');
  }
  // One bad item refuses the whole list, before any token is claimed or a dialog opens.
  return items.map((item) => {
    if (!isRecord(item)) throw new Error('Bulk export input is invalid');
    const { exportToken, nodeId, suggestedTitle } = item;
    const title = parseTitle(suggestedTitle);
    // The token is looked at first, so an item with both a token and a node ID counts as media.
    if (typeof exportToken === 'string') return { exportToken, title };
    if (typeof nodeId === 'string' && nodeId !== '') return { nodeId, title };
    throw new Error('Artifact export grant is invalid');
  });
}

function parseTitle(value: unknown): string | undefined {
  if (value === undefined || value === null) return undefined;
  // A title of exactly 500 UTF-16 units passes. A longer one is refused here and not shortened.
  if (typeof value !== 'string' || value.length > maxTitleLength) throw new Error('Artifact export title is invalid');
  return value;
}

function fileName({ name, kind, assetRef }: AssetAccessDescriptor, title: string | undefined): string {
  return artifactExportFileName({ title, originalName: name, kind, versionId: assetRef.versionId });
}

/** Where the file was saved before, or where nothing stands yet. */
async function freePath(folder: string, name: string, file: ExactFile): Promise<string> {
  for (const candidate of bracketedNames(name)) {
    const path = join(folder, candidate);
    // lstat does not follow links, so a symbolic link counts as an occupied name even when its
    // target is gone. Only ENOENT means free; any other error, such as a denied folder, ends the
    // search.
    const status = await lstat(path).catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT') return undefined;
      throw error;
    });
    // The cheap tests come first, so a file is hashed only when its size already fits. An equal
    // file is reused, which keeps a repeated save from piling up bracketed copies.
    if (!status || (status.isFile() && status.size === file.totalBytes && (await holds(path, file)))) return path;
  }
  throw new Error(`No name is free for ${name}`);
}

/** False also of a file that the user may not read. */
async function holds(path: string, { contentHash }: ExactFile): Promise<boolean> {
  // A file that cannot be opened counts as different, so freePath goes on to the next name.
  const handle = await open(path, 'r').catch(() => undefined);
  if (!handle) return false;
  try {
    return (await sha256OfFile(handle)) === contentHash;
  } finally {
    // Runs also when hashing fails, so the handle does not stay open.
    await handle.close();
  }
}
