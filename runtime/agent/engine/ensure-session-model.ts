import type { ThinkingLevel } from '../../../shared/contracts/foundation.js';
import type { Services } from '../../store/store-services.js';
import { chooseModel, type ModelChoice, type ModelOffer } from './choose-model.js';
import { isSubstitute } from './substitute-model.js';

/** Gives the model with which the conversation works now. */
export type EnsureSessionModel = (
  sessionId: string,
  requestedModelId?: string,
  requestedThinkingLevel?: ThinkingLevel,
) => ModelChoice;

/** Brings the model and the thinking level of a conversation in line with what the gateway offers. */
export function createEnsureSessionModel({
  services,
  ...offer
}: ModelOffer & { services: Services<'sessions' | 'sessionSettings'> }): EnsureSessionModel {
  return (sessionId, requestedModelId, thinkingLevel) => {
    const stored = services.sessions.findNavigationRecord(sessionId);
    if (!stored) throw new Error('Session does not exist');
    const choice = chooseModel(offer, { modelId: requestedModelId ?? stored.modelId, thinkingLevel }, stored);
    const isNew = choice.modelId !== stored.modelId || choice.thinkingLevel !== stored.thinkingLevel;
    if (isNew && (requestedModelId !== undefined || !isSubstitute(offer, stored, choice))) {
      services.sessionSettings.setModel(sessionId, choice.modelId, choice.thinkingLevel);
    }
    return choice;
  };
}
