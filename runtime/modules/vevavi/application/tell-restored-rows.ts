/*
 * Turns the step from one set of rows to another into the changes that pages need to follow it.
 * Nodes that only moved are told as bare coordinates, and the others from their records as stored
 * once `write` has run. Where shown relations may differ, the graph of the canvas is read on both
 * sides of `write` and the two readings are compared. Relations come after the nodes in the
 * answer.
 */
import type { VevaviChange } from '../../../../shared/contracts/vevavi-document.js';
import {
  isSameElsewhere,
  isSameNode,
  type VevaviHistoryNode,
  type VevaviRows,
} from '../domain/vevavi-history-difference.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import { inTheirPlaces, readVevaviGraph, shownEdgeChanges } from './shown-edge-changes.js';
import { vevaviNodeUpsertChange } from './vevavi-document-delta-commit.js';

/** Lets `write` put the rows into their other state, and answers what pages have to hear to show that. */
export function tellRestoredRows(
  documents: VevaviDocumentRepository,
  vevaviId: string,
  { present, next }: { present: VevaviRows; next: VevaviRows },
  write: () => void,
): VevaviChange[] {
  // This has to happen before `write`, since afterwards the database can no longer give the
  // earlier graph.
  const graph = hasOtherGraph(present, next) ? readVevaviGraph(documents, vevaviId) : undefined;
  write();
  const changed = [...next.nodes.values()].filter((node) => !isSameNode(node, present.nodes.get(node.id)));
  const moved = new Set(changed.filter((node) => isMoved(present.nodes.get(node.id), node)));
  const written = changed.filter((node) => !moved.has(node));
  const moves = [...moved].map(({ id, x, y }) => ({ nodeId: id, x, y }));
  const changes = nodeChanges(documents, vevaviId, written, present);
  if (!graph) return [...moves, ...changes];
  const restored = readVevaviGraph(documents, vevaviId);
  return [...moves, ...inTheirPlaces(changes, graph, restored), ...shownEdgeChanges(graph, restored)];
}

/** Whether it may show other relations: for most steps, that need not be found out from all cards. */
function hasOtherGraph(present: VevaviRows, next: VevaviRows): boolean {
  // A missing row counts like one in the trash. A card trashed in `present` and active in `next`
  // gives false against true, so the graph is read; one that only moved gives true twice.
  const isOnCanvas = (node: VevaviHistoryNode | undefined) => node !== undefined && !node.trashedAt;
  // Size alone would miss one relation exchanged for another. With equal sizes, finding each id of
  // `next` in `present` proves that both have the same ids.
  return (
    [...next.nodes.values()].some((node) => isOnCanvas(node) !== isOnCanvas(present.nodes.get(node.id))) ||
    present.edges.size !== next.edges.size ||
    [...next.edges.keys()].some((id) => !present.edges.has(id))
  );
}

/** Only its place is new, as after most changes of many cards. */
function isMoved(present: VevaviHistoryNode | undefined, node: VevaviHistoryNode): boolean {
  return present !== undefined && !node.trashedAt && isSameElsewhere(node, present);
}

function nodeChanges(
  documents: VevaviDocumentRepository,
  vevaviId: string,
  nodes: readonly VevaviHistoryNode[],
  present: VevaviRows,
): VevaviChange[] {
  const trashed = nodes.filter(({ trashedAt }) => trashedAt);
  // Pages have those already that only leave the canvas.
  const isKnown = (node: VevaviHistoryNode) => {
    // With the trash fields taken from the new row, any difference left is one that pages have not
    // heard of. Such a card is sent in full before it is trashed.
    const { trashedAt, trashPath } = node;
    const known = present.nodes.get(node.id);
    return known !== undefined && !known.trashedAt && isSameNode({ ...known, trashedAt, trashPath }, node);
  };
  const told = nodes.filter((node) => !node.trashedAt || (isContent(node) && !isKnown(node)));
  const records = documents.findNodeRecords(vevaviId, told.map(idOf));
  // One `nodes.trashed` change has a single time for all its nodes, so three cards trashed at two
  // times make two changes.
  const times = new Set(trashed.map(({ trashedAt }) => trashedAt!));
  // Upserts come first and without `trashedAt`: a page gets the card as an active one, and the
  // change after it puts that card into the trash.
  return [
    ...records.map(({ trashedAt: _trashedAt, ...node }) => vevaviNodeUpsertChange(node)),
    ...[...times].map((trashedAt) => ({
      type: 'nodes.trashed' as const,
      nodeIds: trashed.filter((node) => node.trashedAt === trashedAt).map(idOf),
      trashedAt,
    })),
  ];
}

function isContent({ kind }: VevaviHistoryNode): boolean {
  return kind !== 'group' && kind !== 'operation';
}

const idOf = ({ id }: VevaviHistoryNode) => id;
