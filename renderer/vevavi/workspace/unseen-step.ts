import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { systemKeys } from '../../app/ui/system-keys.js';
import { tellUnseenWork } from '../artifact/item-files.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { seenCards, shownFor } from '../flow/fit-cards.js';
import { promptElement } from '../flow/stage-elements.js';
import { nodeDraft } from '../rules/node-content.js';
import { nodeTitle } from '../rules/node-title.js';
import { canStep } from './can-step.js';

const mostTitles = 3;

/**
 * Says so when undo or redo has taken a step and the canvas looks as before: what was paid for stays in its card, and what
 * was taken away may have been out of sight.
 */
export async function tellUnseenStep(
  context: VevaviContext,
  direction: 'undo' | 'redo',
  /** Answers whether the step has left what was generated, and nothing else was to be taken. */
  take: () => Promise<boolean | undefined>,
): Promise<void> {
  const { conversation: before, flow, stage, view, t } = context;
  view.update({ unseenWork: undefined });
  const seen = new Set(flow && stage.current && seenCards(flow, stage.current));
  const keepsContent = await take();
  const { conversation: now } = context;
  const card = before && now?.vevaviId === before.vevaviId && cardWithoutNewest(before.nodes, now.nodes);
  if (card) return tellUnseenWork(context, t('vevavi.keptAsVersion', { title: nodeTitle(card, t) }));
  if (keepsContent && direction === 'undo') return tellUnseenWork(context, t('vevavi.unseenUndo'));
  if (keepsContent) {
    const isLast = !canStep(context.snapshot, 'redo');
    return tellUnseenWork(context, t(isLast ? 'vevavi.unseenLastRedo' : 'vevavi.unseenRedo'));
  }
  const set = before && now?.vevaviId === before.vevaviId && cardWithOtherSettings(before.nodes, now.nodes);
  if (set) return tellSettings(context, set);
  if (!before || now?.vevaviId !== before.vevaviId || now.vevaviHistory === before.vevaviHistory) return;
  const name = (nodes: VevaviNode[]) =>
    nodes
      .slice(0, mostTitles)
      .map((node) => nodeTitle(node, t))
      .join(', ') + (nodes.length > mostTitles ? ' …' : '');
  const known = new Set(before.nodes.map(({ id }) => id));
  const come = now.nodes.filter(({ id }) => !known.has(id));
  const comeIds = come.map(({ id }) => id);
  if (come.length && flow && stage.current && !seenCards(flow, stage.current, shownFor(flow, comeIds)).length) {
    return tellUnseenWork(context, t('vevavi.returnedUnseen', { titles: name(come) }));
  }
  const left = new Set(now.nodes);
  const gone = before.nodes.filter((node) => !left.has(node));
  // The view goes to what has changed or come back.
  if (!gone.length || before.nodes.length - gone.length !== now.nodes.length) return;
  if (gone.some(({ id }) => seen.has(id))) return;
  tellUnseenWork(context, t('vevavi.removedUnseen', { titles: name(gone) }));
}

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
  if (promptElement(node.id)) return;
  tellUnseenWork(context, context.t('vevavi.settingsChanged', { title: nodeTitle(node, context.t) }));
}

/** What is to be made on the card. */
const wishOf = (node: VevaviNode) =>
  nodeDraft(node) ?? { prompt: node.data.prompt, generation: node.data.nextGeneration };

/** Only a marked card shows its words. */
export const tellPrompt = (context: VevaviContext, node: VevaviNode): void =>
  tellUnseenWork(context, context.t('vevavi.promptChanged', { title: nodeTitle(node, context.t) }));

function cardWithOtherSettings(before: readonly VevaviNode[], now: readonly VevaviNode[]): VevaviNode | undefined {
  const known = new Map(before.map((node) => [node.id, node]));
  return now.find((node) => {
    const earlier = known.get(node.id);
    if (!earlier || earlier === node || earlier.file?.currentRevisionId !== node.file?.currentRevisionId) return false;
    const [asked, asks] = [earlier, node].map(wishOf);
    return asked!.prompt === asks!.prompt && JSON.stringify(asked!.generation) !== JSON.stringify(asks!.generation);
  });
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
