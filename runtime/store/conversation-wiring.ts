/*
 * Builds the conversation services of a store and returns them as one object. Construction follows
 * dependency: activation, settings, the message repository, timeline and transcripts come before
 * creation, which takes several of them, and navigation comes last because it takes creation. The
 * repositories share the database handle of the store context. The callbacks handed to activation
 * and settings do nothing during wiring; they run when those services call them.
 */
import type { ConversationMessageRepository } from '../modules/conversation/conversation-message-repository.js';
import { ConversationTimelineService } from '../modules/conversation/conversation-timeline-service.js';
import { SessionActivationService } from '../modules/conversation/session-activation-service.js';
import { SessionCreationService } from '../modules/conversation/session-creation-service.js';
import { SessionNavigationService } from '../modules/conversation/session-navigation-service.js';
import type { SessionRepository } from '../modules/conversation/session-repository.js';
import { SessionSettingsService } from '../modules/conversation/session-settings-service.js';
import { SessionTranscriptService } from '../modules/conversation/session-transcript-service.js';
import type { SessionTranscripts } from '../modules/conversation/session-transcripts.js';
import { SQLiteConversationMessageRepository } from '../modules/conversation/sqlite-conversation-message-repository.js';
import { SQLiteSessionRepository } from '../modules/conversation/sqlite-session-repository.js';
import { SQLiteSessionTranscriptRepository } from '../modules/conversation/sqlite-session-transcript-repository.js';
import type { AssetFoundationServices } from './asset-foundation-wiring.js';
import type { StoreContext } from './store-context.js';
import type { StoreFoundation } from './store-services.js';

export interface ConversationServices {
  sessions: SessionRepository;
  sessionActivation: SessionActivationService;
  sessionCreation: SessionCreationService;
  sessionNavigation: SessionNavigationService;
  sessionSettings: SessionSettingsService;
  conversationMessages: ConversationMessageRepository;
  conversationTimeline: ConversationTimelineService;
  sessionTranscripts: SessionTranscripts;
}

export function wireConversation(
  { database, now, createId, services }: StoreContext,
  built: StoreFoundation & AssetFoundationServices,
): ConversationServices {
  const { workspaceCatalog: selection, unitOfWork, domainEvents, assetFabric, workspaceCopy: copy } = built;
  // Settings, creation and navigation receive this same instance, which is also returned as
  // `sessions`.
  const sessions = new SQLiteSessionRepository(database);
  const sessionActivation = new SessionActivationService(selection, {
    // Both hooks look up their service on `services` when they run, so `sharedFolders` and
    // `seenMemories` need not exist yet while this function is wiring.
    beforeOpening(projectId) {
      // Within a larger change the project stays as it is.
      if (database.inTransaction) return;
      // A failed takeover is logged and goes no further. The hook then returns normally, so a
      // problem with the shared folder does not reach the activation service as an exception.
      try {
        services.sharedFolders.takeOverNewer(projectId);
      } catch (error) {
        console.error(`The folder of project ${projectId} is newer, and could not be taken over`, error);
      }
    },
    afterOpening: (sessionId) => services.seenMemories.showLater(sessionId),
  });
  const sessionSettings = new SessionSettingsService({
    repository: sessions,
    now,
    // Passed as a function, so the title is looked up at each call instead of being fixed at
    // wiring time.
    newConversationTitle: () => copy('session.newConversation'),
  });
  const conversationMessages = new SQLiteConversationMessageRepository(database);
  const conversationTimeline = new ConversationTimelineService({
    messages: conversationMessages,
    sessionSettings,
    domainEvents,
    now,
    createId,
  });
  // The transcript repository is created inline and not returned; users of the result reach
  // transcripts through the service.
  const sessionTranscripts = new SessionTranscriptService({
    repository: new SQLiteSessionTranscriptRepository(database),
    now,
  });
  const sessionCreation = new SessionCreationService({
    repository: sessions,
    unitOfWork,
    assetFabric,
    selection,
    activation: sessionActivation,
    transcripts: sessionTranscripts,
    timeline: conversationTimeline,
    copy,
    now,
  });
  const sessionNavigation = new SessionNavigationService({
    sessions,
    selection,
    creation: sessionCreation,
    activation: sessionActivation,
  });
  return {
    sessions,
    sessionActivation,
    sessionCreation,
    sessionNavigation,
    sessionSettings,
    conversationMessages,
    conversationTimeline,
    sessionTranscripts,
  };
}
