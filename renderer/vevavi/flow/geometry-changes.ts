import { useMemo, useState } from 'react';
import type { Point, Size } from '../../../shared/contracts/foundation.js';
import type { RuntimeCommand } from '../../../shared/contracts/runtime-commands.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import type { GeometryQueue } from '../context/geometry-queue.js';

/** Where a card was put, in canvas coordinates, or how large it was made. */
export interface GeometryChange {
  position?: Point;
  size?: Size;
}

/** By node id: what the user has done and the runtime has not yet answered. */
export type GeometryChanges = ReadonlyMap<string, GeometryChange>;

/** The cards as they lie under the user's hand. Members of a group go along with it. */
export function withGeometryChanges(nodes: VevaviNode[], changes: GeometryChanges): VevaviNode[] {
  if (!changes.size) return nodes;
  const travels = new Map(
    nodes.flatMap(({ id, kind, position }) => {
      const moved = changes.get(id)?.position;
      return kind === 'group' && moved ? [[id, { x: moved.x - position.x, y: moved.y - position.y }] as const] : [];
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

export interface GeometryEditing {
  changes: GeometryChanges;
  /** Shows the changes at once. Answers how to end that. */
  hold(changes: GeometryChanges): () => void;
  /**
   * Shows the changes until the commands are answered. By then the canvas holds them, or the runtime has refused them: the
   * cards go back, and the window says why.
   */
  send(commands: RuntimeCommand[], changes: GeometryChanges): Promise<void>;
}

export function useGeometryEditing(queue: GeometryQueue): GeometryEditing {
  // One entry for each gesture: a card may be moved again before the first answer is there.
  const [held, setHeld] = useState<GeometryChanges[]>([]);
  const changes = useMemo(() => merged(held), [held]);
  const edits = useMemo(() => {
    const hold = (added: GeometryChanges) => {
      setHeld((current) => [...current, added]);
      return () => setHeld((current) => current.filter((gesture) => gesture !== added));
    };
    const send = async (commands: RuntimeCommand[], sent: GeometryChanges) => {
      const release = hold(sent);
      await queue.enqueue(commands);
      release();
    };
    return { hold, send };
  }, [queue]);
  return useMemo(() => ({ changes, ...edits }), [changes, edits]);
}

function merged(gestures: GeometryChanges[]): GeometryChanges {
  const all = new Map<string, GeometryChange>();
  for (const gesture of gestures) {
    for (const [nodeId, change] of gesture) all.set(nodeId, { ...all.get(nodeId), ...change });
  }
  return all;
}
