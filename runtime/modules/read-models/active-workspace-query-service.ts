import type { ActiveWorkspaceDelta, ActiveWorkspaceSnapshot } from '../../../shared/contracts/application.js';
import { isContentNode } from '../../../shared/contracts/is-content-node.js';
import type { ActiveVevavi } from '../../../shared/contracts/vevavi.js';
import type { SessionSummary } from '../../../shared/contracts/workspace.js';
import { isFolderAway } from '../../project-folder/project-paths.js';
import type { AgentRunRepository } from '../agent-execution/ports/agent-run-repository.js';
import type { VevaviItemIndex } from '../assets/vevavi-item-index.js';
import type { SessionActivationService } from '../conversation/session-activation-service.js';
import { activeSessionKey, type SessionSelection } from '../conversation/session-selection.js';
import type { VevaviStateReadService } from '../vevavi/application/vevavi-state-read-service.js';
import { projectVevaviContentEdges } from '../vevavi/domain/project-vevavi-content-edges.js';
import type { WorkspaceCatalogRepository } from '../workspace/workspace-catalog-repository.js';
import type { ActiveSessionQueryService } from './active-session-query-service.js';
import { RevisionStream } from './revision-stream.js';

/** The cards of a canvas on which agents of this process work, or some of them, also before any of it is stored. */
export type LiveAgentNodeIds = (vevaviId: string, runIds?: ReadonlySet<string>) => readonly string[];

export interface ActiveWorkspaceQueryDependencies {
  selection: Pick<SessionSelection, 'getMetadata'>;
  activation: Pick<SessionActivationService, 'activateSession'>;
  sessions: Pick<ActiveSessionQueryService, 'get'>;
  vevavies: Pick<VevaviStateReadService, 'getVevavi' | 'activeAgentNodeIds' | 'filterActiveNodeIds'>;
  runs: Pick<AgentRunRepository, 'listCardsAtWork'>;
  items: Pick<VevaviItemIndex, 'know'>;
  projects: Pick<WorkspaceCatalogRepository, 'getProjectRoot'>;
  createStreamId: () => string;
  /** Hears why a snapshot shows no canvas although one is selected. */
  onUnreadable: (failure: { vevaviId: string; error: unknown }) => void;
}

/** What pages show. Its revision moves when this changes; the contents of canvas and conversation have their own. */
interface Selection {
  sessionId?: string;
  vevaviId?: string;
  projectId?: string;
  /** A canvas looks different without its files, and again when they are back. */
  isFolderAway?: boolean;
  agentNodeIds: string[];
  waitingNodeIds?: string[];
}

type WorkspaceChange = ActiveWorkspaceDelta['changes'][0];

const nothing: Selection = { agentNodeIds: [] };

/** The canvas and the conversation in front of the user. Both operations may store another selection. */
export class ActiveWorkspaceQueryService {
  readonly #deps: ActiveWorkspaceQueryDependencies;
  readonly #stream: RevisionStream;
  #shown?: Selection;
  /** The selected conversation, when the last try to read it and its canvas failed. */
  #unreadableSessionId?: string;

  constructor(deps: ActiveWorkspaceQueryDependencies) {
    this.#deps = deps;
    this.#stream = new RevisionStream(deps.createStreamId(), 'Active Workspace stream ID');
  }

  /** Shows nothing rather than fail: without a snapshot no window opens, and the user could not choose another canvas. */
  snapshot(sessionCatalog: readonly SessionSummary[], liveAgentNodeIds?: LiveAgentNodeIds): ActiveWorkspaceSnapshot {
    const selection = this.#resolveSelection(sessionCatalog, liveAgentNodeIds);
    try {
      return this.#show(selection);
    } catch (error) {
      this.#unreadableSessionId = selection.sessionId;
      this.#deps.onUnreadable({ vevaviId: selection.vevaviId!, error });
      return this.#show(nothing);
    }
  }

  refresh(
    sessionCatalog: readonly SessionSummary[],
    liveAgentNodeIds?: LiveAgentNodeIds,
  ): ActiveWorkspaceDelta | undefined {
    const selection = this.#resolveSelection(sessionCatalog, liveAgentNodeIds);
    const { sessionId, vevaviId, isFolderAway, agentNodeIds, waitingNodeIds } = selection;
    const shown = this.#shown ?? selection;
    if (sessionId !== shown.sessionId || isFolderAway !== shown.isFolderAway) return this.#showAnother(selection);
    const isChanged = this.#take(selection);
    if (!isChanged || sessionId === undefined || vevaviId === undefined) return undefined;
    return this.#stream.delta<WorkspaceChange>({
      type: 'agent-nodes.replace',
      activeSessionId: sessionId,
      activeVevaviId: vevaviId,
      activeAgentNodeIds: agentNodeIds,
      ...(waitingNodeIds && { waitingNodeIds }),
    });
  }

  /** Whether the next refresh reads the canvas of this conversation once it is selected, and fails if that fails. */
  willRead(sessionId: string): boolean {
    return this.#shown !== undefined && sessionId !== this.#shown.sessionId && sessionId !== this.#unreadableSessionId;
  }

  #showAnother(selection: Selection): ActiveWorkspaceDelta | undefined {
    try {
      const value = this.#show(selection);
      return this.#stream.delta<WorkspaceChange>({ type: 'replace', value });
    } catch (error) {
      // Whoever selected it has been told. Changes of other things must not fail because of it.
      if (this.#unreadableSessionId === selection.sessionId) return undefined;
      this.#unreadableSessionId = selection.sessionId;
      throw error;
    }
  }

  /** The stored selection, or else the conversation that changed last. */
  #resolveSelection(sessionCatalog: readonly SessionSummary[], liveAgentNodeIds?: LiveAgentNodeIds): Selection {
    const { selection, activation } = this.#deps;
    const activeId = selection.getMetadata(activeSessionKey);
    const session = sessionCatalog.find(({ id }) => id === activeId) ?? sessionCatalog[0];
    if (!session) return nothing;
    const { id: sessionId, vevaviId, projectId } = session;
    if (sessionId !== activeId) activation.activateSession(sessionId);
    const projectRoot = this.#deps.projects.getProjectRoot(projectId);
    const agentNodeIds = this.#projectAgentNodeIds(vevaviId, liveAgentNodeIds);
    const waitingNodeIds = this.#waitingNodeIds(vevaviId, agentNodeIds, liveAgentNodeIds);
    return {
      sessionId,
      vevaviId,
      projectId,
      isFolderAway: projectRoot !== undefined && isFolderAway(projectRoot),
      agentNodeIds,
      ...(waitingNodeIds.length > 0 && { waitingNodeIds }),
    };
  }

  #projectAgentNodeIds(vevaviId: string, liveAgentNodeIds: LiveAgentNodeIds = () => []): string[] {
    const { vevavies } = this.#deps;
    const liveIds = liveAgentNodeIds(vevaviId);
    const confirmedIds = liveIds.length > 0 ? vevavies.filterActiveNodeIds(vevaviId, liveIds) : [];
    return [...new Set([...vevavies.activeAgentNodeIds(vevaviId), ...confirmedIds])].sort();
  }

  /** While a run asks the user, its other calls wait for their turn, unless they are being carried out already. */
  #waitingNodeIds(vevaviId: string, agentNodeIds: readonly string[], liveAgentNodeIds?: LiveAgentNodeIds): string[] {
    const work = this.#deps.runs.listCardsAtWork().filter((card) => card.vevaviId === vevaviId && !card.isGone);
    const waiting = work.filter(({ isWaiting }) => isWaiting);
    if (waiting.length === 0) return [];
    const made = new Set(work.flatMap(({ nodeId, isWaiting }) => (nodeId && !isWaiting ? nodeId : [])));
    const live = new Set(liveAgentNodeIds?.(vevaviId, new Set(waiting.map(({ runId }) => runId))));
    const asked = waiting.flatMap(({ nodeId }) => nodeId ?? []);
    const nodeIds = new Set([...asked, ...agentNodeIds.filter((id) => live.has(id))]);
    return [...nodeIds].filter((id) => !made.has(id)).sort();
  }

  #show(selection: Selection): ActiveWorkspaceSnapshot {
    const content = this.#read(selection);
    this.#take(selection);
    return {
      activeWorkspaceStreamId: this.#stream.id,
      activeWorkspaceRevision: this.#stream.revision,
      ...content,
    };
  }

  #read(selection: Selection): Partial<ActiveWorkspaceSnapshot> {
    const { sessionId, vevaviId, projectId, isFolderAway, agentNodeIds, waitingNodeIds } = selection;
    if (sessionId === undefined || vevaviId === undefined) return {};
    const { vevavies, items, sessions } = this.#deps;
    const vevavi = vevavies.getVevavi(vevaviId, { includeStructureNodes: true, omitProjectFiles: true });
    // The host asks next for the files of all of them.
    items.know(vevaviId, vevavi);
    return {
      activeSessionId: sessionId,
      activeVevaviId: vevaviId,
      activeProjectId: projectId,
      activeAgentNodeIds: agentNodeIds,
      ...(waitingNodeIds && { waitingNodeIds }),
      activeVevavi: { ...shownVevavi(vevavi), ...(isFolderAway && { isFolderAway }) },
      activeSession: sessions.get(sessionId),
    };
  }

  #take(selection: Selection): boolean {
    this.#shown = selection;
    if (selection.sessionId !== undefined) this.#unreadableSessionId = undefined;
    return this.#stream.advance(selection);
  }
}

/**
 * The canvas as pages show it, of one that was read with all its nodes: groups first, so that they lie below their
 * members, and no cards of agent work.
 */
function shownVevavi(vevavi: ActiveVevavi): ActiveVevavi {
  const { nodes, trash, edges } = vevavi;
  const content = nodes.filter(isContentNode);
  return {
    ...vevavi,
    nodeCount: content.length,
    nodes: [...nodes.filter(({ kind }) => kind === 'group'), ...content],
    trash: trash.filter(isContentNode),
    edges: projectVevaviContentEdges(nodes, edges),
  };
}
