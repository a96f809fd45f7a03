import type { Rectangle } from '../../../shared/contracts/foundation.js';
import type { VevaviNodeDraft } from '../../../shared/contracts/vevavi.js';
import { promptForAgent } from '../../../shared/generation/prompt-references.js';
import { isRecord } from '../../../shared/values/is-record.js';
import type { VevaviDocumentNode } from '../../modules/vevavi/domain/vevavi-document.js';
import { promptBlock, promptJson, vevaviChangesBlock } from '../../modules/vevavi-agent/prompt-block.js';

/** What has become of a card since the agent last heard of it. */
export interface CardNews {
  node: VevaviDocumentNode;
  isNew: boolean;
  hasOtherContent: boolean;
  hasOtherSettings: boolean;
  /** The cards from which a draft is to be made now, if they have changed. */
  otherSources?: readonly NamedCard[];
  /** The cards that a group holds now, if it is new or they have changed. */
  otherMembers?: readonly NamedCard[];
  isMoved: boolean;
  isResized: boolean;
  earlierTitle?: string;
}

export interface NamedCard {
  nodeId: string;
  title: string;
}

/** A card that is no more, or a group whose cards may still be there. */
type GoneCard = NamedCard & { isGroup: boolean };

const maxLines = 20;
const maxNamedMembers = 12;
/** A correction is read at once, a script is only named. */
const maxLettersOfText = 600;
const maxLettersOfTexts = 3_000;
/** An agent itself can write no longer text. */
const maxLettersOfState = 12_000;

interface CanvasNews {
  news: readonly CardNews[];
  gone: readonly GoneCard[];
  /** The folder of a canvas that was renamed: the agent knows files by their paths. */
  newFolder: string | undefined;
}

/** A few lines for the model, the most important ones first, and the cards of which they hold every word. */
export function describeNews(
  { news, gone, newFolder }: CanvasNews,
  frameOf: (nodeId: string) => Rectangle | undefined,
): { text: string; wholeTextIds: string[] } {
  const wholeTextIds: string[] = [];
  let lettersLeft = maxLettersOfTexts;
  const weigh = (entry: CardNews) =>
    entry.hasOtherContent
      ? 0
      : entry.hasOtherSettings || entry.otherSources || entry.otherMembers || entry.earlierTitle
        ? 1
        : 2;
  const sorted = news.toSorted((one, other) => weigh(one) - weigh(other));
  const told = [
    ...sorted.filter((entry) => weigh(entry) === 0),
    ...gone.map(({ isGroup, ...card }) => `${isGroup ? 'dissolved the group' : 'deleted'} ${named(card)}`),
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
    const { id, data } = entry.node;
    const subject = `${changesOf(entry).join(' and ')} ${named({ nodeId: id, title: data.title ?? '' })}`;
    return `${subject}${stateOf(entry, frameOf)}${isShort ? `: ${promptJson(words)}` : ''}`;
  });
  const omitted = told.length - lines.length;
  const text = promptBlock(vevaviChangesBlock, [
    ...(newFolder ? [`The canvas was renamed: its files are in ${promptJson(newFolder)} now`] : []),
    ...(lines.length > 0 ? ['Since you last looked the user has'] : []),
    ...lines.map((line) => `- ${line}`),
    ...(omitted > 0 ? [`and ${omitted} more`] : []),
  ]);
  return { text, wholeTextIds };
}

function changesOf(entry: CardNews): string[] {
  const { node, isNew, hasOtherContent, hasOtherSettings, otherSources, otherMembers, earlierTitle } = entry;
  const isDraft = draftOf(node) !== undefined;
  if (isNew) return [node.kind === 'group' ? 'made the group' : isDraft ? 'made the draft' : 'added'];
  return [
    ...(hasOtherContent ? [isDraft ? 'changed the prompt of' : `changed the ${contentName(node)} of`] : []),
    ...(hasOtherSettings && isDraft ? ['changed the settings of'] : []),
    ...(otherSources && isDraft ? ['changed the references of'] : []),
    ...(otherMembers ? ['changed the cards of the group'] : []),
    ...(entry.isMoved ? ['moved'] : []),
    // Cards grow with their texts.
    ...(entry.isResized && !hasOtherContent ? ['resized'] : []),
    ...(earlierTitle !== undefined && !hasOtherContent ? [`renamed ${promptJson(earlierTitle)} to`] : []),
  ];
}

function contentName({ kind, data }: VevaviDocumentNode): string {
  if (kind === 'instruction') return 'text';
  const item = data.items?.[0]?.kind ?? 'content';
  return item === 'html' ? 'page' : item;
}

const named = ({ title, nodeId }: NamedCard): string => `${promptJson(title)} (${nodeId})`;

/** What the agent would else have to look up: an order with other settings or an earlier version would be refused. */
function stateOf(entry: CardNews, frameOf: (nodeId: string) => Rectangle | undefined): string {
  const { node, isNew, hasOtherContent, hasOtherSettings, otherSources, otherMembers } = entry;
  const item = hasOtherContent ? node.data.items?.[0] : undefined;
  const frame = isNew || entry.isMoved || entry.isResized ? frameOf(node.id) : undefined;
  const { generation } = draftOf(node) ?? {};
  const now = [
    ...(frame ? [`${frame.width} × ${frame.height} at ${Math.round(frame.x)}, ${Math.round(frame.y)}`] : []),
    ...(item?.assetRef ? [item.assetRef.versionId] : []),
    ...(hasOtherSettings && generation ? [`with ${promptJson(generation)}`] : []),
  ];
  return [
    ...(now.length > 0 ? [`now ${now.join(', ')}`] : []),
    ...(item?.isDamaged ? ['whose file is damaged'] : []),
    ...(otherSources ? [`made ${describeSources(otherSources)} now`] : []),
    ...(otherMembers ? [`which holds ${describeMembers(otherMembers)}`] : []),
  ]
    .map((state) => `, ${state}`)
    .join('');
}

export const describeSources = (sources: readonly NamedCard[]): string =>
  sources.length > 0 ? `from ${sources.map(named).join(' and ')}` : 'without references';

const describeMembers = (members: readonly NamedCard[]): string =>
  members.length > maxNamedMembers ? `${members.length} cards` : members.map(named).join(' and ');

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
