/** Which cards have come since the conversation was opened and wait until the agent works on them. */
export interface RevealState {
  sessionId?: string;
  knownNodeIds: ReadonlySet<string>;
  pendingNodeIds: ReadonlySet<string>;
}

export const nothingToReveal: RevealState = { knownNodeIds: new Set(), pendingNodeIds: new Set() };

export function pendingAgentNodeReveal(
  state: RevealState,
  input: { sessionId?: string; nodeIds: string[]; activeAgentNodeIds: string[] },
): { state: RevealState; nodeIds: string[] } {
  const { sessionId } = input;
  const knownNodeIds = new Set(input.nodeIds);
  // Cards that are there when a session opens count as known, so none of them is revealed.
  if (!sessionId || sessionId !== state.sessionId) {
    return { state: { sessionId, knownNodeIds, pendingNodeIds: new Set() }, nodeIds: [] };
  }
  const active = new Set(input.activeAgentNodeIds);
  // Cards that are gone drop out here. With a known, b pending and a, b, c present, b and c wait;
  // if the agent works on c, c is returned and b stays pending.
  const waiting = input.nodeIds.filter((id) => state.pendingNodeIds.has(id) || !state.knownNodeIds.has(id));
  return {
    state: { sessionId, knownNodeIds, pendingNodeIds: new Set(waiting.filter((id) => !active.has(id))) },
    nodeIds: waiting.filter((id) => active.has(id)),
  };
}
