import type { ActiveSession, ActiveWorkspaceDelta, AppSnapshotDelta } from '../../shared/contracts/application.js';
import type { LiveAgentNodeIds } from '../modules/read-models/active-workspace-query-service.js';
import type { Services } from '../store/store-services.js';

export interface CatalogPublicationDependencies {
  publish(delta: AppSnapshotDelta): void;
  services: Services<'workspaceCatalogQueries' | 'conversationSessionQueries' | 'activeWorkspaceQueries'>;
  liveAgentNodeIds: LiveAgentNodeIds;
  withActivityBaseline(session: ActiveSession): ActiveSession;
}

/** Tells pages what has changed in the lists of projects, canvases and conversations, and what is in front now. */
export function createRuntimeCatalogSnapshotPublisher(
  dependencies: CatalogPublicationDependencies,
): Readonly<{ workspace(): void; conversation(): void }> {
  const { publish, services, liveAgentNodeIds, withActivityBaseline } = dependencies;
  const { workspaceCatalogQueries, conversationSessionQueries, activeWorkspaceQueries } = services;

  const publishCatalogs = () => {
    let active: ActiveWorkspaceDelta | undefined;
    try {
      active = activeWorkspaceQueries.refresh(conversationSessionQueries.sessions(), liveAgentNodeIds);
    } finally {
      // Pages hear of the lists even when the canvas in front cannot be read. That may have changed them.
      const catalog = workspaceCatalogQueries.refresh();
      const conversation = conversationSessionQueries.refresh();
      if (catalog) publish({ domain: 'workspace.catalog.delta', value: catalog });
      if (conversation) publish({ domain: 'conversation.sessions.delta', value: conversation });
    }
    if (active) publish({ domain: 'workspace.active.delta', value: withBaseline(active, withActivityBaseline) });
  };
  return Object.freeze({ workspace: publishCatalogs, conversation: publishCatalogs });
}

/** Later activity is told in steps, which need something to begin with. */
function withBaseline(
  delta: ActiveWorkspaceDelta,
  withActivityBaseline: (session: ActiveSession) => ActiveSession,
): ActiveWorkspaceDelta {
  const [change] = delta.changes;
  if (change.type !== 'replace' || !change.value.activeSession) return delta;
  const activeSession = withActivityBaseline(change.value.activeSession);
  return { ...delta, changes: [{ ...change, value: { ...change.value, activeSession } }] };
}
