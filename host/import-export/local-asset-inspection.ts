import { randomUUID } from 'node:crypto';
import { lstat, readdir, realpath } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import { forEachAtOnce } from '../../platform/for-each-at-once.js';
import { inspectImportedAssetFile } from '../../platform/inspect-imported-asset-file.js';
import { vevaviFileKind } from '../../platform/vevavi-file-kind.js';
import type { LocalAssetImport } from '../../shared/contracts/assets.js';
import type { RuntimeCommandCompleted } from '../../shared/contracts/runtime-commands.js';
import { ActionRefusal } from './action-refusal.js';

const maxPathLength = 8_192;
const maxImportedAssetFiles = 1_000;
const importInspectionConcurrency = 2;

/** Compares names as people count: 2 before 10. */
const { compare: byName } = new Intl.Collator(undefined, { numeric: true });

/**
 * The files that the user has dropped or pasted, and those in dropped folders, each of them once. Links are left out,
 * since they may lead anywhere, and so is what a folder hides.
 */
export async function collectImportedAssetFiles(paths: unknown): Promise<string[]> {
  const invalid = 'Imported asset path is invalid';
  if (!Array.isArray(paths) || paths.length < 1) throw new Error(invalid);
  const tooMany = () =>
    new ActionRefusal('import_too_many_files', `An import may bring at most ${maxImportedAssetFiles} files`);
  if (paths.length > maxImportedAssetFiles) throw tooMany();
  const files = new Set<string>();
  const visit = async (path: string): Promise<void> => {
    const status = await lstat(path);
    if (status.isFile()) {
      files.add(await realpath(path));
      if (files.size > maxImportedAssetFiles) throw tooMany();
    } else if (status.isDirectory()) {
      const names = (await readdir(path)).filter((name) => !name.startsWith('.'));
      for (const name of names.sort(byName)) await visit(join(path, name));
    }
  };
  for (const path of paths) {
    if (typeof path !== 'string' || path === '' || path.length > maxPathLength) throw new Error(invalid);
    await visit(resolve(path));
  }
  if (!files.size) throw new ActionRefusal('import_without_files', 'No regular files are available to import');
  return [...files];
}

/**
 * Has those added that can be read, and names the others: one bad spot on a memory card must not keep back all its photos.
 * Reads each file whole, so that the runtime can tell whether it gets the same one.
 */
export async function addLocalAssets(
  paths: readonly string[],
  add: (assets: LocalAssetImport[]) => Promise<RuntimeCommandCompleted>,
): Promise<RuntimeCommandCompleted> {
  const assets: (LocalAssetImport | undefined)[] = Array(paths.length);
  const failures = new Map<string, unknown>();
  const inspect = async ([index, path]: [number, string]) => {
    try {
      assets[index] = await inspectLocalAsset(path);
    } catch (error) {
      failures.set(path, error);
    }
  };
  await forEachAtOnce([...paths.entries()], inspect, importInspectionConcurrency);
  const [failure] = failures.values();
  const readable = assets.filter((asset) => asset !== undefined);
  if (!readable.length) throw failure;
  const added = await add(readable);
  return failures.size ? { ...added, unreadNames: [...failures.keys()].map((path) => basename(path)) } : added;
}

async function inspectLocalAsset(localPath: string): Promise<LocalAssetImport> {
  const kind = vevaviFileKind(localPath);
  const { totalBytes: size, ...identity } = await inspectImportedAssetFile(localPath, {
    imageDimensions: kind === 'image',
  });
  return { id: randomUUID(), name: basename(localPath), kind, localPath, size, ...identity };
}
