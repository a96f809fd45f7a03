import type { Point, Size } from '../../../shared/contracts/foundation.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';

/** Where a card was put, in canvas coordinates, or how large it was made. */
export interface GeometryChange {
  position?: Point;
  size?: Size;
}

/** The changes by node id. */
export type GeometryChanges = ReadonlyMap<string, GeometryChange>;

/** The cards as they lie under the user's hand. Members of a group go along with it. */
export function withGeometryChanges(nodes: VevaviNode[], changes: GeometryChanges): VevaviNode[] {
  if (!changes.size) return nodes;
  const travels = new Map(
    nodes
      .filter(({ kind }) => kind === 'group')
      .flatMap(({ id, position }) => {
        const moved = changes.get(id)?.position;
        return moved ? [[id, { x: moved.x - position.x, y: moved.y - position.y }] as const] : [];
      }),
  );
  return nodes.map((node) => {
    const { position, size } = changes.get(node.id) ?? {};
    const travel = position || !node.groupId ? undefined : travels.get(node.groupId);
    if (!position && !size && !travel) return node;
    const { x, y } = node.position;
    return {
      ...node,
      position: position ?? (travel ? { x: x + travel.x, y: y + travel.y } : node.position),
      data: size ? { ...node.data, ...size } : node.data,
    };
  });
}

export function mergedGeometryChanges(gestures: readonly GeometryChanges[]): GeometryChanges {
  const all = new Map<string, GeometryChange>();
  for (const gesture of gestures) {
    for (const [nodeId, change] of gesture) all.set(nodeId, { ...all.get(nodeId), ...change });
  }
  return all;
}
