import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { composerDrafts } from '../../agent/composer/composer-drafts.js';
import { shownDraftKey } from '../../agent/composer/use-composer.js';
import type { ShownConversation } from '../context/shown-conversation.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { selectedForMessage } from '../rules/effective-selection.js';

// What undo and redo mark goes with the next message, as all that is seen marked. So they change no message that is half
// written, and mark only what the user had marked or what shows nothing otherwise.

/** Cards that were marked when they went. */
const markedWhenGone = new Set<string>();

/** Remembers how cards went that are no longer there. */
export function noteMarks(marked: readonly string[], before: ShownConversation, now?: ShownConversation): void {
  if (now?.vevaviId !== before.vevaviId) return;
  const present = new Set(now.nodes.map(({ id }) => id));
  for (const { id } of before.nodes) {
    if (present.has(id)) continue;
    if (marked.includes(id)) markedWhenGone.add(id);
    else markedWhenGone.delete(id);
  }
}

const isMarkedAgain = (nodeId: string): boolean => markedWhenGone.has(nodeId);

/** The changed cards that a step puts into the user's hand again. */
export function markedByStep(before: ShownConversation, now: ShownConversation, changed: VevaviNode[]): string[] {
  const known = new Map(before.nodes.map((node) => [node.id, node]));
  const present = new Set(now.nodes.map(({ id }) => id));
  const isMarked = (node: VevaviNode) => {
    const earlier = known.get(node.id);
    if (!earlier) return isMarkedAgain(node.id);
    // Another picture is seen as it is.
    if (earlier.file?.currentRevisionId !== node.file?.currentRevisionId) return false;
    // Only the bar of a selected card shows its settings.
    if (JSON.stringify(wishesOf(earlier)) !== JSON.stringify(wishesOf(node))) return true;
    // Whoever takes back a group has its cards in the hand again.
    return earlier.groupId !== undefined && !present.has(earlier.groupId);
  };
  return changed.filter(isMarked).map(({ id }) => id);
}

/** What is to be made on the card. */
const wishesOf = ({ data: { draft, prompt, nextGeneration } }: VevaviNode) => [
  draft?.prompt,
  draft?.generation,
  prompt,
  nextGeneration,
];

/** Cards that belonged to the half-written message come back to it, unless it is about others by now. */
export function canMark({ conversation, view }: VevaviContext, nodeIds: readonly string[]): boolean {
  if (!conversation || !nodeIds.length) return false;
  const state = view.getState();
  const draftKey = shownDraftKey(state, conversation.id);
  const isBegun = composerDrafts.read(draftKey).text.trim() !== '';
  return !isBegun || (!selectedForMessage(state, draftKey).length && nodeIds.every(isMarkedAgain));
}
