import { composerDrafts } from '../../agent/composer/composer-drafts.js';
import { shownDraftKey } from '../../agent/composer/use-composer.js';
import { markSent } from '../context/sent-selection.js';
import type { VevaviContext } from '../context/vevavi-context.js';

/**
 * A card was selected to order something there, which is done: it goes with the next message to the agent only when its user
 * selects it again, as after a message. What is half written there keeps its cards.
 */
export function markOrdered({ conversation, view }: Pick<VevaviContext, 'conversation' | 'view'>): void {
  if (!conversation) return;
  const draftKey = shownDraftKey(view.getState(), conversation.id);
  if (!composerDrafts.read(draftKey).text.trim()) markSent(view, draftKey);
}
