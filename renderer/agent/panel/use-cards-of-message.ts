import { useEffect } from 'react';
import type { WorkspaceReplica } from '../../app/replica/workspace-state.js';
import { useWindowParts } from '../../vevavi/context/window-parts.js';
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
}

const nodesOf = (replica: WorkspaceReplica) => replica.getState().snapshot?.activeVevavi?.nodes ?? [];
