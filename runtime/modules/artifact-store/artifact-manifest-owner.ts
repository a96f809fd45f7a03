/** What one execution belongs to. Every kind belongs to a tool call; for `agent_tool_call` it is the owner itself. */
export interface ArtifactManifestOwner {
  sessionId: string;
  agentToolCallId: string;
  ownerKind: 'tool_receipt' | 'provider_execution' | 'agent_tool_call';
  ownerId: string;
}

/** Where owners are looked up. */
export interface ManifestOwnerReads {
  toolCalls: { get(id: string): { sessionId: string } | undefined };
  receipts: { getReceipt(id: string): { sessionId: string } | undefined };
  executions: { get(id: string): { sessionId: string; agentToolCallId: string } | undefined };
}

/** Fails unless the owner exists and belongs to the conversation and the tool call that it names. */
export function assertManifestOwner(reads: ManifestOwnerReads, owner: ArtifactManifestOwner): void {
  const { sessionId, agentToolCallId, ownerKind, ownerId } = owner;
  const isValid = isId(sessionId, 256) && isId(agentToolCallId, 256) && isId(ownerId, 512);
  if (!isValid) throw new Error('Artifact manifest owner identity is invalid');
  if (reads.toolCalls.get(agentToolCallId)?.sessionId !== sessionId) {
    throw new Error('Artifact manifest owner does not belong to the current Session or Agent Tool Call');
  }
  switch (ownerKind) {
    case 'agent_tool_call':
      if (ownerId !== agentToolCallId) throw new Error('Artifact manifest Agent Tool Call owner mismatch');
      return;
    case 'provider_execution': {
      const execution = reads.executions.get(ownerId);
      if (execution?.sessionId !== sessionId || execution.agentToolCallId !== agentToolCallId) {
        throw new Error('Artifact manifest Provider execution owner mismatch');
      }
      return;
    }
    case 'tool_receipt':
      if (reads.receipts.getReceipt(ownerId)?.sessionId !== sessionId) {
        throw new Error('Artifact manifest Tool Receipt owner mismatch');
      }
      return;
    default:
      throw new Error('Artifact manifest owner identity is invalid');
  }
}

const isId = (value: string, maxLength: number): boolean => value.trim() !== '' && value.length <= maxLength;
