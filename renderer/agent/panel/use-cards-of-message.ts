import { useEffect, useRef } from 'react';
import type { WorkspaceReplica } from '../../app/replica/workspace-state.js';
import { useVevaviView, useWindowParts } from '../../vevavi/context/window-parts.js';
import { selectedForMessage } from '../../vevavi/rules/effective-selection.js';
import { composerDrafts } from '../composer/composer-drafts.js';

/** Marks the cards again that belong to what is half written there, whatever has taken the marks away but the user. */
export function useCardsOfMessage(draftKey: string): void {
  const { replica, view } = useWindowParts();
  useEffect(() => {
    const wanted = composerDrafts.selectedWith(draftKey);
    // A canvas opens without any. What the user has marked on it meanwhile goes first.
    if (!wanted.length || selectedForMessage(view.getState()).length) return;
    const nodes = nodesOf(replica);
    const folded = new Set(nodes.filter(({ data }) => data.collapsed).map(({ id }) => id));
    const seen = new Set(nodes.filter(({ groupId = '' }) => !folded.has(groupId)).map(({ id }) => id));
    view.selectNodes(wanted.filter((id) => seen.has(id)));
  }, [draftKey, replica, view]);
  useReturnedCards();
}

/** What undo brings back is marked, but goes with no message, unless the user had marked it when it was deleted. */
function useReturnedCards(): void {
  const { replica, view } = useWindowParts();
  const { selectedNodeIds, selectionOrigin } = useVevaviView((state) => ({
    selectedNodeIds: state.selectedNodeIds,
    selectionOrigin: state.selectionOrigin,
  }));
  const deletedIds = useRef<string[]>([]);
  useEffect(() => {
    const isBack = selectionOrigin === 'undo' && selectedNodeIds.every((id) => deletedIds.current.includes(id));
    if (isBack) view.update({ selectionOrigin: undefined });
    if (selectionOrigin) return;
    return () => {
      const present = new Set(nodesOf(replica).map(({ id }) => id));
      const deleted = selectedNodeIds.filter((id) => !present.has(id));
      if (deleted.length) deletedIds.current = deleted;
    };
  }, [selectedNodeIds, selectionOrigin, replica, view]);
}

const nodesOf = (replica: WorkspaceReplica) => replica.getState().snapshot?.activeVevavi?.nodes ?? [];
