import type { NodeChangeset } from '@xyflow/react';
import { useCallback, useEffect, useRef } from 'react';
import type { Point } from '../../../shared/contracts/foundation.js';
import { hear } from '../../app/ui/hear.js';
import type { ProjectedNode } from '../context/projected-node.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { absoluteNodePositions } from '../rules/group-assignment.js';
import { isStillOpen, type MoveStart, movedPlaces, moveStart, sendMove } from './node-moves.js';

/** Taps that follow one another so soon are one move, as a held key is. */
const longestPauseMs = 600;

/** Shift makes the steps larger. Others come before the key that means something else. */
const modifiers = ['Shift', 'Control', 'Alt', 'Meta'];

/** A move that lasts as long as arrow keys are pressed. */
interface KeyMove {
  start: MoveStart;
  positions: Map<string, Point>;
  release(): void;
}

/**
 * The graph view moves selected cards by the arrow keys, thirty times a second while one is held. The runtime hears of it
 * once when the user has stopped or does something else, so that one undo takes back all of it.
 */
export function useKeyMoves(context: VevaviContext): (changes: NodeChangeset<ProjectedNode>) => void {
  const move = useRef<KeyMove>(undefined);
  const isArrowHeld = useRef(false);

  useEffect(() => {
    let pause: ReturnType<typeof setTimeout> | undefined;
    const finish = () => {
      clearTimeout(pause);
      isArrowHeld.current = false;
      const { current } = move;
      move.current = undefined;
      current?.release();
      if (!current || !isStillOpen(context, current.start)) return;
      void sendMove(context, current.start, { positions: placesOf(current) });
    };
    const press = ({ key }: KeyboardEvent) => {
      if (modifiers.includes(key)) return;
      if (!key.startsWith('Arrow')) return finish();
      clearTimeout(pause);
      isArrowHeld.current = true;
    };
    const letGo = ({ key }: KeyboardEvent) => {
      if (!key.startsWith('Arrow')) return;
      clearTimeout(pause);
      isArrowHeld.current = false;
      pause = setTimeout(finish, longestPauseMs);
    };
    const listeners = { keydown: press, keyup: letGo, blur: finish, pointerdown: finish };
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
  const moved = [...positions].map(([id, position]) => ({ id, position }));
  return absoluteNodePositions(start.nodes, moved);
}
