const nothing: string[] = [];

/** The cards that go with a message to the agent: those that the user has selected, or just made or brought. */
export function selectedForMessage({
  selectedNodeIds,
  selectionOrigin,
}: {
  selectedNodeIds: string[];
  selectionOrigin?: string;
}): string[] {
  return selectionOrigin ? nothing : selectedNodeIds;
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
