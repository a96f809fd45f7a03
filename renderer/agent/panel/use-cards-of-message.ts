import { useEffect } from 'react';
import { markUnsent } from '../../vevavi/context/sent-selection.js';
import { useWindowParts, type WindowParts } from '../../vevavi/context/window-parts.js';
import { selectedForMessage } from '../../vevavi/rules/effective-selection.js';
import { composerDrafts } from '../composer/composer-drafts.js';
import { shownDraftKey } from '../composer/use-composer.js';

type Parts = Pick<WindowParts, 'replica' | 'view'>;

/** Marks the cards again that belong to what is half written there, whatever has taken the marks away but the user. */
export function useCardsOfMessage(draftKey: string): void {
  const parts = useWindowParts();
  useEffect(() => markCards(parts, draftKey, composerDrafts.selectedWith(draftKey)), [draftKey, parts]);
}

/** Gives a message that has come back to the composer the selected cards that had gone with it. */
export function bringCardsBack(parts: Parts, draftKey: string, nodeIds: readonly string[] = []): void {
  if (!nodeIds.length) return;
  markUnsent(parts.view, draftKey);
  const openId = parts.replica.getState().snapshot?.activeSession?.id;
  // The user may write in another conversation by now.
  if (openId && shownDraftKey(parts.view.getState(), openId) === draftKey) markCards(parts, draftKey, nodeIds);
}

function markCards({ replica, view }: Parts, draftKey: string, wanted: readonly string[]): void {
  // A canvas opens without any. What the user has marked on it meanwhile goes first.
  if (!wanted.length || selectedForMessage(view.getState(), draftKey).length) return;
  const { nodes = [] } = replica.getState().snapshot?.activeVevavi ?? {};
  const folded = new Set(nodes.filter(({ data }) => data.collapsed).map(({ id }) => id));
  const seen = new Set(nodes.filter(({ groupId = '' }) => !folded.has(groupId)).map(({ id }) => id));
  view.selectNodes(wanted.filter((id) => seen.has(id)));
}
