import type { NodeChangeset } from '@xyflow/react';
import { useCallback, useEffect, useRef } from 'react';
import type { Point } from '../../../shared/contracts/foundation.js';
import { hear } from '../../app/ui/hear.js';
import type { ProjectedNode } from '../context/projected-node.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { absoluteNodePositions } from '../rules/group-assignment.js';
import { isStillOpen, type MoveStart, movedPlaces, moveStart, sendMove } from './node-moves.js';

/** A move that lasts from the press of an arrow key until it is let go. */
interface KeyMove {
  start: MoveStart;
  positions: Map<string, Point>;
  release(): void;
}

/**
 * The graph view moves selected cards by the arrow keys, thirty times a second while one is held. The runtime hears of it
 * once, when the key is let go, so that one undo takes it back.
 */
export function useKeyMoves(context: VevaviContext): (changes: NodeChangeset<ProjectedNode>) => void {
  const move = useRef<KeyMove>(undefined);
  const isArrowHeld = useRef(false);

  useEffect(() => {
    const press = ({ key }: KeyboardEvent) => {
      isArrowHeld.current = key.startsWith('Arrow');
    };
    const finish = () => {
      isArrowHeld.current = false;
      const { current } = move;
      move.current = undefined;
      current?.release();
      if (!current || !isStillOpen(context, current.start)) return;
      void sendMove(context, current.start, { positions: placesOf(current) });
    };
    const listeners = { keydown: press, keyup: finish, blur: finish, pointerdown: finish };
    const stopHearing = hear(window, listeners, { capture: true });
    return () => {
      stopHearing();
      finish();
    };
  }, [context]);

  return useCallback(
    (changes) => {
      // A drag that ends reports its places in the same way.
      if (!isArrowHeld.current) return;
      const moved = changes.getByType('position').filter(({ dragging }) => dragging === false);
      const start = move.current?.start ?? moveStart(context);
      if (!moved.length || !start) return;
      const positions = new Map(move.current?.positions);
      for (const { id, position } of moved) if (position) positions.set(id, position);
      move.current?.release();
      const next: KeyMove = { start, positions, release: () => {} };
      next.release = context.geometry.hold(movedPlaces(placesOf(next)));
      move.current = next;
    },
    [context],
  );
}

function placesOf({ start, positions }: KeyMove) {
  return absoluteNodePositions(
    start.nodes,
    [...positions].map(([id, position]) => ({ id, position })),
  );
}
