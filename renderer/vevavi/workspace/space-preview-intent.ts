/** A press of the space bar over a selected card opens it on release, unless the bar served to move the view meanwhile. */
export interface SpacePreviewIntent {
  sessionId: string;
  nodeId: string;
  consumed: boolean;
}

export function consumeSpacePreviewIntent(intent: SpacePreviewIntent | undefined): SpacePreviewIntent | undefined {
  return intent && !intent.consumed ? { ...intent, consumed: true } : intent;
}

/** The card to open when the bar is let go. */
export function spacePreviewNodeId(
  intent: SpacePreviewIntent | undefined,
  sessionId: string,
  selectedNodeIds: string[],
): string | undefined {
  if (!intent || intent.consumed || intent.sessionId !== sessionId) return undefined;
  return selectedNodeIds.length === 1 && selectedNodeIds[0] === intent.nodeId ? intent.nodeId : undefined;
}
