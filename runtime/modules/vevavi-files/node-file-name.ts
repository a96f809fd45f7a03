import { existsSync } from 'node:fs';
import { extname, parse } from 'node:path';
import { numberedNames } from '../../../platform/file-names.js';
import { isTextFileName } from '../../../shared/files/node-text-files.js';
import { uniqueNodeFileName } from '../../project-folder/node-file-places.js';
import { resolveVevaviPath } from '../../project-folder/project-paths.js';
import type { VevaviDocumentNode } from '../vevavi/domain/vevavi-document.js';
import type { VevaviWorkspace } from '../workspace/project-workspace.js';
import type { VevaviWorkspacePersistenceRepository } from './vevavi-file-hosts.js';

type Folders = Pick<VevaviWorkspacePersistenceRepository, 'isFileBound'>;
type NamedNode = Pick<VevaviDocumentNode, 'filePath' | 'data'>;

/** Where the text of a card goes: into its file if that is one for text. */
export function textFilePath(folders: Folders, workspace: VevaviWorkspace, node: NamedNode): string {
  const { filePath = '' } = node;
  return isTextFileName(filePath) ? filePath : freeFilePath(folders, workspace, node);
}

/** Where the content of an item goes: into the card's file if that has the extension of the item. */
export function itemFilePath(
  folders: Folders,
  workspace: VevaviWorkspace,
  node: NamedNode,
  { name }: { name: string },
): string {
  const { filePath } = node;
  return filePath !== undefined && extname(name) === '' ? filePath : freeFilePath(folders, workspace, node, name);
}

function freeFilePath(
  folders: Folders,
  { vevaviId, vevaviRoot }: VevaviWorkspace,
  { filePath, data }: NamedNode,
  sourceName?: string,
): string {
  const name = uniqueNodeFileName({ vevaviRoot, title: data.title ?? '', sourceName, currentFileName: filePath });
  // A card holds its name also while its file is missing.
  if (name === filePath || !folders.isFileBound(vevaviId, name)) return name;
  const { name: stem, ext } = parse(name);
  for (const candidate of numberedNames(stem, ext)) {
    if (existsSync(resolveVevaviPath(vevaviRoot, candidate)) || folders.isFileBound(vevaviId, candidate)) continue;
    return candidate;
  }
  throw new Error('Could not allocate a unique filename for the Node');
}
