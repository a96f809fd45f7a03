import type { EdgeChangeset, NodeChangeset } from '@xyflow/react';
import { useMemo } from 'react';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { afterFrames } from '../../app/ui/after-frames.js';
import type { DrawnEdge, ProjectedNode, VevaviFlowViewProps } from '../context/projected-node.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { focusSelection } from '../flow/fit-cards.js';
import { keepList } from '../flow/keep-list.js';
import { effectiveSelection, selectionKey } from '../rules/effective-selection.js';
import { groupSize } from '../rules/group-assignment.js';
import { isInside } from '../rules/rectangles.js';

/** What is selected, and which menu opens for it. */
export function useVevaviSelection(context: VevaviContext, openNode: (node: VevaviNode, plays?: boolean) => void) {
  return useMemo(() => {
    const { view } = context;
    const findNode = (id: string) => context.conversation?.nodes.find((node) => node.id === id);
    const openMenu = (event: MenuEvent, nodeIds: string[] = [], nodeId = nodeIds[0]) => {
      event.preventDefault();
      event.stopPropagation();
      const clientPoint = { x: event.clientX, y: event.clientY };
      const position = context.flow?.screenToFlowPosition(clientPoint);
      if (!position) return;
      const nodes = nodeId === undefined ? {} : { nodeId, nodeIds };
      view.update({ contextMenu: { ...nodes, clientPoint, position }, createNodeRequest: undefined });
    };
    const openCanvasMenu = (event: MenuEvent) => {
      view.selectNodes([]);
      openMenu(event);
    };
    return {
      onNodesChange: (changes: NodeChangeset<ProjectedNode>) =>
        view.update(({ selectedNodeIds }) => ({ selectedNodeIds: changedSelection(selectedNodeIds, changes) })),

      onEdgesChange: (changes: EdgeChangeset<DrawnEdge>) =>
        // A rubber band is for cards; the graph view also reports the edges between them.
        view.update(({ selectedEdgeIds, rubberBandActive }) =>
          rubberBandActive ? {} : { selectedEdgeIds: changedSelection(selectedEdgeIds, changes) },
        ),

      onNodeClick(event, { id }) {
        const { selectedNodeIds, promptCalledAt = 'card' } = view.getState();
        const extendsSelection = event.metaKey || event.ctrlKey || event.shiftKey;
        view.update({
          selectedEdgeIds: [],
          selectionOrigin: undefined,
          rubberBandSelectionKey: undefined,
          dismissedBarNodeId: undefined,
          promptCalledAt,
          // One of several selected cards was clicked: that one is meant.
          ...(!extendsSelection && selectedNodeIds.length > 1 && { selectedNodeIds: [id] }),
        });
        // The graph view takes the focus from a card that leaves the selection, with the next frame.
        if (extendsSelection && !selectedNodeIds.includes(id)) afterFrames(2, () => focusSelection(context));
        const isPlay = event.target instanceof Element && event.target.closest('.play-mark') !== null;
        const node = isPlay && !extendsSelection && findNode(id);
        if (node) openNode(node, true);
      },

      onNodeDoubleClick(_event, { id }) {
        const node = findNode(id);
        if (node) openNode(node);
      },

      onEdgeDoubleClick({ clientX, clientY }) {
        // A line that passes over the name of a group lies above it.
        const under = document.elementsFromPoint(clientX, clientY);
        const name = under.find((element) => element.matches('.group-head__title'));
        const renamingGroupId = name?.closest<HTMLElement>('.react-flow__node')?.dataset.id;
        if (renamingGroupId) view.update({ renamingGroupId });
      },

      onPaneClick() {
        view.update({ selectedNodeIds: [], selectedEdgeIds: [], contextMenu: undefined });
        // The graph view would select a card again that has kept the focus, as soon as the space bar is held.
        const { activeElement } = document;
        if (activeElement?.matches('.react-flow__node')) (activeElement as HTMLElement).blur();
      },

      onSelectionStart: () => view.update({ rubberBandActive: true, selectedEdgeIds: [] }),
      onSelectionEnd: () =>
        view.update((state) => {
          const selected = new Set([...state.selectedNodeIds, ...groupsInBand(context)]);
          const selectedNodeIds = keepList([...selected], state.selectedNodeIds);
          const rubberBandSelectionKey = selectionKey(selectedNodeIds);
          return { rubberBandActive: false, selectionOrigin: undefined, selectedNodeIds, rubberBandSelectionKey };
        }),

      onNodeContextMenu(event, { id }) {
        const { selectedNodeIds } = view.getState();
        const nodeIds = effectiveSelection(id, selectedNodeIds);
        if (selectedNodeIds.includes(id)) view.update({ selectedEdgeIds: [] });
        else view.selectNodes([id]);
        openMenu(event, nodeIds, id);
      },

      onSelectionContextMenu(event, nodes) {
        view.update({ selectedEdgeIds: [] });
        const nodeIds = nodes.map(({ id }) => id);
        if (nodeIds.length) openMenu(event, nodeIds);
      },

      onPaneContextMenu: openCanvasMenu,
      // A line has no menu of its own, and takes the pointer also some pixels beside it.
      onEdgeContextMenu: openCanvasMenu,
    } satisfies Partial<VevaviFlowViewProps>;
  }, [context, openNode]);
}

/** A rubber band takes the cards that it touches, and an open group only when it goes round the whole frame. */
function groupsInBand({ flow, conversation }: VevaviContext): string[] {
  const drawn = document.querySelector('.react-flow__selection')?.getBoundingClientRect();
  if (!flow || !drawn) return [];
  const zoom = flow.getZoom();
  const band = { ...flow.screenToFlowPosition(drawn), width: drawn.width / zoom, height: drawn.height / zoom };
  const isRound = (group: VevaviNode) => {
    const { x, y } = group.position;
    const { width, height } = groupSize(group);
    return isInside(band, { x, y }) && isInside(band, { x: x + width, y: y + height });
  };
  const groups = conversation?.nodes.filter(({ kind }) => kind === 'group') ?? [];
  return groups.filter(isRound).map(({ id }) => id);
}

type MenuEvent = Pick<MouseEvent, 'clientX' | 'clientY' | 'preventDefault' | 'stopPropagation'>;

interface SelectChange {
  id: string;
  selected: boolean;
}

/** Ids keep their place, new ones go to the end; the same list when nothing is different. */
function changedSelection(selectedIds: string[], changes: { getByType(type: 'select'): SelectChange[] }): string[] {
  const selects = changes.getByType('select');
  if (!selects.length) return selectedIds;
  const selected = new Set(selectedIds);
  for (const { id, selected: isSelected } of selects) {
    if (isSelected) selected.add(id);
    else selected.delete(id);
  }
  return keepList([...selected], selectedIds);
}
