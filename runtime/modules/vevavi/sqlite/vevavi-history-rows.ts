import type { VevaviHistoryNode } from '../domain/vevavi-history-difference.js';

/** The members of a node, in the order in which undo stores them, and their columns. */
export const nodeColumnNames = {
  id: 'id',
  kind: 'kind',
  groupId: 'group_id',
  x: 'x',
  y: 'y',
  width: 'width',
  height: 'height',
  filePath: 'file_path',
  currentRevisionId: 'current_revision_id',
  trashedAt: 'trashed_at',
  trashPath: 'trash_path',
  dataJson: 'data_json',
  rowNumber: 'rowid',
} as const satisfies Record<keyof VevaviHistoryNode, string>;

const nodeMembers = Object.keys(nodeColumnNames) as (keyof VevaviHistoryNode)[];

/** The node from the values of its row. A member without a value is left out. */
export function historyNode(values: readonly unknown[]): VevaviHistoryNode {
  const node: Record<string, unknown> = {};
  for (const [index, member] of nodeMembers.entries()) if (values[index] !== null) node[member] = values[index];
  return node as unknown as VevaviHistoryNode;
}

export function nodeColumns(node: VevaviHistoryNode): Record<string, string | number | null> {
  return Object.fromEntries(nodeMembers.map((member) => [nodeColumnNames[member], node[member] ?? null]));
}
