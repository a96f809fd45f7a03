import { type ReactNode, useEffect, useRef } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useWorkspace } from '../../app/replica/use-workspace.js';
import { Icon } from '../../app/ui/icon.js';
import { useVevaviView } from '../context/window-parts.js';
import { cardEntry } from '../direct-generation/use-card-entry.js';
import { hasFailed, lastOrderFor } from '../rules/direct-generation-runs.js';
import { isTextGenerationNode } from '../rules/generation-nodes.js';

/** Says at a finished card that what was ordered for it has failed, until the user has opened its prompt since. */
export function FailedOrder({ nodeId }: { nodeId: string }): ReactNode {
  const { t } = useLocale();
  // The card is still drawn as failed when the next order has begun, and nobody has seen that one fail.
  const runId = useWorkspace(({ snapshot }) => {
    const order = lastOrderFor(nodeId, snapshot?.activeSession?.runs ?? []);
    return hasFailed(order) ? order?.id : undefined;
  });
  const isOpen = useVevaviView(
    ({ selectedNodeIds, promptCalledAt }) => promptCalledAt === 'line' && selectedNodeIds.join() === nodeId,
  );
  // The prompt of a text does not say why, so one that was open already has told nobody.
  const saysWhy = useWorkspace(
    ({ snapshot }) => !snapshot?.activeVevavi?.nodes.some((node) => node.id === nodeId && isTextGenerationNode(node)),
  );
  const toldBesidePrompt = useRef<string>(undefined);
  const known = cardEntry<{ runId?: string }>(`failed ${nodeId}`);
  useEffect(() => {
    if (!isOpen) toldBesidePrompt.current = runId;
    else if (runId && (saysWhy || toldBesidePrompt.current === runId)) known.keep({ runId });
  });
  if (!runId || (isOpen && saysWhy) || known.read()?.runId === runId) return null;
  return (
    <strong className="creative-node__running is-urgent is-failed" role="status">
      <Icon name="warning" className="icon--small" />
      {t('node.status.failed')}
    </strong>
  );
}
