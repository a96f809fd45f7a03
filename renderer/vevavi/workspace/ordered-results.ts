import { useEffect } from 'react';
import { isOfConversation } from '../../agent/references/run-classification.js';
import { useActiveSession } from '../../app/replica/use-workspace.js';
import { tellUnseenWork } from '../artifact/item-files.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { cardsMadeBy, followedMs, hasEndedHere, recognisedCards } from '../flow/way-to-results.js';
import { titlesOf } from './unseen-step.js';

/** Orders at cards that have ended, each of which is told of once. */
const endedRunIds = new Set<string>();

/** Tells of what an order at a card has brought out of sight, and leads there. */
export function useOrderedResults(context: VevaviContext): void {
  const runs = useActiveSession((session) => session.runs);
  useEffect(() => {
    for (const run of runs) {
      if (isOfConversation(run) || !hasEndedHere(run) || endedRunIds.has(run.id)) continue;
      endedRunIds.add(run.id);
      const tell = () => tellResults(context, run.id);
      setTimeout(() => {
        // Whoever works in another program meanwhile hears of it when they come back.
        if (document.hasFocus()) tell();
        else window.addEventListener('focus', tell, { once: true });
      }, followedMs);
    }
  }, [context, runs]);
}

function tellResults(context: VevaviContext, runId: string): void {
  const made = cardsMadeBy(context, runId);
  const unseen = made.filter(({ id }) => recognisedCards(context, [id]).length === 0);
  if (unseen.length === 0) return;
  const said = context.t('vevavi.madeUnseen', { title: titlesOf(unseen, context.t) });
  tellUnseenWork(context, said, { nodeIds: made.map(({ id }) => id) });
}
