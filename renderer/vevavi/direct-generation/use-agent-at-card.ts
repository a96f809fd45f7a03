import { useWorkspace } from '../../app/replica/use-workspace.js';

/** What the agent does with a card that it fills itself. The question about that stands in the conversation. */
export type AgentAtCard = 'asks' | 'isAtWork';

export const useAgentAtCard = (nodeId: string): AgentAtCard | undefined =>
  useWorkspace(({ snapshot }) => {
    if (!snapshot?.activeAgentNodeIds?.includes(nodeId)) return undefined;
    return snapshot.waitingNodeIds?.includes(nodeId) ? 'asks' : 'isAtWork';
  });
