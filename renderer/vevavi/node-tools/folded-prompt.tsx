import { type ReactNode, useState } from 'react';
import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { replaceReferenceTokens } from '../../../shared/generation/prompt-references.js';
import { composerDrafts } from '../../agent/composer/composer-drafts.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { Icon, type IconName } from '../../app/ui/icon.js';
import type { DirectGenerationBarInput, TextGenerationBarInput } from '../context/node-bar-inputs.js';
import { useVevaviView, useWindowParts } from '../context/window-parts.js';
import { initialPrompt } from '../direct-generation/direct-generation-model.js';
import { DirectGenerationFailureStrip } from '../direct-generation/paid-run.js';
import { type TextRequest, textKey } from '../direct-generation/store-entries.js';
import { barKey } from '../direct-generation/use-bar-prompt.js';
import { cardEntry } from '../direct-generation/use-card-entry.js';
import { useIsWriting } from '../direct-generation/use-is-writing.js';
import { partlyMadeBy } from '../rules/direct-generation-runs.js';
import { currentRevision, nodeDraft, wasFilledSince } from '../rules/node-content.js';
import { initialTextPrompt } from './text-prompt.js';

interface PromptLine {
  node: VevaviNode;
  /** The last work for the card. */
  run?: AgentRun;
  isAtWork?: boolean;
  /** What became of an order that has brought nothing yet. */
  order?: ReactNode;
  icon?: IconName;
  words?: string;
  /** What the line says where nothing was written. */
  otherwise: MessageKey;
}

export const textLine = ({ node, run, busy, historicalPrompt }: TextGenerationBarInput): PromptLine => ({
  node,
  run,
  isAtWork: busy,
  words: cardEntry<TextRequest>(textKey(node.id)).read()?.prompt ?? initialTextPrompt(node, historicalPrompt),
  otherwise: 'directGeneration.textPlaceholder',
});

export function mediaLine(input: DirectGenerationBarInput): PromptLine {
  const { node, generationRun: run, openOrder, onFetchPaid, referenceNodes } = input;
  const referenceIds = referenceNodes.map(({ id }) => id);
  const isVideo = node.data.items?.some(({ kind }) => kind === 'video');
  return {
    node,
    run,
    order: openOrder && <DirectGenerationFailureStrip {...{ run, openOrder, onFetchPaid }} />,
    words: composerDrafts.written(barKey(node.id))?.text ?? initialPrompt(node, referenceIds),
    otherwise: `directGeneration.${isVideo ? 'video' : 'image'}Placeholder`,
  };
}

/** Whether the bar shows more than the prompt: work, a question, a failure, or an answer in words. */
function tellsSomething(node: VevaviNode, run: AgentRun | undefined, closedAt = ''): boolean {
  if (!run || run.status === 'cancelled') return false;
  if ((run.status === 'completed' || run.status === 'failed') && run.updatedAt <= closedAt) return false;
  return run.status !== 'completed' || !wasFilledSince(node, run.createdAt) || partlyMadeBy(run) !== undefined;
}

/** What a card is made with, in one line as long as nobody has asked for the whole bar. */
export function FoldedPrompt({
  node,
  run,
  isAtWork = run?.status === 'running',
  order,
  icon = 'edit',
  words = '',
  otherwise,
  children,
}: PromptLine & { children: ReactNode }): ReactNode {
  const { t } = useLocale();
  // What comes next into the card must not open it again over the cards below.
  const isEmpty = nodeDraft(node) !== undefined || !(node.data.description?.trim() || node.data.items?.length);
  const content = isEmpty ? 'nothing' : (currentRevision(node)?.id ?? '');
  const [openFor, setOpenFor] = useState(isEmpty ? content : undefined);
  const isWriting = useIsWriting(node.id);
  const { view } = useWindowParts();
  const isReturned = useVevaviView(({ selectionOrigin }) => selectionOrigin === 'undo' || selectionOrigin === 'redo');
  const closedAt = useVevaviView(({ barsClosedAt }) => barsClosedAt?.get(node.id));
  const isOpen = openFor === content || isAtWork || tellsSomething(node, run, closedAt);
  // The picture may have come while the user goes on in its prompt, and undo may bring back what that was opened for.
  // Work that the user stops leaves the prompt folded.
  const next = isWriting ? content : undefined;
  if ((isAtWork || !isOpen) && openFor !== next) setOpenFor(next);
  if (isOpen && !isReturned) return children;
  const line = replaceReferenceTokens(words, () => '').trim() || t(otherwise);
  return (
    <>
      <button
        type="button"
        className="bar folded-prompt"
        aria-expanded={false}
        aria-label={`${t('directGeneration.label')}: ${line}`}
        onClick={() => {
          setOpenFor(content);
          view.update({ selectionOrigin: undefined });
        }}
      >
        <Icon name={icon} />
        <span className="cut">{line}</span>
      </button>
      {order}
    </>
  );
}
