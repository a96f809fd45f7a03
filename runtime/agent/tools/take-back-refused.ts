import type { ApprovalRequest } from '../../../shared/contracts/agent-execution.js';
import { isRecord } from '../../../shared/values/is-record.js';
import type { Services } from '../../store/store-services.js';
import { AMBREL_CLI_EXECUTE_CAPABILITY } from '../../tool-adapters/ambrel-cli-execute-contract.js';

type RefusedServices = Services<
  'agentToolCallReads' | 'vevaviDocumentIdentity' | 'vevaviDocuments' | 'vevaviRevisions'
>;

/**
 * Who does not want to pay for something has no use for the empty card that the agent has made for it, nor for those that were
 * to be made from that. Cards on which the user has done something stay, as do those of earlier orders.
 */
export function takeBackRefused(
  services: RefusedServices,
  sessionId: string,
  { runId, capability, input }: ApprovalRequest,
): void {
  const target = isRecord(input) ? input.targetNodeId : undefined;
  if (capability !== AMBREL_CLI_EXECUTE_CAPABILITY || typeof target !== 'string') return;
  const vevaviId = services.vevaviDocumentIdentity.resolveVevaviId(sessionId);
  const drafts = new Set(
    services.agentToolCallReads.listByToolName(runId, 'vevavi_create_node').flatMap(({ output }) => {
      const nodeId = isRecord(output) && typeof output.nodeId === 'string' ? output.nodeId : '';
      return services.vevaviDocuments.findActiveDocumentNode(vevaviId, nodeId)?.data.draft ? nodeId : [];
    }),
  );
  const refused = new Set([target]);
  const relations = services.vevaviDocuments.listEdges(vevaviId);
  for (const nodeId of refused) for (const { source, target } of relations) if (source === nodeId) refused.add(target);
  if ([...refused].every((nodeId) => drafts.has(nodeId))) services.vevaviRevisions.takeBackCards(vevaviId, refused);
}
