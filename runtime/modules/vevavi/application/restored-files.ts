import { posix, resolve } from 'node:path';
import { cutToBytes, numberedNames } from '../../../../platform/file-names.js';
import { nodeTrashTargetPath } from '../../../project-folder/node-file-places.js';
import { projectRelativePath, resolveProjectEntry, withForwardSlashes } from '../../../project-folder/project-paths.js';
import type { VevaviWorkspace } from '../../workspace/project-workspace.js';
import type { VevaviHistoryNode } from '../domain/vevavi-history-difference.js';
import { isThere, type VevaviFileMove } from './vevavi-file-moves.js';

type FileState = Pick<VevaviHistoryNode, 'id' | 'filePath' | 'trashedAt' | 'trashPath'>;

export interface RestoredFiles {
  moves: VevaviFileMove[];
  /** Where files go that leave the canvas, relative to the project, by node id. */
  trashPaths: Map<string, string>;
  /** New names of files that return while another card has taken theirs, relative to the canvas folder, by node id. */
  newNames: Map<string, string>;
  /** Where empty cards get a file again, by node id. */
  refilled: Map<string, string>;
}

/**
 * What has to move so that the files are where an earlier state of the canvas has its cards: on the canvas or in the
 * trash. Looks at the disk, but changes nothing.
 */
export function planRestoredFiles(
  { projectRoot, vevaviRoot }: Pick<VevaviWorkspace, 'projectRoot' | 'vevaviRoot'>,
  current: readonly FileState[],
  earlier: readonly FileState[],
  /** The names of cards on the canvas that are in neither list. */
  otherNames: readonly string[] = [],
): RestoredFiles {
  const staying = new Set(earlier.filter(({ trashedAt }) => !trashedAt).map(({ id }) => id));
  const emptied = new Set(earlier.filter(({ filePath }) => !filePath).map(({ id }) => id));
  const moves: VevaviFileMove[] = [];
  const trashPaths = new Map<string, string>();
  const newNames = new Map<string, string>();
  const refilled = new Map<string, string>();
  const freed = new Set<string>();
  const pathOf = (name: string) => resolve(vevaviRoot, withForwardSlashes(name));
  const taken = new Set(otherNames.map(pathOf));

  // Into the trash first: that frees the names which other files return to.
  for (const { id, filePath, trashedAt } of current) {
    if (trashedAt || !filePath) continue;
    // In the folder, the file of a card that is empty again would become another card.
    if (staying.has(id) && !emptied.has(id)) {
      // Its file is not touched, so it need not be looked at: that would take longer than the rest of most steps.
      taken.add(pathOf(filePath));
      continue;
    }
    const source = resolveProjectEntry(vevaviRoot, filePath);
    if (isThere(source) && !freed.has(source)) {
      const target = nodeTrashTargetPath(projectRoot, id, source);
      moves.push({ source, target });
      trashPaths.set(id, projectRelativePath(projectRoot, target));
      freed.add(source);
    }
  }

  const earlierPaths = new Map(earlier.map(({ id, filePath }) => [id, filePath]));
  for (const { id, filePath: present, trashedAt, trashPath } of current) {
    const filePath = present ?? earlierPaths.get(id);
    if (!staying.has(id) || !filePath || (!trashedAt && present)) continue;
    const source = trashedAt && trashPath ? resolveProjectEntry(projectRoot, trashPath) : undefined;
    const hasFile = !trashedAt || (source !== undefined && isThere(source));
    const isTaken = (path: string) => taken.has(path) || (hasFile && isThere(path) && !freed.has(path));
    const name = freeName(filePath, (candidate) => !isTaken(resolveProjectEntry(vevaviRoot, candidate)));
    const target = resolveProjectEntry(vevaviRoot, name);
    taken.add(target);
    if (name !== filePath) newNames.set(id, name);
    if (!trashedAt) refilled.set(id, target);
    else if (source && hasFile) moves.push({ source, target });
  }
  return { moves, trashPaths, newNames, refilled };
}

function freeName(filePath: string, isFree: (candidate: string) => boolean): string {
  if (isFree(filePath)) return filePath;
  const { dir, name, ext } = posix.parse(withForwardSlashes(filePath));
  // A name may have 255 bytes, and this one gets a number.
  for (const candidate of numberedNames(posix.join(dir, cutToBytes(name, 200)), ext)) {
    if (isFree(candidate)) return candidate;
  }
  throw new Error('Could not allocate a unique filename for the Node');
}
