/*
 * Creates the record of an agent run and marks its conversation as running. A run aimed at a node
 * must first pass a check that the node exists on the conversation's canvas and has no other run,
 * and it leaves the conversation's status alone. The insert and the status change share one unit
 * of work.
 */
import { randomUUID } from 'node:crypto';
import type { AgentRun } from '../../../../shared/contracts/agent-execution.js';
import { DomainError } from '../../../kernel/domain-error.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import type { SessionSettingsService } from '../../conversation/session-settings-service.js';
import type { VevaviDocumentIdentityService } from '../../vevavi/application/vevavi-document-identity-service.js';
import type { AgentRunRepository } from '../ports/agent-run-repository.js';

export interface AgentRunCreationDependencies {
  unitOfWork: UnitOfWork;
  runs: AgentRunRepository;
  identity: Pick<VevaviDocumentIdentityService, 'resolveVevaviId'>;
  sessionSettings: Pick<SessionSettingsService, 'touch'>;
  now: () => string;
  createId?: () => string;
}

export class AgentRunCreationService {
  readonly #dependencies: AgentRunCreationDependencies;

  constructor(dependencies: AgentRunCreationDependencies) {
    this.#dependencies = dependencies;
  }

  /** Begins a run of the conversation, or of one node on its canvas, and gives its id. */
  create({
    sessionId,
    title,
    kernel = 'tool_runtime',
    vevaviNodeId,
  }: {
    sessionId: string;
    title: string;
    kernel?: AgentRun['kernel'];
    vevaviNodeId?: string;
  }): string {
    // The dependency createId is optional; without it the id is a random UUID.
    const { unitOfWork, runs, sessionSettings, now, createId = randomUUID } = this.#dependencies;
    if (vevaviNodeId) this.#assertNodeIsFree(sessionId, vevaviNodeId);
    const id = createId();
    // Together in one transaction, so a failing insert, such as for an unknown conversation,
    // cannot leave a conversation that shows a run it does not have.
    unitOfWork.run(() => {
      runs.insert({ id, sessionId, kernel, vevaviNodeId, title, createdAt: now() });
      if (!vevaviNodeId) sessionSettings.touch(sessionId, 'running');
    });
    return id;
  }

  /** Two runs would overwrite each other's work on the node. */
  #assertNodeIsFree(sessionId: string, nodeId: string): void {
    const { runs, identity } = this.#dependencies;
    // Comes first, so a node that is missing is reported as missing and not as free or taken. A
    // node in the trash counts as missing too.
    if (!runs.vevaviNodeExists(identity.resolveVevaviId(sessionId), nodeId)) {
      throw new Error('Target Node for the Agent Run does not exist');
    }
    if (runs.isNodeTaken(nodeId)) {
      // Carries a code and the node's id, so a caller can tell this expected conflict from the
      // plain error above.
      throw new DomainError('agent_node_run_active', 'An Agent Run is already active for the target Node', { nodeId });
    }
  }
}
