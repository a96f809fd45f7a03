/*
 * Builds complete application snapshots for tests, so that a test names only the fields it cares
 * about. The project, canvas and conversation refer to each other by id, and the summaries in the
 * lists are reused for the open canvas and the open conversation, which keeps both sides in
 * agreement. Overrides are applied last and are shallow.
 */
import type { ActiveSession, AppSnapshot } from '../../shared/contracts/application.js';
import type { VevaviEdge, VevaviNode, VevaviSummary } from '../../shared/contracts/vevavi.js';
import type { SessionSummary } from '../../shared/contracts/workspace.js';

/**
 * Fixed times keep output that shows dates the same from run to run.
 */
const createdAt = '2030-03-01T08:00:00.000Z';
const updatedAt = '2030-03-02T09:30:00.000Z';

/** A picture that the agent made. */
export function sampleNode(change: Partial<VevaviNode> = {}): VevaviNode {
  // Taken out first because the id of the item is derived from it: `sampleNode({ id: 'a' })` holds
  // the item `a-item`.
  const id = change.id ?? 'node-1';
  // `data` comes after the spread so that a partial change is merged into the sample data instead
  // of replacing it. The merge is one level deep: given `items` replace the whole list.
  return {
    id,
    kind: 'artifact',
    position: { x: 0, y: 0 },
    ...change,
    data: {
      title: 'Morning window',
      contentKind: 'image',
      items: [{ id: `${id}-item`, name: 'morning.png', kind: 'image', width: 1440, height: 960 }],
      ...change.data,
    },
  };
}

/** One project with one canvas and one conversation; fields of the open conversation go into `session`. */
export function sampleSnapshot(
  change: { nodes?: VevaviNode[]; edges?: VevaviEdge[]; session?: Partial<ActiveSession> } & Partial<AppSnapshot> = {},
): AppSnapshot {
  // An explicit empty `nodes` gives an empty canvas; only leaving it out brings in the sample
  // node.
  const { nodes = [sampleNode()], edges = [], session, ...others } = change;
  const vevavi: VevaviSummary = {
    id: 'vevavi-1',
    projectId: 'project-1',
    title: 'Three places',
    pinned: false,
    archived: false,
    createdAt,
    updatedAt,
    sessionCount: 1,
    nodeCount: nodes.length,
  };
  // Id, title and status follow the `session` override, so the list and the open conversation
  // match. Other overridden session fields reach only the open conversation.
  const listedSession: SessionSummary = {
    id: session?.id ?? 'session-1',
    vevaviId: vevavi.id,
    projectId: vevavi.projectId,
    scope: 'vevavi',
    title: session?.title ?? 'Three places for the jar',
    goal: '',
    status: session?.status ?? 'ready',
    agentDefinition: { id: 'vevavi-agent', version: '1.0.0' },
    approvalMode: 'smart',
    updatedAt,
    nodeCount: nodes.length,
  };
  // `others` is spread last and replaces whole top-level fields. Passing `activeVevavi` therefore
  // discards the one built here from `nodes` and `edges`, while the node counts in the lists still
  // come from `nodes`.
  return {
    workspaceCatalogStreamId: 'catalog',
    workspaceCatalogRevision: 1,
    projects: [{ id: 'project-1', name: 'Spring tea', createdAt, updatedAt, vevaviCount: 1, sessionCount: 1 }],
    canvases: [vevavi],
    archivedVevavies: [],
    conversationSessionStreamId: 'sessions',
    conversationSessionRevision: 1,
    sessions: [listedSession],
    activeWorkspaceStreamId: 'workspace',
    activeWorkspaceRevision: 1,
    activeProjectId: vevavi.projectId,
    activeVevaviId: vevavi.id,
    activeSessionId: listedSession.id,
    activeAgentNodeIds: [],
    activeVevavi: {
      ...vevavi,
      documentRevision: 1,
      nodes,
      trash: [],
      edges,
      vevaviView: { background: 'dots' },
      vevaviHistory: { undoAvailable: false, redoAvailable: false, entries: [] },
    },
    activeSession: {
      ...listedSession,
      timelineRevision: 0,
      messages: [],
      agentActivity: [],
      agentActivityCursor: 0,
      agentRunStreamId: 'runs',
      agentRunRevision: 0,
      runs: [],
      ...session,
    },
    providers: {
      tovin: { configured: true, model: 'studio-4', label: 'Tovin', models: [{ id: 'studio-4', label: 'Studio 4' }] },
      ambrel: { configured: true, label: 'Ambrel' },
    },
    componentUpdates: { checking: false, musicPackage: { installed: false } },
    featuredSkills: [],
    ...others,
  };
}
