import { foldWhiteSpace } from '../../../platform/file-names.js';
import type { AgentDefinition } from '../../../shared/agents/agent-definition-registry.js';
import {
  agentDefinitionRegistry,
  materialLibraryAgentDefinition,
  vevaviAgentDefinition,
} from '../../../shared/agents/agent-definitions.js';
import type { ThinkingLevel } from '../../../shared/contracts/foundation.js';
import { isThinkingLevel } from '../../../shared/contracts/thinking-levels.js';
import type { ApprovalMode, SessionStatus } from '../../../shared/contracts/workspace.js';
import { DomainError } from '../../kernel/domain-error.js';
import { provisionalSessionTitle } from './agent-session-title.js';
import type { SessionRepository } from './session-repository.js';

export interface SessionSettingsDependencies {
  repository: SessionRepository;
  now: () => string;
  /** The title in the language of the application. */
  newConversationTitle?: () => string;
}

const approvalModes: readonly ApprovalMode[] = ['smart', 'allow_all'];

const missingSession = 'Conversation does not exist';

/** What users and runs set on a conversation, and the time of its last change. */
export class SessionSettingsService {
  readonly #dependencies: SessionSettingsDependencies;

  constructor(dependencies: SessionSettingsDependencies) {
    this.#dependencies = dependencies;
  }

  /** Gives the model as it is stored. Whether the catalog has it is for the caller to know. */
  setModel(sessionId: string, modelId: string, thinkingLevel?: ThinkingLevel): string {
    const { repository, now } = this.#dependencies;
    const trimmedId = modelId.trim();
    if (!trimmedId || trimmedId.length > 200) throw new Error('Selected model is invalid');
    if (thinkingLevel !== undefined && !isThinkingLevel(thinkingLevel)) {
      throw new Error('Selected Thinking Level is invalid');
    }
    requireChange(repository.setModel({ sessionId, modelId: trimmedId, thinkingLevel, timestamp: now() }));
    return trimmedId;
  }

  getApprovalMode(sessionId: string): ApprovalMode {
    return required(this.#dependencies.repository.getApprovalMode(sessionId));
  }

  setApprovalMode(sessionId: string, mode: ApprovalMode): ApprovalMode {
    const { repository, now } = this.#dependencies;
    if (!approvalModes.includes(mode)) throw new Error('Agent execution mode is invalid');
    if (repository.hasLivePiRun(sessionId)) {
      throw new DomainError(
        'conversation_task_active',
        'Wait for the current Agent task to finish before changing execution mode',
      );
    }
    requireChange(repository.setApprovalMode(sessionId, mode, now()));
    return mode;
  }

  getAgentDefinition(sessionId: string): AgentDefinition {
    const session = required(this.#dependencies.repository.getAgentDefinition(sessionId));
    return agentDefinitionRegistry.get(session.agentDefinitionId, session.agentDefinitionVersion);
  }

  ensureAgentDefinitionForWorkspace(sessionId: string, workspaceType: 'material_library' | 'vevavi'): AgentDefinition {
    return workspaceType === 'material_library'
      ? this.migrateLegacyMaterialLibraryAgentDefinition(sessionId)
      : this.getAgentDefinition(sessionId);
  }

  /** A conversation of the canvas that is used from the material library belongs to the library from then on. */
  migrateLegacyMaterialLibraryAgentDefinition(sessionId: string): AgentDefinition {
    const { repository, now } = this.#dependencies;
    const { scope } = required(repository.getAgentDefinition(sessionId));
    const current = this.getAgentDefinition(sessionId);
    if (scope !== 'vevavi' || current !== vevaviAgentDefinition) return current;
    repository.replaceAgentDefinition({
      sessionId,
      currentId: current.id,
      currentVersion: current.version,
      nextId: materialLibraryAgentDefinition.id,
      nextVersion: materialLibraryAgentDefinition.version,
      timestamp: now(),
    });
    return this.getAgentDefinition(sessionId);
  }

  /** Ignores a conversation that is gone: runs report their end after it was deleted. */
  touch(sessionId: string, status?: SessionStatus): void {
    const { repository, now } = this.#dependencies;
    repository.touch(sessionId, now(), status);
  }

  /** False when the goal was this one already. */
  setGoal(sessionId: string, goal: string): boolean {
    const { repository, now } = this.#dependencies;
    const foldedGoal = foldWhiteSpace(goal);
    if (!foldedGoal) throw new Error('Conversation goal cannot be empty');
    if (required(repository.getGoal(sessionId)) === foldedGoal) return false;
    repository.setGoal(sessionId, foldedGoal, now());
    return true;
  }

  /** Names a conversation after its first prompt; gives the title if there was none before. */
  prepareTitle(sessionId: string, userPrompt: string): string | undefined {
    const { repository, now, newConversationTitle } = this.#dependencies;
    const title = provisionalSessionTitle(userPrompt, newConversationTitle?.());
    return repository.setProvisionalTitle(sessionId, title, now()) ? title : undefined;
  }

  /** Whether the agent is to propose a title with its answer. */
  shouldRefineTitle(sessionId: string): boolean {
    return required(this.#dependencies.repository.getTitleState(sessionId)) === 'provisional';
  }
}

function required<T>(value: T | undefined): T {
  if (value === undefined) throw new Error(missingSession);
  return value;
}

function requireChange(hasChanged: boolean): void {
  if (!hasChanged) throw new Error(missingSession);
}
