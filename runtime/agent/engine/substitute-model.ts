import { tovinAgentModelOptions } from '../../../shared/agents/tovin-models.js';
import type { Services } from '../../store/store-services.js';
import { chooseModel, type ModelChoice, type ModelOffer } from './choose-model.js';

/**
 * Whether the chosen model only stands in for the one that the conversation is set to. A catalog may miss a model for an
 * hour, so the conversation keeps its own.
 */
export function isSubstitute(offer: ModelOffer, stored: Partial<ModelChoice>, { modelId }: ModelChoice): boolean {
  if (!stored.modelId || stored.modelId === modelId) return false;
  return chooseModel(offer, { modelId: stored.modelId }, {}).modelId === modelId;
}

/** The conversations that know of it, each with the model that it misses. */
const told = new Set<string>();

/** Says in the conversation, once, that another model answers than the one that was chosen there. */
export function tellOfSubstitute(
  { services, offer }: { services: Services<'conversationTimeline' | 'conversationCopy'>; offer: ModelOffer },
  sessionId: string,
  { wanted, used }: { wanted: string; used: string },
): void {
  const news = `${sessionId} ${wanted}`;
  if (told.has(news)) return;
  told.add(news);
  const known = [...offer.providers.tovin.models, ...tovinAgentModelOptions()];
  const labelOf = (modelId: string) => known.find(({ id }) => id === modelId)?.label ?? modelId;
  const models = { wanted: labelOf(wanted), used: labelOf(used) };
  services.conversationTimeline.addSystemEvent(
    sessionId,
    services.conversationCopy('session.model.substitute', models),
  );
}
