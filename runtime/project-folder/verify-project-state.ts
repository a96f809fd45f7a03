import { lstatSync } from 'node:fs';
import { identifyFile } from './identify-file.js';
import { isText } from './outside-values.js';
import { projectSessionTranscriptRelativeLocator } from './project-package.js';
import { resolveProjectEntry } from './project-paths.js';
import type { CheckpointRow, PortableProjectState } from './project-state-reader.js';
import { ReadingBudget } from './reading-budget.js';
import type { SessionStorageIdentity } from './storage-identities.js';

type Ids = ReadonlySet<unknown>;
type Sessions = ReadonlyMap<unknown, SessionStorageIdentity>;

/** What the manifests of the project list. */
export interface ProjectOwners {
  projectId: string;
  vevaviIds: Ids;
  nodeIds: Ids;
}

/**
 * Proves that every record belongs to a canvas or node that the project really has, and that the transcripts are those
 * that were recorded. Answers the records with what was found out on the way.
 */
export function verifyProjectState(
  state: PortableProjectState,
  projectRoot: string,
  owners: ProjectOwners,
  {
    transcriptsMayDiffer = false,
    onDamagedTranscript,
  }: {
    /**
     * Takes transcripts as they are, and also when they are missing: the folder may have been copied before or after they
     * were written. What was said stands in the records, and the agent goes on with what is left.
     */
    transcriptsMayDiffer?: boolean;
    /** Hears of each transcript that cannot be read, and is left out. Without it, one refuses them all. */
    onDamagedTranscript?: ((transcript: CheckpointRow) => void) | undefined;
  } = {},
): PortableProjectState {
  const { nodeIds } = owners;
  const sessions = verifySessions(state.sessions, owners);
  for (const message of state.messages) {
    if (!isText(message.id) || !sessions.has(message.session_id)) {
      throw new Error('Project checkpoint contains an invalid Message owner');
    }
  }
  const transcripts = verifyTranscripts(state.transcripts, sessions, {
    projectRoot,
    transcriptsMayDiffer,
    onDamagedTranscript,
  });
  const runs = verifyRuns(state.runs, sessions, nodeIds);
  verifyArtifacts(state, { sessions, nodeIds, runIds: new Set(runs.map((run) => run.id)) });
  return { ...state, transcripts, runs };
}

/**
 * Leaves out the records of canvases and nodes that the manifests do not list, as they were made or deleted meanwhile.
 */
export function withoutOrphans(
  state: PortableProjectState,
  { vevaviIds, nodeIds }: ProjectOwners,
): PortableProjectState {
  const isOrphan = ({ vevavi_id, bound_node_id }: CheckpointRow) =>
    !vevaviIds.has(vevavi_id) || (bound_node_id !== null && !nodeIds.has(bound_node_id));
  const lostSessionIds = new Set<unknown>(state.sessions.filter(isOrphan).map(({ id }) => id));
  const isKept = ({ session_id }: CheckpointRow) => !lostSessionIds.has(session_id);
  const isKeptVersion = (row: CheckpointRow) => isKept(row) && nodeIds.has(row.vevavi_node_id);
  const artifactVersions = state.artifactVersions.filter(isKeptVersion);
  const lostItemIds = new Set<unknown>(
    state.artifactVersions.filter((row) => !isKeptVersion(row)).map(({ item_id }) => item_id),
  );
  return {
    ...state,
    sessions: state.sessions.filter((row) => !isOrphan(row)),
    messages: state.messages.filter(isKept),
    transcripts: state.transcripts.filter(isKept),
    runs: state.runs.filter(isKept),
    artifactVersions,
    artifactLineage: state.artifactLineage.filter(
      ({ child_item_id, parent_item_id }) => !lostItemIds.has(child_item_id) && !lostItemIds.has(parent_item_id),
    ),
  };
}

function verifySessions(rows: CheckpointRow[], { projectId, vevaviIds, nodeIds }: ProjectOwners): Sessions {
  const sessions = new Map<unknown, SessionStorageIdentity>();
  for (const row of rows) {
    const session = row.project_id === projectId ? readSession(row) : undefined;
    const isOwned =
      session &&
      vevaviIds.has(session.vevaviId) &&
      (session.boundNodeId === undefined || nodeIds.has(session.boundNodeId));
    if (!isOwned) throw new Error('Project checkpoint contains an invalid Session owner');
    if (sessions.has(session.sessionId)) throw new Error('Project checkpoint contains a duplicated Session');
    sessions.set(session.sessionId, session);
  }
  return sessions;
}

/** Nothing for a row that is neither a conversation of a canvas nor one of a node. */
function readSession(row: CheckpointRow): SessionStorageIdentity | undefined {
  const { id: sessionId, project_id: projectId, vevavi_id: vevaviId, scope, bound_node_id: boundNodeId } = row;
  if (!isText(sessionId) || !isText(projectId) || !isText(vevaviId)) return undefined;
  const identity = { sessionId, projectId, vevaviId };
  if (scope === 'node' && isText(boundNodeId)) return { ...identity, scope, boundNodeId };
  return scope === 'vevavi' && boundNodeId === null ? { ...identity, scope } : undefined;
}

/** Every session has exactly one transcript, at the one place that its identity gives. */
function verifyTranscripts(
  rows: CheckpointRow[],
  sessions: Sessions,
  {
    projectRoot,
    transcriptsMayDiffer,
    onDamagedTranscript,
  }: {
    projectRoot: string;
    transcriptsMayDiffer: boolean;
    onDamagedTranscript: ((transcript: CheckpointRow) => void) | undefined;
  },
): CheckpointRow[] {
  const seen = new Set<unknown>();
  const budget = new ReadingBudget();
  const transcripts = rows.map((row) => {
    const session = sessions.get(row.session_id);
    if (!session || seen.has(row.session_id)) {
      throw new Error('Project checkpoint contains an invalid transcript owner');
    }
    seen.add(row.session_id);
    const locator = projectSessionTranscriptRelativeLocator(session);
    if (row.storage_scope !== 'project' || row.relative_locator !== locator) {
      throw new Error('Project checkpoint transcript locator is invalid');
    }
    const expected = transcriptsMayDiffer ? { ...row, content_hash: null, byte_size: null } : row;
    const path = resolveProjectEntry(projectRoot, locator);
    try {
      return verifyTranscriptFile(expected, path, budget);
    } catch (error) {
      if (!onDamagedTranscript) throw error;
      onDamagedTranscript(row);
      return { ...row, content_hash: null, byte_size: null };
    }
  });
  if (seen.size !== sessions.size) throw new Error('Project checkpoint is missing Session transcript metadata');
  return transcripts;
}

/** More than an agent could go on with. */
const maximumTranscriptBytes = 1024 ** 3;
const cutShort = 'Project transcript read was incomplete';

function verifyTranscriptFile(row: CheckpointRow, path: string, budget: ReadingBudget): CheckpointRow {
  const wasRecorded = isText(row.content_hash);
  // A conversation without a recorded run may have no file yet.
  const status = wasRecorded ? lstatSync(path) : lstatSync(path, { throwIfNoEntry: false });
  if (!status) return row;
  const notRegular = 'Project transcript is not an importable regular file';
  if (!status.isFile()) throw new Error(notRegular);
  if (status.size > maximumTranscriptBytes) throw new Error('Project transcript is too large to be imported');
  if (!budget.take(status.size)) {
    // It stays where it is, unread until its conversation is opened.
    if (!wasRecorded) return row;
    throw new Error('Project transcripts are too large to be imported');
  }
  const { contentHash, byteSize } = identifyFile(path, { notRegular, cutShort }, { followLinks: false });
  if (wasRecorded && (contentHash !== row.content_hash || byteSize !== Number(row.byte_size))) {
    throw new Error('Project checkpoint transcript file does not match its metadata');
  }
  return { ...row, content_hash: contentHash, byte_size: byteSize };
}

function verifyRuns(rows: CheckpointRow[], sessions: Sessions, nodeIds: Ids): CheckpointRow[] {
  const seen = new Set<unknown>();
  return rows.map((row) => {
    if (!isText(row.id) || seen.has(row.id) || !sessions.has(row.session_id)) {
      throw new Error('Project checkpoint contains an invalid Agent Run owner');
    }
    seen.add(row.id);
    // Older packages name the card that showed the run at work, which is in no manifest.
    return { ...row, node_id: nodeIds.has(row.node_id) ? row.node_id! : null };
  });
}

function verifyArtifacts(
  { artifactVersions, artifactLineage }: PortableProjectState,
  owners: { sessions: Sessions; nodeIds: Ids; runIds: Ids },
): void {
  const seen = new Set<unknown>();
  for (const version of artifactVersions) {
    const isOwned =
      isText(version.item_id) &&
      !seen.has(version.item_id) &&
      owners.sessions.has(version.session_id) &&
      owners.nodeIds.has(version.vevavi_node_id) &&
      (version.agent_run_id === null || owners.runIds.has(version.agent_run_id));
    if (!isOwned) throw new Error('Project checkpoint contains an invalid Artifact Version owner');
    seen.add(version.item_id);
  }
  for (const lineage of artifactLineage) {
    if (!seen.has(lineage.child_item_id) || !seen.has(lineage.parent_item_id)) {
      throw new Error('Project checkpoint contains invalid Artifact lineage');
    }
  }
}
