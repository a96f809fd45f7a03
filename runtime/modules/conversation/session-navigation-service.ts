import {
  agentDefinitionReference,
  materialLibraryAgentDefinition,
  vevaviAgentDefinition,
} from '../../../shared/agents/agent-definitions.js';
import type { SessionSummary } from '../../../shared/contracts/workspace.js';
import { DomainError } from '../../kernel/domain-error.js';
import type { SessionActivationService } from './session-activation-service.js';
import type { SessionCreationService } from './session-creation-service.js';
import type { SessionForkInput } from './session-records.js';
import type { SessionNavigationRecord, SessionRepository } from './session-repository.js';
import { activeSessionKey, activeSessionKeyOf, type SessionSelection } from './session-selection.js';

export interface SessionNavigationDependencies {
  sessions: SessionRepository;
  selection: Pick<SessionSelection, 'getMetadata'>;
  creation: SessionCreationService;
  activation: SessionActivationService;
}

/** Moves between the conversations of a canvas. */
export class SessionNavigationService {
  readonly #dependencies: SessionNavigationDependencies;

  constructor(dependencies: SessionNavigationDependencies) {
    this.#dependencies = dependencies;
  }

  /** The application opens on a canvas, so it leaves a conversation about a node or in the material library. */
  restoreVevaviSessionAfterRuntimeStart(): void {
    const { sessions, selection, activation } = this.#dependencies;
    const activeSessionId = selection.getMetadata(activeSessionKey);
    const active = activeSessionId ? sessions.findNavigationRecord(activeSessionId) : undefined;
    if (!active || isPlainVevaviSession(active.agentDefinitionId, active)) return;

    const candidates = sessions
      .listForVevavi(active.vevaviId)
      .filter((session) => isPlainVevaviSession(session.agentDefinition.id, session));
    const preferred = [active.openedFromSessionId, selection.getMetadata(activeSessionKeyOf(active.vevaviId))]
      .map((id) => candidates.find((candidate) => candidate.id === id))
      .find((candidate) => candidate !== undefined);
    const next = preferred ?? latestOf(candidates);
    if (next) activation.activateSession(next.id);
  }

  /** A fresh conversation of the same kind beside the source. */
  createSiblingSession(sourceSessionId: string, modelId?: string): string {
    const source = this.#requireSource(sourceSessionId);
    const isAboutNode = source.scope === 'node' || source.boundNodeId !== undefined;
    const agentDefinition = isAboutNode
      ? agentDefinitionReference(vevaviAgentDefinition)
      : { id: source.agentDefinitionId, version: source.agentDefinitionVersion };
    const nextModelId = modelId?.trim() || source.modelId;
    return this.#dependencies.creation.create({
      projectId: source.projectId,
      vevaviId: source.vevaviId,
      options: {
        // The source is no parent: nothing of it is taken over.
        forkedFromSessionId: source.forkedFromSessionId,
        agentDefinitionId: agentDefinition.id,
        agentDefinitionVersion: agentDefinition.version,
        modelId: nextModelId,
        thinkingLevel: nextModelId === source.modelId ? source.thinkingLevel : undefined,
      },
    });
  }

  /** A conversation that goes on from the source, with its messages, and about the same node if it was about one. */
  forkSession({ sourceSessionId, sessionId, title, modelId }: SessionForkInput): string {
    const source = this.#requireSource(sourceSessionId);
    return this.#dependencies.creation.create({
      title,
      projectId: source.projectId,
      vevaviId: source.vevaviId,
      preferredId: sessionId,
      options: {
        forkedFromSessionId: source.id,
        boundNodeId: source.boundNodeId,
        modelId,
        thinkingLevel: modelId === source.modelId ? source.thinkingLevel : undefined,
        copyMessagesFrom: source.id,
      },
    });
  }

  listForVevavi(vevaviId: string): SessionSummary[] {
    return this.#dependencies.sessions.listForVevavi(vevaviId);
  }

  /** Finds what the user named after "/resume": a number of the list that they saw, a title, or the beginning of an id. */
  resolveForVevavi(vevaviId: string, reference: string, sessions = this.listForVevavi(vevaviId)): SessionSummary {
    const name = reference.trim();
    if (!name) throw notFound('Provide a conversation number or title');
    if (/^[1-9]\d*$/.test(name)) {
      const numbered = sessions[Number(name) - 1];
      if (numbered) return numbered;
      // A longer number may be the beginning of an id.
      if (name.length < 8) throw notFound(`The current Vevavi has no conversation number ${name}`);
    }
    const found =
      onlyOne(
        sessions.filter(({ title }) => title.trim() === name),
        'Multiple conversations have the same title; use a number from the /sessions list',
      ) ??
      sessions.find(({ id }) => id === name) ??
      onlyOne(
        sessions.filter(({ id }) => id.startsWith(name)),
        'Multiple conversations matched; use a number from the /sessions list',
      );
    if (!found) throw notFound(`Conversation "${name}" was not found; enter /sessions to view the list`);
    return found;
  }

  #requireSource(sessionId: string): SessionNavigationRecord {
    const source = this.#dependencies.sessions.findNavigationRecord(sessionId);
    if (!source) throw new Error('Current conversation does not exist');
    return source;
  }
}

function isPlainVevaviSession(
  agentDefinitionId: string,
  { scope, boundNodeId }: Pick<SessionSummary, 'scope' | 'boundNodeId'>,
): boolean {
  return scope === 'vevavi' && boundNodeId === undefined && agentDefinitionId !== materialLibraryAgentDefinition.id;
}

/** The session that was changed last; among equal times the first of the list. */
function latestOf(sessions: readonly SessionSummary[]): SessionSummary | undefined {
  const changedAt = (session: SessionSummary) => Date.parse(session.updatedAt);
  return sessions.toSorted((left, right) => changedAt(right) - changedAt(left))[0];
}

function onlyOne(matches: readonly SessionSummary[], messageWhenMore: string): SessionSummary | undefined {
  if (matches.length > 1) throw notFound(messageWhenMore);
  return matches[0];
}

const notFound = (message: string) => new DomainError('conversation_not_found', message);
