import { randomUUID } from 'node:crypto';
import { existsSync, lstatSync, mkdirSync } from 'node:fs';
import { dirname, extname, join } from 'node:path';
import {
  cutText,
  cutToBytes,
  deviceName,
  numberedNames,
  replaceForbiddenCharacters,
  safePathComponent,
  withoutTrailingDots,
} from '../../platform/file-names.js';
import { renameSync } from '../../platform/rename.js';
import { withoutFileEnding } from '../../shared/files/without-file-ending.js';
import { resolveProjectPath, withForwardSlashes } from './project-paths.js';

/** Holds the copies that revisions of nodes keep. */
export const managedRevisionsFolder = '.ambrel/revisions';

/** A free name for the content of a node. A node keeps its name as long as its content keeps its kind. */
export function uniqueNodeFileName(input: {
  vevaviRoot: string;
  title: string;
  /** Gives the extension. Without it, the content is text that we write ourselves. */
  sourceName?: string;
  currentFileName?: string;
  /** A card holds its name also while its file is missing. */
  isReserved?: (name: string) => boolean;
  /** How many names were found taken, by the first name: for callers that ask for many at one moment. */
  takenNames?: Map<string, number>;
}): string {
  const { vevaviRoot, title, sourceName, currentFileName, isReserved = () => false, takenNames } = input;
  const extension = sourceName === undefined ? '.md' : fileExtension(sourceName) || '.bin';
  if (currentFileName !== undefined && extname(currentFileName).toLowerCase() === extension.toLowerCase()) {
    return currentFileName;
  }
  const stem = nodeFileStem(title);
  let taken = takenNames?.get(stem + extension) ?? 0;
  for (const name of numberedNames(stem, extension, taken + 1)) {
    taken += 1;
    // A link counts, too, wherever it leads.
    if (lstatSync(join(vevaviRoot, name), { throwIfNoEntry: false }) || isReserved(name)) continue;
    takenNames?.set(stem + extension, taken);
    return name;
  }
  throw new Error('Could not allocate a unique filename for the Node');
}

/** What the file of a card is called, before its extension. */
export function nodeFileStem(title: string): string {
  return cutText(safePathComponent(withoutFileEnding(title), 'Node'), 60).replace(deviceName, '$&-');
}

/** Source names come from outside, and what counts as a separator depends on the platform. */
function fileExtension(sourceName: string): string {
  return replaceForbiddenCharacters(cutText(extname(sourceName), 20));
}

/** Where the copy of an older content of a node is kept. No folder is created. */
export function managedRevisionPath(input: {
  projectRoot: string;
  nodeId: string;
  revisionId: string;
  fileName: string;
  /** Given by who has looked at the way there. */
  revisionsRoot?: string;
}): string {
  const node = safePathComponent(input.nodeId, 'node');
  const revision = safePathComponent(input.revisionId, 'revision');
  const file = safeCopyName(input.fileName);
  const root = input.revisionsRoot ?? resolveProjectPath(input.projectRoot, managedRevisionsFolder);
  return resolveProjectPath(root, `${node}/${revision}/${file}`);
}

/** The ending tells what a file holds, so the cut of a long name must not take it. */
function safeCopyName(fileName: string): string {
  const name = safePathComponent(fileName, 'content.bin');
  const [ending = ''] = /\.[a-z\d]{1,10}$/i.exec(fileName) ?? [];
  if (name.endsWith(ending) || name.length > fileName.length) return name;
  return withoutTrailingDots(cutText(name, name.length - ending.length)) + ending;
}

export function nodeTrashTargetPath(projectRoot: string, nodeId: string, filePath: string): string {
  const fileName = safeCopyName(withForwardSlashes(filePath).split('/').at(-1)!);
  const folder = `.ambrel/trash/${safePathComponent(nodeId, 'node')}`;
  const path = resolveProjectPath(projectRoot, `${folder}/${fileName}`);
  if (!existsSync(path)) return path;
  return resolveProjectPath(projectRoot, `${folder}/${randomUUID()}-${cutToBytes(fileName, 200)}`);
}

export function moveNodeFileToTrash(projectRoot: string, nodeId: string, filePath: string): string {
  const target = nodeTrashTargetPath(projectRoot, nodeId, filePath);
  mkdirSync(dirname(target), { recursive: true });
  renameSync(filePath, target);
  return target;
}
