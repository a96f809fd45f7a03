/*
 * Turns the conversation rows of a project package's checkpoint into rows of this database. Former
 * ids are translated through the maps in `ids`, and many values of the wrong shape give way to a
 * fallback instead of stopping the restore. Sessions go in one row at a time and hand back their
 * new id, whereas the other exported functions walk a whole list of the checkpoint. Ancestry is an
 * update of session rows, so it has to come after the sessions are inserted.
 */
import { agentDefinitionRegistry, defaultAgentDefinitionForSession } from '../../../shared/agents/agent-definitions.js';
import { piTranscriptFormat, projectPackageVersion } from '../../../shared/compatibility/data-format-versions.js';
import { isThinkingLevel } from '../../../shared/contracts/thinking-levels.js';
import {
  isMessageKind,
  isMessageReference,
  isMessageRole,
  maximumMessageReferences,
} from '../../../shared/contracts/timeline-message-values.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { parseJson } from '../../../shared/values/parse-json.js';
import { isText } from '../../project-folder/outside-values.js';
import { isDateText } from '../../project-folder/project-package.js';
import type { CheckpointRow } from '../../project-folder/project-state-reader.js';
import { initialGoal } from '../conversation/session-creation-service.js';
import { positiveIntegerOr1, remapJson, shortTitle, textOrNull } from './checkpoint-values.js';
import type { PortableRestore } from './portable-project-restore.js';

/** A conversation as it was, but that it waits for nothing and asks the user before risky work. */
export function insertPortableSession(restore: PortableRestore, row: CheckpointRow): string {
  // The id maps must already hold this session and its canvas: the `!` marks below check nothing
  // at run time.
  const { services, ids, projectId, text } = restore;
  const sessionId = ids.session.get(row.id)!;
  // Only null or undefined gives way to the fallback text. A blank title that `shortTitle` hands
  // back stays blank, and `title_state` below then becomes 'pending' unless the scope is 'node'.
  const title = shortTitle(row.title) ?? text.restoredConversation;
  const scope = row.scope === 'node' ? 'node' : 'vevavi';
  const { agent_definition_id: agentId, agent_definition_version: agentVersion } = row;
  // The agent is kept only when the registry has this very pair of id and version. A known id with
  // an unknown version gets the default of the scope.
  const isKnownAgent = isText(agentId) && isText(agentVersion) && agentDefinitionRegistry.has(agentId, agentVersion);
  const agent = isKnownAgent
    ? agentDefinitionRegistry.get(agentId, agentVersion)
    : defaultAgentDefinitionForSession(scope);
  // A registered agent can still be made for the other scope, such as a 'vevavi' agent on a 'node'
  // row. Throwing here comes before the insert, so no row of this session is written.
  if (agent.sessionScope !== scope) {
    throw new Error('Project checkpoint Agent Definition does not match the Session Scope');
  }
  services.repository.insert('sessions', {
    id: sessionId,
    project_id: projectId,
    vevavi_id: ids.vevavi.get(row.vevavi_id)!,
    scope,
    bound_node_id: ids.node.get(row.bound_node_id) ?? null,
    model_id: textOrNull(row.model_id),
    thinking_level: isThinkingLevel(row.thinking_level) ? row.thinking_level : null,
    agent_definition_id: agent.id,
    agent_definition_version: agent.version,
    title,
    // One in which nobody has written yet gets its title from the first prompt, as it would have at home.
    title_state: title.trim() || scope === 'node' ? 'settled' : 'pending',
    // Agents read it, and no page shows it.
    goal: initialGoal,
    status: 'ready',
    ...timesOf(restore, row),
  });
  services.assetFabric.ensureSessionProject(sessionId);
  services.assetFabric.ensurePersonalCatalog(sessionId);
  return sessionId;
}

/** Connects each conversation with the one that it came from. The first packages knew one kind of source. */
export function connectPortableSessions({ services, project, ids }: PortableRestore): void {
  // Keyed and valued by former ids, since both sides of the comparison in `source` come from the
  // checkpoint.
  const vevaviOf = new Map(project.state.sessions.map((row) => [row.id, row.vevavi_id]));
  for (const row of project.state.sessions) {
    // A source counts only if it belongs to the same canvas as the row. One from another canvas,
    // or one that the checkpoint does not list, gives undefined and lets the next choice apply.
    const source = (id: unknown) => (vevaviOf.get(id as string) === row.vevavi_id ? ids.session.get(id) : undefined);
    const parent = source(row.parent_session_id);
    const isNodeSession = row.scope === 'node';
    // The specific columns win, and `parent_session_id` fills in by scope: as a fork for a canvas
    // conversation, as the opener for a node conversation. A node row with just parent 'a' thus
    // gets forkedFrom null and openedFrom the new id of 'a'.
    const forkedFrom = source(row.forked_from_session_id) ?? (isNodeSession ? undefined : parent) ?? null;
    const openedFrom = source(row.opened_from_session_id) ?? (isNodeSession ? parent : undefined) ?? null;
    if (forkedFrom === null && openedFrom === null) continue;
    services.repository.updateSessionAncestry(ids.session.get(row.id)!, { forkedFrom, openedFrom });
  }
}

/** What was under way on the other machine will never end there. */
export function restorePortableRuns(restore: PortableRestore): void {
  const { services, project, ids, projectId, text } = restore;
  // The owner canvas of a run is found through its session, by former ids, and translated
  // afterwards.
  const vevaviOf = new Map(project.state.sessions.map((row) => [row.id, row.vevavi_id]));
  // What users wrote, as session id and content joined by a space. `withoutHiddenTask` builds its
  // key the same way, so the two must change together.
  const written = new Set(
    project.state.messages.flatMap(({ session_id, role, content }) =>
      role === 'user' ? [`${session_id} ${content}`] : [],
    ),
  );
  for (const row of project.state.runs) {
    // Any other status counts as interrupted. A run that was 'running' at 40 becomes 'failed' at
    // 100, with the interruption text as its detail and no context.
    const isFinished = ['completed', 'failed', 'cancelled'].includes(row.status as string);
    services.repository.insert('agent_runs', {
      id: ids.run.get(row.id)!,
      session_id: ids.session.get(row.session_id)!,
      owner_project_id: projectId,
      owner_vevavi_id: ids.vevavi.get(vevaviOf.get(row.session_id!))!,
      kernel: row.kernel === 'pi' || row.runtime_kind === 'pi' ? 'pi' : 'tool_runtime',
      node_id: ids.node.get(row.node_id) ?? null,
      title: shortTitle(row.title) ?? text.importedAgentRun,
      status: isFinished ? (row.status as string) : 'failed',
      progress: isFinished ? percentage(row.progress) : 100,
      tool_name: textOrNull(row.tool_name),
      detail: isFinished ? textOrNull(row.detail) : text.interruptedAgentRun,
      context_json: isFinished ? remapJson(restore, withoutHiddenTask(row, written)) : null,
      ...timesOf(restore, row),
    });
  }
}

/** An agent is told of a task that failed, as the words of the user. So they must stand where the user reads them. */
function withoutHiddenTask({ session_id, context_json }: CheckpointRow, written: ReadonlySet<string>): unknown {
  // A context that is no text, or that holds no `unheardTask` record, goes back as it is.
  const context = isText(context_json) ? parseJson(context_json) : undefined;
  if (!isRecord(context) || !isRecord(context.unheardTask)) return context_json;
  const { unheardTask, ...rest } = context;
  // The message must match a user message of the same session exactly. For session 's1' and
  // message 'Draw' the key is 's1 Draw'; if it is absent, the context is written again without the
  // task. This uses former ids, so it has to run before `remapJson`.
  return written.has(`${session_id} ${unheardTask.message}`) ? context_json : JSON.stringify(rest);
}

/**
 * Rounds and clamps to 0 through 100: 41.6 gives 42, 140 gives 100 and -5 gives 0. What is no
 * finite number counts as 100.
 */
function percentage(value: unknown): number {
  // `Number(null)` would be 0, so null is made NaN first and ends at 100 as well.
  const progress = Number(value ?? Number.NaN);
  return Number.isFinite(progress) ? Math.max(0, Math.min(100, Math.round(progress))) : 100;
}

/**
 * Records where each transcript lies, without touching the file. `locators` is keyed by former
 * session ids and needs an entry for each transcript row. Format and layout are those of the
 * running program, not values from the row.
 */
export function restorePortableTranscripts(restore: PortableRestore, locators: ReadonlyMap<unknown, string>): void {
  for (const row of restore.project.state.transcripts) {
    restore.services.repository.insert('session_transcripts', {
      session_id: restore.ids.session.get(row.session_id)!,
      account_key: 'project_package',
      storage_scope: 'project',
      format: piTranscriptFormat,
      layout_version: projectPackageVersion,
      relative_locator: locators.get(row.session_id)!,
      content_hash: textOrNull(row.content_hash),
      byte_size: typeof row.byte_size === 'number' ? row.byte_size : null,
      revision: positiveIntegerOr1(row.revision),
      ...timesOf(restore, row),
    });
  }
}

/**
 * No message is dropped for an odd value: an unknown role becomes 'system', an unknown kind
 * 'message', and content that is no text an empty string.
 */
export function restorePortableMessages(restore: PortableRestore): void {
  const { services, project, ids, timestamp } = restore;
  for (const row of project.state.messages) {
    services.repository.insert('messages', {
      id: ids.message.get(row.id)!,
      session_id: ids.session.get(row.session_id)!,
      // Pages and models get them as they are stored.
      role: isMessageRole(row.role) ? row.role : 'system',
      kind: isMessageKind(row.kind) ? row.kind : 'message',
      content: isText(row.content) ? row.content : '',
      references_json: portableMessageReferences(restore, row.references_json),
      created_at: isDateText(row.created_at) ? row.created_at : timestamp,
    });
  }
}

/**
 * Gives null, not an empty list, when no reference is well formed. A node id without a new
 * counterpart stays as it was.
 */
function portableMessageReferences({ ids }: PortableRestore, stored: CheckpointRow[string] | undefined): string | null {
  const references = isText(stored) ? parseJson(stored) : undefined;
  const sound = Array.isArray(references) ? references.filter(isMessageReference) : [];
  if (sound.length === 0) return null;
  // The limit applies after filtering, so malformed entries take no place from good ones.
  return JSON.stringify(
    sound.slice(0, maximumMessageReferences).map(({ nodeId, marker, title }) => ({
      nodeId: ids.node.get(nodeId) ?? nodeId,
      marker,
      title,
    })),
  );
}

/**
 * Each time falls back by itself to the one timestamp of the restore, so a row can keep its
 * creation date and still get a new update date.
 */
function timesOf({ timestamp }: PortableRestore, { created_at, updated_at }: CheckpointRow) {
  return {
    created_at: isDateText(created_at) ? created_at : timestamp,
    updated_at: isDateText(updated_at) ? updated_at : timestamp,
  };
}
