import { extname } from 'node:path';
import { isTextFileName } from '../../../shared/files/node-text-files.js';
import { uniqueNodeFileName } from '../../project-folder/node-file-places.js';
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

/** Where the content of an item goes: into the card's file if that has the extension of the item. */
export function itemFilePath(
  folders: CardFileNames,
  workspace: VevaviWorkspace,
  node: NamedNode,
  { name }: { name: string },
): string {
  const { filePath } = node;
  return filePath !== undefined && extname(name) === '' ? filePath : freeFilePath(folders, workspace, node, name);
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
