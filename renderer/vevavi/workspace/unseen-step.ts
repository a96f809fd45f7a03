import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { cutTitle } from '../../agent/references/composer-reference.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import type { Translate } from '../../app/locale/translate.js';
import { afterFrames } from '../../app/ui/after-frames.js';
import { systemKeys } from '../../app/ui/system-keys.js';
import { tellUnseenWork } from '../artifact/item-files.js';
import type { ShownConversation } from '../context/shown-conversation.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { deepEqualIgnoringFunctions as isSame } from '../flow/deep-equal.js';
import { seenCards, shownFor } from '../flow/fit-cards.js';
import { promptElement, promptLine } from '../flow/stage-elements.js';
import { nodeDraft } from '../rules/node-content.js';
import { nodeElement } from '../rules/node-element.js';
import { nodeTitle } from '../rules/node-title.js';
import { canStep } from './can-step.js';

const widthOfTitles = 24;

/** What undo or redo has done to the canvas. */
export interface Step {
  direction: 'undo' | 'redo';
  before: ShownConversation;
  now: ShownConversation;
  /** The cards that have come or changed, or at which lines have. */
  changed: readonly VevaviNode[];
  /** Nothing of what has changed is in sight, nor was any card that has gone. */
  isUnseen: boolean;
  /** What was generated is still there, and nothing else was to be taken. */
  keepsContent?: boolean;
}

/**
 * Says so when the canvas looks as before: what was paid for stays in its card, and the view stays where it is, also for what
 * has changed out of sight.
 */
export function tellStep(context: VevaviContext, step: Step): void {
  const { direction, before, now, isUnseen, keepsContent } = step;
  const { view, t } = context;
  view.update({ unseenWork: undefined });
  const card = cardWithoutNewest(before.nodes, now.nodes);
  const asking = cardWithOtherWish(before.nodes, now.nodes);
  if (card) tellOf(context, 'vevavi.keptAsVersion', [card]);
  else if (keepsContent && direction === 'undo') tellUnseenWork(context, t('vevavi.unseenUndo'));
  else if (keepsContent) {
    const isLast = !canStep(context.snapshot, 'redo');
    tellUnseenWork(context, t(isLast ? 'vevavi.unseenLastRedo' : 'vevavi.unseenRedo'));
  } else if (asking) (asking.hasOtherWords ? tellPrompt : tellSettings)(context, asking.node);
  else if (isUnseen) tellUnseenChange(context, step);
}

function tellUnseenChange(context: VevaviContext, { before, now, changed }: Step): void {
  const [known, left] = [before, now].map(({ nodes }) => new Map(nodes.map((node) => [node.id, node.position])));
  const come = changed.filter(({ id }) => !known!.has(id));
  const gone = before.nodes.filter(({ id }) => !left!.has(id));
  const haveMoved = changed.every(({ id, position }) => !isSame(known!.get(id), position));
  if (come.length) tellOf(context, 'vevavi.returnedUnseen', come);
  else if (gone.length)
    tellUnseenWork(context, context.t('vevavi.removedUnseen', { title: titlesOf(gone, context.t) }));
  else if (changed.length) tellOf(context, haveMoved ? 'vevavi.movedUnseen' : 'vevavi.changedUnseen', changed);
}

/** Says something of these cards, and leads to them if none is in sight. */
function tellOf(context: VevaviContext, key: MessageKey, nodes: readonly VevaviNode[]): void {
  const nodeIds = nodes.map(({ id }) => id);
  const said = context.t(key, { title: titlesOf(nodes, context.t) });
  tellUnseenWork(context, said, { nodeIds: isAnySeen(context, nodeIds) ? undefined : nodeIds });
}

/** Leads to a card that has come back where the user does not look. */
export function tellReturned(context: VevaviContext, nodeId: string): void {
  const node = context.conversation?.nodes.find(({ id }) => id === nodeId);
  if (node && !isAnySeen(context, [nodeId])) tellOf(context, 'vevavi.returnedUnseen', [node]);
}

/** What these cards are called, in one short line. */
export const titlesOf = (nodes: readonly VevaviNode[], t: Translate): string =>
  cutTitle(nodes.map((node) => nodeTitle(node, t)).join(', '), widthOfTitles);

export const isAnySeen = ({ flow, stage }: VevaviContext, nodeIds: string[]): boolean =>
  !flow || !stage.current || seenCards(flow, stage.current, shownFor(flow, nodeIds)).length > 0;

/** Says how many cards have gone that the user did not see: what undo or the agent has selected may lie out of sight. */
export function tellUnseenDeletion(context: VevaviContext, count: number): void {
  if (count) tellUnseenWork(context, systemKeys(context.t('vevavi.deletedUnseen', { count })));
}

export function countUnseen({ flow, stage }: VevaviContext, nodeIds: string[]): number {
  if (!flow || !stage.current) return 0;
  const shown = shownFor(flow, nodeIds);
  const seen = new Set(seenCards(flow, stage.current, shown));
  return shown.filter((id) => !seen.has(id)).length;
}

/** Only the open prompt of a card shows its settings. */
export function tellSettings(context: VevaviContext, node: VevaviNode): void {
  if (!promptElement(node.id) || !isAnySeen(context, [node.id])) tellOf(context, 'vevavi.settingsChanged', [node]);
}

/** What is to be made on the card. */
const wishOf = (node: VevaviNode) =>
  nodeDraft(node) ?? { prompt: node.data.prompt, generation: node.data.nextGeneration };

/** Says so unless the words are to be read at the card. */
export function tellPrompt(context: VevaviContext, node: VevaviNode): void {
  // By then the bar of a card that was just marked has its place.
  afterFrames(2, () => {
    if (!showsPrompt(node) || !isAnySeen(context, [node.id])) tellOf(context, 'vevavi.promptChanged', [node]);
  });
}

/** A draft shows its words itself. Of long ones, the end may have changed that is cut off. */
function showsPrompt({ id }: VevaviNode): boolean {
  const shown = [promptLine(id), nodeElement(id)?.querySelector('.draft .first-lines')];
  const isWhole = (words: Element) =>
    words.scrollWidth <= words.clientWidth && words.scrollHeight <= words.clientHeight;
  return promptElement(id) !== undefined || shown.some((words) => words && isWhole(words));
}

/** A card from which something else is to be made, with the same content. */
function cardWithOtherWish(
  before: readonly VevaviNode[],
  now: readonly VevaviNode[],
): { node: VevaviNode; hasOtherWords: boolean } | undefined {
  const known = new Map(before.map((node) => [node.id, node]));
  for (const node of now) {
    const earlier = known.get(node.id);
    if (!earlier || earlier === node || earlier.file?.currentRevisionId !== node.file?.currentRevisionId) continue;
    const [asked, asks] = [earlier, node].map(wishOf);
    const hasOtherWords = asked!.prompt !== asks!.prompt;
    const hasOtherSettings = JSON.stringify(asked!.generation) !== JSON.stringify(asks!.generation);
    if (hasOtherWords || hasOtherSettings) return { node, hasOtherWords };
  }
  return undefined;
}

/** The card that has just shown its newest picture or film, and shows an earlier one again. */
function cardWithoutNewest(before: readonly VevaviNode[], now: readonly VevaviNode[]): VevaviNode | undefined {
  const shown = new Map(before.map(({ id, file }) => [id, file?.currentRevisionId]));
  return now.find(({ id, file }) => {
    const [newest] = file?.revisions ?? [];
    const isGenerated = newest?.origin === 'agent' && newest.contentKind !== 'text';
    return isGenerated && shown.get(id) === newest.id && file?.currentRevisionId !== newest.id;
  });
}
