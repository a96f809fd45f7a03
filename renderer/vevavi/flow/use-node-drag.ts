/*
 * Turns a drag of cards into one move that is sent when they are let go, changes of group
 * included. The start captures the cards in a ref, moves in between only note the newest positions
 * for a preview of the group, and the stop clears this shared state before it sends anything. A
 * listener on the window ends drags whose stop the graph view does not report. All ways out pass
 * through the same cleanup, which may run again when no drag is left.
 */
import { type RefObject, useEffect, useMemo, useRef } from 'react';
import type { Point } from '../../../shared/contracts/foundation.js';
import { liesOn } from '../../../shared/vevavi/lies-on.js';
import { afterFrames } from '../../app/ui/after-frames.js';
import { hear } from '../../app/ui/hear.js';
import type { VevaviFlowViewProps } from '../context/projected-node.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { isCalledOff } from '../rules/drag-ends.js';
import {
  absoluteNodePositions,
  type DraggedNode,
  type GroupAssignmentIndex,
  type GroupDropPreview,
  groupAssignmentIndex,
  groupAssignments,
} from '../rules/group-assignment.js';
import { placeOf } from '../rules/rectangles.js';
import { clientPointOf } from './client-point.js';
import { deepEqualIgnoringFunctions as isSame } from './deep-equal.js';
import { noteFollowed } from './fit-cards.js';
import { isStillOpen, type MoveStart, moveStart, sendMove } from './node-moves.js';
import { isBesideStage, withoutPanning } from './use-pan-at-edge.js';

interface Drag {
  start: MoveStart;
  index: GroupAssignmentIndex;
  /** What the next frame looks at. */
  latest?: { node: DraggedNode; nodes: readonly DraggedNode[] };
  /**
   * Set while a frame is pending. Further moves then only replace `latest`, which the frame reads
   * when it runs.
   */
  cancelFrame?(): void;
}

/** Drags cards over the canvas, into groups and out of them. The view has `panned` with a card that was held at the edge. */
export function useNodeDrag(context: VevaviContext, panned: RefObject<Point>) {
  const drag = useRef<Drag>(undefined);

  const handlers = useMemo(() => {
    const showPreview = (current: Drag) => {
      current.cancelFrame = undefined;
      if (!current.latest) return;
      const { node, nodes } = current.latest;
      const assignments = groupAssignments(current.index, nodes);
      // The card under the pointer speaks for all that are dragged, if its group changes;
      // otherwise the first one that changes does.
      const assignment = assignments.find(({ nodeId }) => nodeId === node.id) ?? assignments[0];
      // A card pulled from group A to the empty canvas has no new group, so A is shown as being
      // left. Pulled on into B, it shows B as being entered.
      const groupId = assignment && (assignment.groupId ?? current.index.groupByNodeId.get(assignment.nodeId));
      const mode = assignment?.groupId ? 'entering' : 'leaving';
      setPreview(context, groupId ? { nodeId: assignment.nodeId, groupId, mode } : undefined);
    };

    return {
      onNodeDragStart(_event, _node, nodes) {
        const start = moveStart(context);
        // Without a start the ref stays empty, and the moves and the stop that follow send
        // nothing.
        drag.current = start && { start, index: groupAssignmentIndex(start.nodes, nodes) };
        context.view.update({ cardsDragged: true, raisedNodeIds: raisedNodeIds(context, start, nodes) });
      },

      onNodeDrag(_event, node, nodes) {
        const { current } = drag;
        if (!current) return;
        current.latest = { node, nodes: nodes.length ? nodes : [node] };
        current.cancelFrame ??= afterFrames(1, () => showPreview(current));
      },

      onNodeDragStop(event, node, nodes) {
        const { current } = drag;
        // Read before `endDrag` empties the list, because the cards are to stay raised until the
        // move has been handled.
        const { raisedNodeIds: raised } = context.view.getState();
        endDrag(context, drag);
        if (!current || !isStillOpen(context, current.start)) return;
        const after = context.flow?.getViewport();
        const before = after && withoutPanning(after, panned.current);
        // Such a drag sends nothing; only the view is set back.
        if (isCalledOff(event) || isBesideStage(context.stage.current, clientPointOf(event)))
          return void (before && context.flow?.setViewport(before));
        const dragged = inSight(context, clientPointOf(event), nodes.length ? nodes : [node]);
        context.view.update({ raisedNodeIds: raised });
        const entryIdBefore = newestEntryId(context);
        const sent = sendMove(context, current.start, {
          positions: absoluteNodePositions(current.start.nodes, dragged),
          assignments: groupAssignments(current.index, dragged),
        });
        // Compared by identity: a drag that has begun meanwhile has put its own list there, which
        // must stay.
        void sent.finally(() =>
          context.view.update((state) => (state.raisedNodeIds === raised ? { raisedNodeIds: [] } : {})),
        );
        void sent.then(() => {
          const entryId = newestEntryId(context);
          // Whoever takes the move back sees what they would have seen without it.
          if (before && entryId !== entryIdBefore) noteFollowed(entryId, before, after);
        });
      },
    } satisfies Partial<VevaviFlowViewProps>;
  }, [context, panned]);

  useEffect(() => {
    // The graph view tells of no end when the cards are gone by then. Where it does, it has done so within the event.
    const release = (event: MouseEvent | TouchEvent) => {
      const { current } = drag;
      // The primary button counts 1 in `buttons`. Letting go of the right one during a drag goes
      // from 3 to 1, which is odd, and the drag goes on; letting go of the primary one leaves an
      // even number.
      const isOtherButton = 'buttons' in event && event.buttons % 2 === 1;
      // This listener hears the event before the graph view does. Ending the drag at once would
      // empty the ref that `onNodeDragStop` still has to read. The comparison spares a newer drag.
      if (current && !isOtherButton) setTimeout(() => drag.current === current && endDrag(context, drag));
    };
    const listeners = { mouseup: release, touchend: release, touchcancel: release };
    const stopHearing = hear(window, listeners, { capture: true });
    return () => {
      stopHearing();
      endDrag(context, drag);
    };
  }, [context]);
  return handlers;
}

const newestEntryId = ({ conversation }: VevaviContext) => conversation?.vevaviHistory.entries[0]?.id;

const leastInSight = 32;

/** What is let go a little beside the stage stays at its edge, where the hand can take hold of it again. */
function inSight({ stage, flow }: VevaviContext, { x, y }: Point, dragged: readonly DraggedNode[]): DraggedNode[] {
  // Without a stage the edges fall back to the pointer itself, which gives no shift.
  const { left = x, right = x, top = y, bottom = y } = stage.current?.getBoundingClientRect() ?? {};
  // With edges at 0 and 800, a pointer at 810 gives 800 - 32 - 810 = -42, one at -10 gives 42, and
  // one between them gives 0.
  const wayBack = (at: number, from: number, to: number) => {
    if (at < from) return from + leastInSight - at;
    return at > to ? to - leastInSight - at : 0;
  };
  const { zoom = 1 } = flow?.getViewport() ?? {};
  // Window pixels become canvas units: at zoom 2, -42 pixels are -21 units. All dragged cards get
  // the same shift and so keep their arrangement.
  const [aside, down] = [wayBack(x, left, right) / zoom, wayBack(y, top, bottom) / zoom];
  return dragged.map((node) => ({ ...node, position: { x: node.position.x + aside, y: node.position.y + down } }));
}

function endDrag(context: VevaviContext, drag: { current?: Drag }): void {
  // A frame still pending would otherwise bring the preview back after the drag.
  drag.current?.cancelFrame?.();
  drag.current = undefined;
  context.view.update({ cardsDragged: false, raisedNodeIds: [], groupDropPreview: undefined });
}

/** The dragged cards with what lies on them. */
function raisedNodeIds(
  { flow }: VevaviContext,
  start: MoveStart | undefined,
  dragged: readonly DraggedNode[],
): string[] {
  const draggedIds = new Set(dragged.map(({ id }) => id));
  const cards = (start?.nodes ?? []).flatMap(({ id, kind, groupId = '' }) => {
    const card = flow?.getInternalNode(id);
    // The members of a dragged group count as dragged, too.
    const isDragged = draggedIds.has(id) || draggedIds.has(groupId);
    return card ? { id, isDragged, isText: kind === 'instruction', ...placeOf(card) } : [];
  });
  const grounds = cards.filter(({ isDragged }) => isDragged);
  // Goes one layer deep: a card that lies only on a raised card, and not on a dragged one, stays
  // where it is in the stack.
  const raised = cards.filter((card) => card.isDragged || grounds.some((ground) => liesOn(card, ground)));
  return raised.map(({ id }) => id);
}

/** Every change of it draws the window again, so an equal one is left out. */
function setPreview({ view }: VevaviContext, preview: GroupDropPreview | undefined): void {
  if (!isSame(view.getState().groupDropPreview, preview)) view.update({ groupDropPreview: preview });
}
