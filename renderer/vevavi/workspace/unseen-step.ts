import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { tellUnseenWork } from '../artifact/item-files.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { seenCards, shownFor } from '../flow/fit-cards.js';
import { nodeTitle } from '../rules/node-title.js';

const mostTitles = 3;

/**
 * Says so when undo or redo has taken a step and the canvas looks as before: what was paid for stays in its card, and what
 * was taken away may have been out of sight.
 */
export async function tellUnseenStep(
  context: VevaviContext,
  /** Answers whether undo has left what was generated. */
  take: () => Promise<boolean | undefined>,
): Promise<void> {
  const { conversation: before, flow, stage, view, t } = context;
  view.update({ unseenWork: undefined });
  const seen = new Set(flow && stage.current && seenCards(flow, stage.current));
  if (await take()) return tellUnseenWork(context, t('vevavi.unseenUndo'));
  const { conversation: now } = context;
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
