import type { VevaviHistoryNode } from '../ports/vevavi-history-repository.js';

export interface VevaviRestore {
  /** Where the files went that this restore has moved into the trash, by node id. */
  trashPaths: ReadonlyMap<string, string>;
  timestamp: string;
}

/**
 * What the rows of a canvas become when it goes back to an earlier state. Nothing is deleted: a node that did not exist
 * then goes into the trash.
 */
export function restoredNodes(
  current: readonly VevaviHistoryNode[],
  earlier: readonly VevaviHistoryNode[],
  { trashPaths, timestamp }: VevaviRestore,
): VevaviHistoryNode[] {
  const known = new Map(current.map((node) => [node.id, node]));
  const restored = earlier.map((node) => {
    const present = known.get(node.id);
    return present ? restoredNode(present, node, trashPaths.get(node.id)) : node;
  });
  const earlierIds = new Set(earlier.map(({ id }) => id));
  const newer = current
    .filter(({ id }) => !earlierIds.has(id))
    .map((node) => ({ ...node, trashedAt: timestamp, trashPath: trashPaths.get(node.id) ?? node.trashPath }));
  return [...restored, ...newer];
}

function restoredNode(
  present: VevaviHistoryNode,
  earlier: VevaviHistoryNode,
  movedTo: string | undefined,
): VevaviHistoryNode {
  // A file in the trash is where it was last put, which need not be where the earlier state had it.
  const trashPath = present.trashedAt ? present.trashPath : earlier.trashPath;
  return {
    ...earlier,
    ...(hasFileContent(present) && {
      // One file has one content, so its kind and data stay with it. It keeps its own history, in the node's revisions.
      kind: present.kind,
      filePath: present.filePath,
      currentRevisionId: present.currentRevisionId,
      dataJson: withFrameOf(present.dataJson, earlier.dataJson),
    }),
    trashPath: earlier.trashedAt ? (movedTo ?? trashPath) : undefined,
  };
}

function hasFileContent({ filePath, currentRevisionId }: VevaviHistoryNode): boolean {
  return filePath !== undefined || currentRevisionId !== undefined;
}

/** Members of the data that say how large a card is drawn: they are part of the canvas, not of the file. */
const frameMembers = ['width', 'height', 'resizeMode'];

function withFrameOf(dataJson: string, earlierJson: string): string {
  if (dataJson === earlierJson) return dataJson;
  const data = JSON.parse(dataJson) as Record<string, unknown>;
  const earlier = JSON.parse(earlierJson) as Record<string, unknown>;
  for (const member of frameMembers) {
    if (earlier[member] === undefined) delete data[member];
    else data[member] = earlier[member];
  }
  return JSON.stringify(data);
}
