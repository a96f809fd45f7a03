/*
 * Creates conversations, brings them to the front and sets their model, by way of the store
 * services and the model check of the engine. Pages are told after each of these commands, even
 * when one throws.
 */
import type { EnsureSessionModel } from '../agent/engine/ensure-session-model.js';
import type { Services } from '../store/store-services.js';
import { createCommandHandler, publishAnyway } from './command-handler.js';

export interface ConversationCommandDependencies {
  services: Services<'sessionCreation' | 'sessionActivation'>;
  /** The wished model if the gateway offers it, else the one that takes its place. */
  resolveModel(requestedModelId?: string): string;
  ensureSessionModel: EnsureSessionModel;
  notifyWorkspaceSnapshot(): void;
}

export function createConversationCommandHandler(dependencies: ConversationCommandDependencies) {
  const { services, resolveModel, ensureSessionModel, notifyWorkspaceSnapshot } = dependencies;
  const { sessionCreation, sessionActivation } = services;
  return createCommandHandler(
    // A conversation is there already when its model turns out to be unusable.
    publishAnyway(notifyWorkspaceSnapshot, {
      'session.create': ({ vevaviId, title, model, agentDefinitionId }) => {
        // The model is resolved first, so if that throws, no conversation has been created yet.
        const options = { modelId: resolveModel(model), agentDefinitionId };
        const sessionId = sessionCreation.create({ vevaviId, title, options });
        ensureSessionModel(sessionId);
        return { sessionId, vevaviId };
      },
      'session.setActive': ({ sessionId }) => sessionActivation.activateSession(sessionId),
      'session.model.set': ({ sessionId, model, thinkingLevel }) => {
        // Activation comes before the model is set, so a model that is refused still leaves this
        // conversation in front, and pages hear of it.
        sessionActivation.activateSession(sessionId);
        ensureSessionModel(sessionId, model, thinkingLevel);
      },
    }),
  );
}
