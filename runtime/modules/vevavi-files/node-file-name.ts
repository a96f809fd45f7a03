import { extname, parse } from 'node:path';
import { isTextFileName } from '../../../shared/files/node-text-files.js';
import { nodeFileStem, uniqueNodeFileName } from '../../project-folder/node-file-places.js';
import type { VevaviDocumentNode } from '../vevavi/domain/vevavi-document.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import type { VevaviFileJournal } from '../vevavi/ports/vevavi-file-binding.js';
import type { VevaviWorkspace } from '../workspace/project-workspace.js';

/** Where the name of a file must be free, and the journal of the change that asks. */
export interface NamedFolder {
  documents: Pick<VevaviDocumentRepository, 'listCardFileNames'>;
  workspace: VevaviWorkspace;
  journal: VevaviFileJournal;
}

type NamedNode = Pick<VevaviDocumentNode, 'filePath' | 'data'>;

/** Where the text of a card goes: into its file if that is one for text. */
export function textFilePath(folder: NamedFolder, node: NamedNode): string {
  const { filePath = '' } = node;
  return isTextFileName(filePath) ? filePath : freeFilePath(folder, node);
}

/**
 * Where the content of an item goes: into the card's file if that has the extension of the item. Content that comes with
 * another title takes the name of that, unless somebody has given the file a name of its own.
 */
export function itemFilePath(
  folder: NamedFolder,
  node: NamedNode,
  { name }: { name: string },
  earlierTitle: string | undefined = node.data.title,
): string {
  const { filePath, data } = node;
  if (filePath !== undefined && extname(name) === '') return filePath;
  const isOutdated = nodeFileStem(data.title ?? '') !== nodeFileStem(earlierTitle ?? '');
  const named = isOutdated && isNamedAfter(filePath, earlierTitle) ? { data } : node;
  return freeFilePath(folder, named, name);
}

/** Files of cards with the same title are numbered. */
export function isNamedAfter(filePath = '', title = ''): boolean {
  const { name } = parse(filePath);
  const stem = nodeFileStem(title);
  return name.startsWith(stem) && /^(?: \d+)?$/.test(name.slice(stem.length));
}

function freeFilePath(
  { documents, workspace, journal }: NamedFolder,
  { filePath, data }: NamedNode,
  sourceName?: string,
): string {
  const isReserved = (name: string) => {
    const listNames = () => documents.listCardFileNames(workspace.vevaviId).map((card) => card.filePath.toLowerCase());
    journal.cardFileNames ??= new Set(listNames());
    return journal.cardFileNames.has(name.toLowerCase());
  };
  journal.takenNames ??= new Map();
  return uniqueNodeFileName({
    vevaviRoot: workspace.vevaviRoot,
    title: data.title ?? '',
    sourceName,
    currentFileName: filePath,
    isReserved,
    takenNames: journal.takenNames,
  });
}
