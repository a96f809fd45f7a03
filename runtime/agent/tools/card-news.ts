import type { VevaviNodeDraft } from '../../../shared/contracts/vevavi.js';
import { promptForAgent } from '../../../shared/generation/prompt-references.js';
import { isRecord } from '../../../shared/values/is-record.js';
import type { VevaviDocumentNode } from '../../modules/vevavi/domain/vevavi-document.js';
import { promptBlock, promptJson } from '../../modules/vevavi-agent/prompt-block.js';

/** What has become of a card since the agent last heard of it. */
export interface CardNews {
  node: VevaviDocumentNode;
  isNew: boolean;
  hasOtherContent: boolean;
  hasOtherSettings: boolean;
  /** The cards from which a draft is to be made now, if they have changed. */
  otherSources?: readonly NamedCard[];
  isMoved: boolean;
  earlierTitle?: string;
}

export interface NamedCard {
  nodeId: string;
  title: string;
}

const maxLines = 20;
/** A correction is read at once, a script is only named. */
const maxLettersOfText = 600;
const maxLettersOfTexts = 3_000;
/** An agent itself can write no longer text. */
const maxLettersOfState = 12_000;

/** A few lines for the model, the most important ones first, and the cards of which they hold every word. */
export function describeNews(
  news: readonly CardNews[],
  gone: readonly NamedCard[],
): { text: string; wholeTextIds: string[] } {
  const wholeTextIds: string[] = [];
  let lettersLeft = maxLettersOfTexts;
  const weigh = (entry: CardNews) =>
    entry.hasOtherContent ? 0 : entry.hasOtherSettings || entry.otherSources || entry.earlierTitle ? 1 : 2;
  const sorted = news.toSorted((one, other) => weigh(one) - weigh(other));
  const told = [
    ...sorted.filter((entry) => weigh(entry) === 0),
    ...gone.map(({ nodeId, title }) => `deleted ${named(title, nodeId)}`),
    ...sorted.filter((entry) => weigh(entry) > 0),
  ];
  const lines = told.slice(0, maxLines).map((entry) => {
    if (typeof entry === 'string') return entry;
    const words = entry.hasOtherContent ? wordsOn(entry.node) : undefined;
    const isShort = words !== undefined && words.length <= Math.min(maxLettersOfText, lettersLeft);
    if (isShort) {
      lettersLeft -= words.length;
      wholeTextIds.push(entry.node.id);
    }
    return `${changesOf(entry).join(', ')} ${named(entry.node.data.title, entry.node.id)}${isShort ? `: ${promptJson(words)}` : versionOf(entry)}${settingsOf(entry)}${sourcesOf(entry)}`;
  });
  const omitted = told.length - lines.length;
  const text = promptBlock('AMBREL_VEVAVI_CHANGES', [
    'Since you last looked the user has',
    ...lines.map((line) => `- ${line}`),
    ...(omitted > 0 ? [`and ${omitted} more`] : []),
  ]);
  return { text, wholeTextIds };
}

function changesOf(entry: CardNews): string[] {
  const { node, isNew, hasOtherContent, hasOtherSettings, otherSources, isMoved, earlierTitle } = entry;
  const isDraft = draftOf(node) !== undefined;
  if (isNew) return [isDraft ? 'made the draft' : 'added'];
  return [
    ...(hasOtherContent ? [isDraft ? 'changed the prompt of' : `changed the ${contentName(node)} of`] : []),
    ...(hasOtherSettings && isDraft ? ['changed the settings of'] : []),
    ...(otherSources && isDraft ? ['changed the references of'] : []),
    ...(earlierTitle !== undefined && !hasOtherContent ? [`renamed ${promptJson(earlierTitle)} to`] : []),
    ...(isMoved ? ['moved'] : []),
  ];
}

function contentName({ kind, data }: VevaviDocumentNode): string {
  if (kind === 'instruction') return 'text';
  const item = data.items?.[0]?.kind ?? 'content';
  return item === 'html' ? 'page' : item;
}

const named = (title: string | undefined, nodeId: string): string => `${promptJson(title ?? '')} (${nodeId})`;

function versionOf({ node, hasOtherContent }: CardNews): string {
  const versionId = node.data.items?.[0]?.assetRef?.versionId;
  return hasOtherContent && versionId ? `, now ${versionId}` : '';
}

/** The settings of a draft, as an order with others would be refused. */
function settingsOf({ node, hasOtherSettings }: CardNews): string {
  const { generation } = draftOf(node) ?? {};
  return hasOtherSettings && generation ? `, now with ${promptJson(generation)}` : '';
}

const sourcesOf = ({ otherSources }: CardNews): string =>
  otherSources ? `, made ${describeSources(otherSources)} now` : '';

export const describeSources = (sources: readonly NamedCard[]): string =>
  sources.length > 0
    ? `from ${sources.map(({ title, nodeId }) => named(title, nodeId)).join(' and ')}`
    : 'without references';

export const draftOf = ({ data }: VevaviDocumentNode): VevaviNodeDraft | undefined =>
  isRecord(data.draft) ? (data.draft as VevaviNodeDraft) : undefined;

/** The text of a card, or the prompt of a draft. Nothing for files. */
function wordsOn(node: VevaviDocumentNode): string | undefined {
  const draft = draftOf(node);
  if (draft) return promptForAgent(draft.prompt ?? '');
  return node.kind === 'instruction' ? (node.data.description ?? '') : undefined;
}

/** A card with the texts that the model is shown of it. */
export interface ShownCard {
  id: string;
  description?: string;
  prompt?: string;
}

/** Whether not a word of a card is missing. A page is only shown when its file is read. */
export function isShownWhole(node: VevaviDocumentNode, { description = '', prompt = '' }: ShownCard): boolean {
  const words = wordsOn(node);
  if (words === undefined) return node.data.items?.[0]?.kind !== 'html';
  return [description, prompt].some((shown) => shown.trim() === words.trim());
}

/** What a card says or shows now, for an agent that was about to replace it. */
export function stateOfCard(node: VevaviDocumentNode, file = ''): { state: string; isWhole: boolean } {
  const words = wordsOn(node);
  if (words !== undefined && words.length <= maxLettersOfState) {
    return { state: `It says now: ${promptJson(words)}`, isWhole: true };
  }
  const item = node.data.items?.[0];
  const hasWords = words !== undefined || item?.kind === 'html';
  if (hasWords) return { state: `Change its own file, or read all of that before: ${file}`, isWhole: false };
  return { state: `It shows ${item?.assetRef?.versionId} now`, isWhole: true };
}
