import { composerDrafts } from '../../agent/composer/composer-drafts.js';
import { addPageSteps, tellPageSteps } from '../../app/replica/page-steps.js';

/** The key under which the bar of a picture or film keeps what the user enters there. */
export const barKey = (nodeId: string) => `generate ${nodeId}`;
/** The key for the bar of a text card. */
export const textKey = (nodeId: string) => `write ${nodeId}`;
export const promptKeys = (nodeId: string) => [barKey(nodeId), textKey(nodeId)];

// What was entered at the cards of the open canvas takes its turn with all other steps, also when the bar is closed by then.
addPageSteps(({ activeVevavi }, direction) => {
  const steps = composerDrafts.nextSteps(direction).toSorted((one, other) => (one.at < other.at ? 1 : -1));
  for (const { key, ...step } of steps) {
    const card = activeVevavi?.nodes.find(({ id }) => promptKeys(id).includes(key));
    if (!card) continue;
    const take = () => {
      composerDrafts[direction](key);
      tellPageSteps();
    };
    return { ...step, nodeId: card.id, take, forget: () => composerDrafts.forgetSteps(key) };
  }
  return undefined;
});
