import { type ReactNode, useLayoutEffect, useRef, useSyncExternalStore } from 'react';
import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { presentAgentError } from '../../../shared/failures/present-agent-error.js';
import { replaceReferenceTokens } from '../../../shared/generation/prompt-references.js';
import { composerDrafts } from '../../agent/composer/composer-drafts.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { Icon, type IconName } from '../../app/ui/icon.js';
import type {
  DirectGenerationBarInput,
  NodeBars,
  PaidBarInput,
  TextGenerationBarInput,
} from '../context/node-bar-inputs.js';
import { useVevaviView, useWindowParts } from '../context/window-parts.js';
import { promptToBegin } from '../direct-generation/direct-generation-model.js';
import { DirectGenerationFailureStrip } from '../direct-generation/paid-run.js';
import { barKey, textKey } from '../direct-generation/prompt-steps.js';
import type { TextRequest } from '../direct-generation/store-entries.js';
import { cardEntry, hearCardEntries } from '../direct-generation/use-card-entry.js';
import { useIsWriting } from '../direct-generation/use-is-writing.js';
import { partlyMadeBy } from '../rules/direct-generation-runs.js';
import { currentRevision, nodeDraft, wasFilledSince } from '../rules/node-content.js';
import { nodeToolTitles } from './node-tool-titles.js';
import { initialTextPrompt } from './text-prompt.js';

interface PromptLine {
  node: VevaviNode;
  /** The last work for the card. */
  run?: AgentRun;
  isAtWork?: boolean;
  /** What became of an order that has brought nothing yet. */
  order?: ReactNode;
  /** Something was paid for and has only to be fetched. */
  isPaidFor?: boolean;
  icon?: IconName;
  /** What it was made from, or is to be. */
  words?: string;
  /** What the user has written over that and not sent yet. */
  readWritten?(): string | undefined;
  /** What the line says where nothing was written. */
  otherwise: MessageKey;
}

export const textLine = ({ node, run, busy, historicalPrompt }: TextGenerationBarInput): PromptLine => ({
  node,
  run,
  isAtWork: busy,
  words: initialTextPrompt(node, historicalPrompt),
  readWritten: () => cardEntry<TextRequest>(textKey(node.id)).read()?.prompt,
  otherwise: 'directGeneration.textPlaceholder',
});

export function mediaLine(input: DirectGenerationBarInput): PromptLine {
  const { node, generationRun: run, referenceNodes } = input;
  const isVideo = node.data.items?.some(({ kind }) => kind === 'video');
  return {
    node,
    run,
    order: orderStrip(input, run),
    isPaidFor: input.openOrder === 'fetchable',
    words: promptToBegin(node, referenceNodes),
    readWritten: () => composerDrafts.written(barKey(node.id))?.text,
    otherwise: `directGeneration.${isVideo ? 'video' : 'image'}Placeholder`,
  };
}

/** The line of a tool that has a card of its own. One that was just opened at a picture is shown whole. */
export function toolLine(node: VevaviNode, bars: NodeBars): PromptLine | undefined {
  const { imageTransform, apiTool } = nodeDraft(node) ?? {};
  const tool = imageTransform?.mode ?? apiTool?.kind;
  const { imageTransformDraft: free, removeBackgroundDraft, expandImageDraft } = bars;
  const paid = removeBackgroundDraft ?? expandImageDraft;
  const input = free ?? paid;
  if (!tool || !input) return undefined;
  const run = free?.run ?? paid?.generationRun;
  return {
    node,
    run,
    isAtWork: input.isAtWork || run?.status === 'running',
    order: paid && orderStrip(paid, run),
    isPaidFor: paid?.openOrder === 'fetchable',
    otherwise: nodeToolTitles[tool],
  };
}

const orderStrip = ({ openOrder, onFetchPaid }: PaidBarInput, run: AgentRun | undefined): ReactNode =>
  openOrder && <DirectGenerationFailureStrip {...{ run, openOrder, onFetchPaid }} />;

/** Whether the whole bar says why the card has not got all that was ordered. */
function saysWhy(node: VevaviNode, run: AgentRun | undefined): boolean {
  if (run?.status !== 'completed' && run?.status !== 'failed') return false;
  // Who has said no to an order knows why nothing came of it.
  if (run.status === 'failed' && presentAgentError(run.detail, 'system').category === 'cancelled') return false;
  return !wasFilledSince(node, run.createdAt) || partlyMadeBy(run) !== undefined;
}

function hearWritten(changed: () => void): () => void {
  const ends = [composerDrafts.subscribe(changed), hearCardEntries(changed)];
  return () => {
    for (const end of ends) end();
  };
}

/**
 * What a card is made with, in one line until the user calls for the whole bar. Whatever becomes of an order, that stays with
 * the hand: it would lie over other cards, and take the next keys.
 */
export function FoldedPrompt({
  node,
  run,
  isAtWork = run?.status === 'running',
  order,
  isPaidFor = false,
  icon = isPaidFor ? 'download' : saysWhy(node, run) ? 'warning' : 'edit',
  words = '',
  readWritten,
  otherwise,
  children,
}: PromptLine & { children: ReactNode }): ReactNode {
  const { t } = useLocale();
  const isEmpty = nodeDraft(node) !== undefined || !(node.data.description?.trim() || node.data.items?.length);
  const content = isEmpty ? 'nothing' : (currentRevision(node)?.id ?? '');
  const isWriting = useIsWriting(node.id);
  const newest = useSyncExternalStore(hearWritten, () => readWritten?.());
  const { view } = useWindowParts();
  const isOpen = useVevaviView(({ promptCalledAt: at }) => at === 'line' || (at === 'card' && isEmpty));
  const calledFor = useRef(content);
  useLayoutEffect(() => {
    if (!isWriting && (isAtWork || content !== calledFor.current)) view.update({ promptCalledAt: undefined });
    calledFor.current = content;
  }, [isWriting, isAtWork, content, view]);
  // The card may be filled while the user goes on in the prompt. The question before anything is paid for answers a press, too.
  if (isOpen || isWriting || isAtWork || run?.status === 'waiting_approval') return children;
  const written = replaceReferenceTokens(newest ?? words, () => '').trim();
  const line = written || t(otherwise);
  // Where nothing was written, a line would only take room from other cards.
  const isBare = !written && !isEmpty;
  // Among other cards only the icon of the line shows, and not the order below it.
  const hint = isPaidFor ? t('directGeneration.notHereYet') : isBare ? line : undefined;
  return (
    <>
      <button
        type="button"
        className={`bar folded-prompt ${isBare ? 'is-bare' : ''} ${isPaidFor ? 'is-paid-for' : ''}`}
        aria-expanded={false}
        aria-label={[t('directGeneration.label'), line, isPaidFor && hint].filter(Boolean).join(': ')}
        title={hint}
        onClick={() => view.update({ promptCalledAt: 'line', selectionOrigin: undefined })}
      >
        <Icon name={isBare && icon === 'edit' ? 'sparkle' : icon} />
        {!isBare && <span className="cut">{line}</span>}
      </button>
      {order}
    </>
  );
}
