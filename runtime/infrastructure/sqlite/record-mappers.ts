/*
 * Turns rows into the objects of the shared contracts; the queries belong to the callers, and
 * columns are found by name. Optional members are spread in only when their value is usable, so an
 * absent one has no key at all. Scope, approval mode and kernel fall back to a default when the
 * stored text is unknown, while kinds, roles and statuses are cast without a check. Card data and
 * message references are filtered on the way, so that one bad entry does not cost the whole row.
 */
import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import { isThinkingLevel } from '../../../shared/contracts/thinking-levels.js';
import { isMessageReference, maximumMessageReferences } from '../../../shared/contracts/timeline-message-values.js';
import type { VevaviEdge, VevaviNode, VevaviSummary } from '../../../shared/contracts/vevavi.js';
import type { MessageReference, SessionSummary, TimelineMessage } from '../../../shared/contracts/workspace.js';
import { readStoredJson, reportDamagedValue } from './damaged-values.js';
import { optionalText } from './optional-text.js';
import { readCoordinate, readNodeData } from './read-node-values.js';

/** A row as SQLite gives it, keyed by column name. */
export type SQLiteRow = Record<string, unknown>;

/**
 * Keeps the data whole, host-only members such as `localPath` included: what leaves the runtime removes them. Revisions
 * are read apart.
 */
export function mapVevaviNode(row: SQLiteRow): VevaviNode {
  const data = readNodeData(row.id, row.data_json);
  // Each side falls back to the data by itself, and only for null or undefined: a column width of
  // 400 with a null height and a data height of 240 gives 400 by 240. A column that holds no
  // number does not fall back; it leaves the card without a size.
  const width = finiteNumber(row.width ?? data.width);
  const height = finiteNumber(row.height ?? data.height);
  // `isMissing` needs a modification time that is exactly null. A query that does not select the
  // column gives undefined, which does not mark the file as missing.
  return {
    id: String(row.id),
    kind: String(row.kind) as VevaviNode['kind'],
    ...optionalText('groupId', row.group_id),
    position: { x: readCoordinate(row.x), y: readCoordinate(row.y) },
    ...(width !== undefined && height !== undefined && { size: { width, height } }),
    ...(typeof row.file_path === 'string' && {
      file: {
        vevaviRelativePath: row.file_path,
        ...optionalText('currentRevisionId', row.current_revision_id),
        revisions: [],
        // The file of a card in the trash lies elsewhere.
        ...(row.file_mtime_ms === null && !row.trashed_at && { isMissing: true }),
      },
    }),
    ...optionalText('trashedAt', row.trashed_at),
    data,
  };
}

export function mapVevaviEdge(row: SQLiteRow): VevaviEdge {
  return { id: String(row.id), source: String(row.source), target: String(row.target) };
}

/** The query adds `session_count` and `node_count`. */
export function mapVevaviSummary(row: SQLiteRow): VevaviSummary {
  // Pinned and archived are stored as times, and here only their presence counts. Without the two
  // counts from the query, those members would be NaN.
  return {
    id: String(row.id),
    projectId: String(row.project_id),
    title: String(row.title),
    pinned: typeof row.pinned_at === 'string',
    archived: typeof row.archived_at === 'string',
    createdAt: String(row.created_at),
    updatedAt: String(row.updated_at),
    sessionCount: Number(row.session_count),
    nodeCount: Number(row.node_count),
    ...optionalText('directory', row.directory_path),
  };
}

/** The query adds `node_count` and decides which nodes count. */
export function mapSessionSummary(row: SQLiteRow): SessionSummary {
  // Only the exact text `allow_all` gives that mode; null and unknown texts become `smart`, so
  // damage never widens what is approved. A thinking level that is not known is left out.
  return {
    id: String(row.id),
    vevaviId: String(row.vevavi_id),
    projectId: String(row.project_id),
    scope: row.scope === 'node' ? 'node' : 'vevavi',
    title: String(row.title),
    goal: String(row.goal),
    status: String(row.status) as SessionSummary['status'],
    ...optionalText('forkedFromSessionId', row.forked_from_session_id),
    ...optionalText('openedFromSessionId', row.opened_from_session_id),
    ...optionalText('boundNodeId', row.bound_node_id),
    ...optionalText('modelId', row.model_id),
    ...(isThinkingLevel(row.thinking_level) && { thinkingLevel: row.thinking_level }),
    agentDefinition: { id: String(row.agent_definition_id), version: String(row.agent_definition_version) },
    approvalMode: row.approval_mode === 'allow_all' ? 'allow_all' : 'smart',
    updatedAt: String(row.updated_at),
    nodeCount: Number(row.node_count),
  };
}

export function mapTimelineMessage(row: SQLiteRow): TimelineMessage {
  const references = messageReferences(row);
  return {
    id: String(row.id),
    role: String(row.role) as TimelineMessage['role'],
    kind: String(row.kind) as TimelineMessage['kind'],
    content: String(row.content),
    ...(references.length > 0 && { references }),
    createdAt: String(row.created_at),
  };
}

/** A run without its steps, which other readers add. */
export function mapOperationRun(row: SQLiteRow): Omit<AgentRun, 'steps'> {
  const place = { table: 'agent_runs', column: 'approval_json', id: String(row.id) };
  const approval = readStoredJson(row.approval_json, place) as AgentRun['approval'];
  // Any kernel but `pi` is read as `tool_runtime`, null included.
  return {
    id: String(row.id),
    sessionId: String(row.session_id),
    kernel: row.kernel === 'pi' ? 'pi' : 'tool_runtime',
    ...optionalText('vevaviNodeId', row.node_id),
    title: String(row.title),
    status: String(row.status) as AgentRun['status'],
    progress: Number(row.progress),
    ...optionalText('toolName', row.tool_name),
    ...optionalText('detail', row.detail),
    ...(approval !== undefined && { approval }),
    createdAt: String(row.created_at),
    updatedAt: String(row.updated_at),
  };
}

/** The references that can be read. */
function messageReferences({ id, references_json }: SQLiteRow): MessageReference[] {
  const place = { table: 'messages', column: 'references_json', id: String(id) };
  const stored = readStoredJson(references_json, place);
  // Nothing to read is no damage found here, so this returns before the report below.
  if (stored === undefined) return [];
  // Filtered before it is cut, so that a broken reference does not take the place of a readable
  // one beyond the maximum.
  const references = Array.isArray(stored) ? stored.filter(isMessageReference).slice(0, maximumMessageReferences) : [];
  // One comparison finds both losses: 65 good references cut to 64, and 3 stored ones of which 2
  // can be read.
  if (!Array.isArray(stored) || references.length < stored.length) reportDamagedValue(place);
  // Copied member by member, so that anything else stored with a reference stays behind.
  return references.map(({ nodeId, marker, title }) => ({ nodeId, marker, title }));
}

/** An absent size must not become 0, as `Number(null)` would have it. */
function finiteNumber(value: unknown): number | undefined {
  const number = value === null || value === undefined ? Number.NaN : Number(value);
  return Number.isFinite(number) ? number : undefined;
}
