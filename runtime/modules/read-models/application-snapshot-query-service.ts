/*
 * Puts the state of a window together from three read services and keeps none of its own. The
 * conversations are read first, because the active workspace is worked out from their list, and
 * the catalog is read last. All three results then go to `composeAppSnapshot`.
 */
import type { AppSnapshot, ProviderStatus } from '../../../shared/contracts/application.js';
import { composeAppSnapshot } from '../../../shared/replica/app-snapshot.js';
import type { ActiveWorkspaceQueryService, LiveAgentNodeIds } from './active-workspace-query-service.js';
import type { ConversationSessionQueryService } from './conversation-session-query-service.js';
import type { WorkspaceCatalogQueryService } from './workspace-catalog-query-service.js';

export interface ApplicationSnapshotQueryDependencies {
  workspaceCatalog: Pick<WorkspaceCatalogQueryService, 'snapshot'>;
  conversationCatalog: Pick<ConversationSessionQueryService, 'snapshot'>;
  activeWorkspace: Pick<ActiveWorkspaceQueryService, 'snapshot'>;
}

/** All that a window shows, apart from what the installed components add. */
export class ApplicationSnapshotQueryService {
  readonly #deps: ApplicationSnapshotQueryDependencies;

  constructor(deps: ApplicationSnapshotQueryDependencies) {
    this.#deps = deps;
  }

  snapshot(
    providers: ProviderStatus,
    liveAgentNodeIds?: LiveAgentNodeIds,
  ): Omit<AppSnapshot, 'componentUpdates' | 'featuredSkills'> {
    const { workspaceCatalog, conversationCatalog, activeWorkspace } = this.#deps;
    const conversation = conversationCatalog.snapshot();
    // Gets the very list that goes into the result, so that the active conversation and the listed
    // ones come from a single reading.
    const active = activeWorkspace.snapshot(conversation.sessions, liveAgentNodeIds);
    // Last: reading a canvas may find new files in its folder, and the catalog counts their cards.
    const catalog = workspaceCatalog.snapshot();
    // `components` stays empty, which is why the return type omits `componentUpdates` and
    // `featuredSkills`. A caller that needs a full `AppSnapshot` has to add them.
    return composeAppSnapshot({ catalog, conversation, active, runtime: { providers }, components: {} });
  }
}
