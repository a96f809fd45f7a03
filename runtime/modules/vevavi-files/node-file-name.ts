import { extname, parse } from 'node:path';
import { isTextFileName } from '../../../shared/files/node-text-files.js';
import { nodeFileStem, uniqueNodeFileName } from '../../project-folder/node-file-places.js';
import type { VevaviDocumentNode } from '../vevavi/domain/vevavi-document.js';
import type { VevaviWorkspace } from '../workspace/project-workspace.js';

/** What is known of the names in the folder of a canvas. */
export interface CardFileNames {
  isFileBound(vevaviId: string, filePath: string): boolean;
  /** Kept for one change, in which thousands of cards may have the same title. */
  takenNames?: Map<string, number>;
}

type NamedNode = Pick<VevaviDocumentNode, 'filePath' | 'data'>;

/** Where the text of a card goes: into its file if that is one for text. */
export function textFilePath(folders: CardFileNames, workspace: VevaviWorkspace, node: NamedNode): string {
  const { filePath = '' } = node;
  return isTextFileName(filePath) ? filePath : freeFilePath(folders, workspace, node);
}

/**
 * Where the content of an item goes: into the card's file if that has the extension of the item. Content that comes with
 * another title takes the name of that, unless somebody has given the file a name of its own.
 */
export function itemFilePath(
  folders: CardFileNames,
  workspace: VevaviWorkspace,
  node: NamedNode,
  { name }: { name: string },
  earlierTitle: string | undefined = node.data.title,
): string {
  const { filePath, data } = node;
  if (filePath !== undefined && extname(name) === '') return filePath;
  const isOutdated = nodeFileStem(data.title ?? '') !== nodeFileStem(earlierTitle ?? '');
  const named = isOutdated && isNamedAfter(filePath, earlierTitle) ? { data } : node;
  return freeFilePath(folders, workspace, named, name);
}

/** Files of cards with the same title are numbered. */
function isNamedAfter(filePath = '', title = ''): boolean {
  const { name } = parse(filePath);
  const stem = nodeFileStem(title);
  return name.startsWith(stem) && /^(?: \d+)?$/.test(name.slice(stem.length));
}

function freeFilePath(
  folders: CardFileNames,
  { vevaviId, vevaviRoot }: VevaviWorkspace,
  { filePath, data }: NamedNode,
  sourceName?: string,
): string {
  return uniqueNodeFileName({
    vevaviRoot,
    title: data.title ?? '',
    sourceName,
    currentFileName: filePath,
    isReserved: (name) => folders.isFileBound(vevaviId, name),
    takenNames: folders.takenNames,
  });
}
