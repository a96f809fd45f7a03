const nothing: string[] = [];

/**
 * Why selected cards don't go with the next message: the agent has selected what it has made, or they have gone with a message
 * already, in the conversations whose drafts are named here.
 */
export type SelectionOrigin = 'agent' | { sentFrom: readonly string[] };

/**
 * The cards that go with the next message to the agent, which shows them: those that the user has selected, or just made or
 * brought, until they have gone with one from that draft. Without a draft, those that can go with any.
 */
export function selectedForMessage(
  { selectedNodeIds, selectionOrigin }: { selectedNodeIds: string[]; selectionOrigin?: SelectionOrigin },
  draftKey?: string,
): string[] {
  const isFree = typeof selectionOrigin === 'object' && !selectionOrigin.sentFrom.some((key) => key === draftKey);
  return !selectionOrigin || isFree ? selectedNodeIds : nothing;
}

/** What an action on one card applies to: the whole selection when the card belongs to it, else the card alone. */
export function effectiveSelection(nodeId: string, selectedNodeIds: string[]): string[] {
  const selected = [...new Set(selectedNodeIds)];
  return selected.length > 1 && selected.includes(nodeId) ? selected : [nodeId];
}

/** Equal for equal selections. No id contains NUL. */
export function selectionKey(nodeIds: string[]): string {
  return nodeIds.join('\0');
}
