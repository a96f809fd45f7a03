import { type ReactNode, useEffect, useRef, useSyncExternalStore } from 'react';
import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import { composerDrafts } from '../../agent/composer/composer-drafts.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useWorkspace } from '../../app/replica/use-workspace.js';
import { Icon } from '../../app/ui/icon.js';
import { useVevaviView } from '../context/window-parts.js';
import { barKey } from '../direct-generation/prompt-steps.js';
import { cardEntry } from '../direct-generation/use-card-entry.js';
import { directGenerationRunForNode, lastOrderFor, troubleOf } from '../rules/direct-generation-runs.js';
import { isTextGenerationNode } from '../rules/generation-nodes.js';

/** Says at a finished card that what was ordered for it has failed, until the user has opened its prompt since. */
export function FailedOrder({ nodeId }: { nodeId: string }): ReactNode {
  // The card is still drawn as failed when the next order has begun, and nobody has seen that one fail.
  const { runId, trouble } = useWorkspace(({ snapshot }) =>
    troubleWith(lastOrderFor(nodeId, snapshot?.activeSession?.runs ?? [])),
  );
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
  const isTold = (isOpen && saysWhy) || known.read()?.runId === runId;
  return !isTold && <TroubleMark trouble={trouble} />;
}

/** Tells a draft whose order has failed from one that nobody has ordered, until it is ordered again or its words change. */
export function FailedDraft({ nodeId, prompt = '' }: { nodeId: string; prompt?: string }): ReactNode {
  const { orderedAt, trouble } = useWorkspace(({ snapshot }) => {
    const { runs = [] } = snapshot?.activeSession ?? {};
    return troubleWith(directGenerationRunForNode(nodeId, runs) ?? lastOrderFor(nodeId, runs));
  });
  // The bar may have words that the card has not got yet.
  const written = useSyncExternalStore(composerDrafts.subscribe, () => composerDrafts.written(barKey(nodeId))?.text);
  const words = (written ?? prompt).trim();
  const failed = cardEntry<{ orderedAt: string; words: string }>(`failed draft ${nodeId}`);
  useEffect(() => {
    if (orderedAt && failed.read()?.orderedAt !== orderedAt) failed.keep({ orderedAt, words });
  });
  const known = failed.read();
  const isChanged = known?.orderedAt === orderedAt && known?.words !== words;
  return !isChanged && <TroubleMark trouble={trouble} />;
}

const troubleWith = (order: AgentRun | undefined) => {
  const trouble = troubleOf(order);
  return { trouble, runId: trouble && order?.id, orderedAt: trouble && order?.createdAt };
};

function TroubleMark({ trouble }: { trouble: ReturnType<typeof troubleOf> }): ReactNode {
  const { t } = useLocale();
  if (!trouble) return null;
  return (
    <strong className="creative-node__running is-urgent is-failed" role="status">
      <Icon name="warning" className="icon--small" />
      {t(`node.status.${trouble}`)}
    </strong>
  );
}
