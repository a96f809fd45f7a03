import { type ReactNode, useEffect } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useWorkspace } from '../../app/replica/use-workspace.js';
import { Icon } from '../../app/ui/icon.js';
import { useVevaviView } from '../context/window-parts.js';
import { cardEntry } from '../direct-generation/use-card-entry.js';
import { lastOrderFor } from '../rules/direct-generation-runs.js';

/** Says at a finished card that what was ordered for it has failed, until the user opens its prompt, which says why. */
export function FailedOrder({ nodeId }: { nodeId: string }): ReactNode {
  const { t } = useLocale();
  const runId = useWorkspace(({ snapshot }) => lastOrderFor(nodeId, snapshot?.activeSession?.runs ?? [])?.id);
  const isLookedAt = useVevaviView(
    ({ selectedNodeIds, promptCalledAt }) => promptCalledAt === 'line' && selectedNodeIds.join() === nodeId,
  );
  const known = cardEntry<{ runId?: string }>(`failed ${nodeId}`);
  useEffect(() => {
    if (isLookedAt) known.keep({ runId });
  });
  if (isLookedAt || known.read()?.runId === runId) return null;
  return (
    <strong className="creative-node__running is-urgent is-failed" role="status">
      <Icon name="warning" className="icon--small" />
      {t('node.status.failed')}
    </strong>
  );
}
