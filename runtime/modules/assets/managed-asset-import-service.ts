import { existsSync, lstatSync, mkdirSync, readdirSync, utimesSync } from 'node:fs';
import { extname, isAbsolute, join, parse } from 'node:path';
import type { MediaKind } from '../../../shared/contracts/foundation.js';
import { isSupportedLocalAssetSize } from '../../../shared/files/asset-size-policy.js';
import { isSha256 } from '../../../shared/values/is-sha256.js';
import { copyContentAtomic } from '../../project-folder/copy-content.js';
import { type FileContentIdentity, readFileIdentity } from '../../project-folder/identify-file.js';

export interface ManagedAssetInput {
  id: string;
  name: string;
  kind: MediaKind;
  localPath: string;
  size: number;
  contentHash?: string;
}

/**
 * Keeps copies of imported files under the digest of their content, so that the library does not depend on the place
 * that a file was imported from.
 */
export class ManagedAssetImportService {
  readonly #managedRoot: string;

  constructor(managedRoot: string) {
    this.#managedRoot = managedRoot;
  }

  /** Gives the asset with the path, size and digest of its copy. A large file holds nobody up. */
  async copy<T extends ManagedAssetInput>(asset: T): Promise<T & { contentHash: string }> {
    const identity = await inspectSource(asset);
    const localPath = this.#targetPath(asset.name, identity.contentHash);
    // A damaged copy under this name is replaced, or the file could never be imported again.
    if (await holdsContent(localPath, identity)) {
      // So that nobody takes it for a forgotten one before this import names it.
      utimesSync(localPath, new Date(), new Date());
    } else {
      await copyContentAtomic(asset.localPath, localPath);
      if (!(await holdsContent(localPath, identity))) {
        throw new Error('Managed asset library replica does not match the imported file');
      }
    }
    return { ...asset, localPath, size: identity.byteSize, contentHash: identity.contentHash };
  }

  /** Lists all copies. Names of files are not kept. */
  list(): { path: string; contentHash: string }[] {
    const names = existsSync(this.#managedRoot)
      ? readdirSync(this.#managedRoot, { recursive: true, encoding: 'utf8' })
      : [];
    return names.flatMap((relativePath) => {
      const { name: contentHash } = parse(relativePath);
      return isSha256(contentHash) ? { path: join(this.#managedRoot, relativePath), contentHash } : [];
    });
  }

  #targetPath(name: string, contentHash: string): string {
    const bucket = join(this.#managedRoot, contentHash.slice(0, 2));
    for (const directory of [this.#managedRoot, bucket]) {
      const status = lstatSync(directory, { throwIfNoEntry: false });
      if (!status) mkdirSync(directory, { recursive: true });
      else if (!status.isDirectory()) throw new Error('Managed asset library directory is unavailable');
    }
    const extension = extname(name).toLowerCase();
    return join(bucket, `${contentHash}${/^\.[a-z0-9]{1,19}$/.test(extension) ? extension : '.bin'}`);
  }
}

async function inspectSource({ localPath, size, contentHash }: ManagedAssetInput): Promise<FileContentIdentity> {
  if (!isAbsolute(localPath)) throw new Error('Asset library import source path must be absolute');
  if (!lstatSync(localPath).isFile()) throw new Error('Asset library import source must be a regular file');
  const identity = await readFileIdentity(localPath, messages);
  if (!isSupportedLocalAssetSize(identity.byteSize)) throw new Error('Asset library import file size is invalid');
  if (identity.byteSize !== size) throw new Error('Asset library import file size does not match inspection');
  if (contentHash !== undefined && identity.contentHash !== contentHash) {
    throw new Error('Asset library import file content does not match inspection');
  }
  return identity;
}

async function holdsContent(path: string, expected: FileContentIdentity): Promise<boolean> {
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (!status) return false;
  if (!status.isFile()) throw new Error('Managed asset library replica is not a regular file');
  if (status.size !== expected.byteSize) return false;
  return (await readFileIdentity(path, messages)).contentHash === expected.contentHash;
}

const messages = {
  notRegular: 'Asset library import source must be a regular file',
  cutShort: 'Asset library import file changed while it was read',
};
