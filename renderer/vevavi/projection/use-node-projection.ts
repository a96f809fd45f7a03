/*
 * Joins the stored cards with the geometry changes that are under way, narrows a large canvas to
 * the cards in view at first, and projects the rest of the way with locale, work and view. Each
 * step is fed by the one before and keeps its result while its inputs are the same. `known` lives
 * as long as the component and carries the last cards from one projection to the next, so
 * unchanged cards keep their objects.
 */
import { useMemo, useState, useSyncExternalStore } from 'react';
import type { VevaviViewport } from '../../../shared/contracts/vevavi.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useActiveSession, useActiveVevavi, useWorkspace } from '../../app/replica/use-workspace.js';
import type { NodeResize } from '../context/creative-node-data.js';
import type { ProjectedNode } from '../context/projected-node.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviView } from '../context/window-parts.js';
import { withGeometryChanges } from '../rules/geometry-changes.js';
import { workAtCards } from './card-work.js';
import { resizeNode } from './node-callbacks.js';
import { type KnownProjections, projectNodes } from './project-nodes.js';
import { useCardsInViewFirst } from './use-cards-in-view-first.js';

/** The cards of the open canvas as the graph view gets them, with what the user is doing to them. */
export function useNodeProjection(context: VevaviContext, firstViewport?: VevaviViewport): ProjectedNode[] {
  const { locale } = useLocale();
  const { vevaviId, stored } = useActiveVevavi((vevavi) => ({ vevaviId: vevavi.id, stored: vevavi.nodes }));
  const sessionId = useActiveSession((session) => session.id);
  const work = useWorkspace(({ snapshot }) => workAtCards(snapshot));
  const view = useVevaviView((state) => ({
    selectedNodeIds: state.selectedNodeIds,
    raisedNodeIds: state.raisedNodeIds,
    rubberBandActive: state.rubberBandActive,
    groupDropPreview: state.groupDropPreview,
    selectionHandleTargetId: state.selectionHandleTargetId,
    recentlyRestoredNodeId: state.recentlyRestoredNodeId,
  }));
  const changes = useSyncExternalStore(context.geometry.subscribe, context.geometry.getState);
  const all = useMemo(() => withGeometryChanges(stored, changes), [stored, changes]);
  const nodes = useCardsInViewFirst(vevaviId, all, firstViewport);
  // Made once and kept, because `onResize` becomes part of the data of every card: a new function
  // at each drawing would make all cards look changed. It goes on using the context of the first
  // drawing.
  const [onResize] = useState(() => (resize: NodeResize) => resizeNode(context, resize));
  // It only keeps equal objects the same, so it does no harm when a drawing is given up.
  const [known] = useState((): KnownProjections => ({}));
  return useMemo(
    () => projectNodes({ nodes, sessionId, work, locale, view, onResize }, known),
    [nodes, sessionId, work, locale, view, onResize, known],
  );
}
