import { membersLeftOut } from '../../../shared/contracts/card-data.js';
import type { Point, Size } from '../../../shared/contracts/foundation.js';
import { oneOf } from '../../../shared/contracts/value-tests.js';
import type { NodeRevision, VevaviNodeData } from '../../../shared/contracts/vevavi.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { validateVevaviSubgraph } from '../vevavi/domain/validate-vevavi-subgraph.js';
import type { VevaviDocumentNode } from '../vevavi/domain/vevavi-document.js';
import { resolveVevaviNodeSize, type VevaviNodeSizes } from '../vevavi/layout/vevavi-node-size.js';

/** Cards, their groups and their relations, apart from the canvas on which they were. */
export interface VevaviFragment {
  schema: typeof fragmentSchema;
  title: string;
  nodes: VevaviFragmentNode[];
  edges: VevaviFragmentEdge[];
  createdAt: string;
}

export interface VevaviFragmentNode {
  sourceNodeId: string;
  kind: (typeof vevaviTransferKinds)[number];
  /** The group of the card, if that is in the fragment too. */
  groupSourceNodeId?: string;
  /** The place of the card from the upper left corner of all of them. */
  position: Point;
  /** The size in which the card was shown. */
  size?: Size;
  data: VevaviNodeData;
  /** How an agent or a model made what the card holds, so that a copy can be made anew when the original is gone. */
  recipe?: Record<string, unknown>;
}

interface VevaviFragmentEdge {
  sourceNodeId: string;
  targetNodeId: string;
}

const fragmentSchema = 'ambrel.vevavi-fragment.v1';
/** Cards of finished work are the history of their canvas, and stay there. */
export const vevaviTransferKinds = ['group', 'source', 'instruction', 'collection', 'artifact'] as const;

/** What holds only for the original: where its files lie, and the work from which it came. */
const originalOnly = membersLeftOut('for this machine');

export function takeVevaviFragment(input: {
  title: string;
  nodes: readonly VevaviDocumentNode[];
  edges: readonly { source: string; target: string }[];
  revisions: ReadonlyMap<string, readonly NodeRevision[]>;
  measuredSizes: VevaviNodeSizes;
  createdAt: string;
}): VevaviFragment {
  const { title, nodes, edges, revisions, measuredSizes, createdAt } = input;
  const taken = new Set(nodes.map(({ id }) => id));
  const corner = upperLeft(nodes);
  return {
    schema: fragmentSchema,
    title,
    nodes: nodes.map((node) => ({
      sourceNodeId: node.id,
      kind: node.kind as VevaviFragmentNode['kind'],
      ...(node.groupId && taken.has(node.groupId) && { groupSourceNodeId: node.groupId }),
      position: { x: Math.round(node.x - corner.x), y: Math.round(node.y - corner.y) },
      size: resolveVevaviNodeSize(node, measuredSizes),
      data: cloneFragmentData(node.data),
      recipe: recipeOf(node, revisions.get(node.id)),
    })),
    edges: edges
      .filter(({ source, target }) => taken.has(source) && taken.has(target))
      .map(({ source, target }) => ({ sourceNodeId: source, targetNodeId: target })),
    createdAt,
  };
}

export function upperLeft(points: readonly Point[]): Point {
  return {
    x: points.reduce((least, { x }) => Math.min(least, x), Infinity),
    y: points.reduce((least, { y }) => Math.min(least, y), Infinity),
  };
}

function recipeOf(
  { data, currentRevisionId }: VevaviDocumentNode,
  revisions: readonly NodeRevision[] = [],
): Record<string, unknown> | undefined {
  const [item] = data.items ?? [];
  const shown = revisions.find(({ id, artifactItemId }) =>
    item ? artifactItemId === item.id : id === currentRevisionId,
  );
  return shown?.origin === 'agent' && isRecord(shown.recipe) ? shown.recipe : undefined;
}

function cloneFragmentData(data: VevaviNodeData): VevaviNodeData {
  const text = JSON.stringify(data, (key, value) => (originalOnly.has(key) ? undefined : value));
  return JSON.parse(text) as VevaviNodeData;
}

export function parseVevaviFragment(text: string): VevaviFragment {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch (cause) {
    throw new Error('Vevavi Fragment data is corrupted', { cause });
  }
  return readVevaviFragment(value);
}

/** Refuses what cannot be put on a canvas. */
export function readVevaviFragment(value: unknown): VevaviFragment {
  const isFragment =
    isRecord(value) &&
    value.schema === fragmentSchema &&
    typeof value.title === 'string' &&
    Array.isArray(value.nodes) &&
    value.nodes.length > 0 &&
    Array.isArray(value.edges);
  if (!isFragment) throw new Error('Vevavi Fragment format is invalid');
  const fragment = value as unknown as VevaviFragment;
  const kinds = new Map<string, string>();
  for (const node of fragment.nodes) {
    if (!isFragmentNode(node)) throw new Error('Vevavi Fragment contains an invalid Node');
    if (kinds.has(node.sourceNodeId)) throw new Error('Vevavi Fragment contains a duplicated Node');
    kinds.set(node.sourceNodeId, node.kind);
  }
  for (const { kind, groupSourceNodeId } of fragment.nodes) {
    if (!groupSourceNodeId) continue;
    if (kinds.get(groupSourceNodeId) !== 'group') throw new Error('Vevavi Fragment Group membership is invalid');
    if (kind === 'group') throw new Error('Vevavi Fragment does not support nested Groups');
  }
  const isWhole = ({ sourceNodeId, targetNodeId }: VevaviFragmentEdge) =>
    kinds.has(sourceNodeId) && kinds.has(targetNodeId);
  if (!fragment.edges.every((edge) => isRecord(edge) && isWhole(edge))) {
    throw new Error('Vevavi Fragment contains a dangling relation');
  }
  checkRelations(fragment);
  return fragment;
}

/** A canvas holds no circles, nor anything else that its rules refuse. */
export function checkRelations({ nodes, edges }: Pick<VevaviFragment, 'nodes' | 'edges'>): void {
  validateVevaviSubgraph(
    nodes.map(({ sourceNodeId: id, kind, groupSourceNodeId: groupId }) => ({ id, kind, groupId })),
    edges.map(({ sourceNodeId: source, targetNodeId: target }) => ({ source, target })),
  );
}

const isTransferKind = oneOf(...vevaviTransferKinds);

function isFragmentNode(value: unknown): value is VevaviFragmentNode {
  if (!isRecord(value) || !isRecord(value.position) || !isRecord(value.data)) return false;
  const { sourceNodeId, kind, position, data } = value;
  return (
    typeof sourceNodeId === 'string' &&
    sourceNodeId !== '' &&
    isTransferKind(kind) &&
    Number.isFinite(position.x) &&
    Number.isFinite(position.y) &&
    typeof data.title === 'string' &&
    (data.items === undefined || (Array.isArray(data.items) && data.items.every(isRecord)))
  );
}
