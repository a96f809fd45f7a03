/*
 * Makes the operation cards of one canvas agree with the runs and tool calls their data names. The
 * cards and their data are read first; the writes then follow in a single unit of work. An active
 * card is bound to its run and step and its shown state is written anew, while any other card is
 * released from its run.
 */
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import type { VevaviHost } from '../vevavi/ports/vevavi-host.js';
import type { SQLiteVevaviOperationRepository, VevaviOperationRun } from './sqlite-vevavi-operation-repository.js';
import { showRunState, showToolCall, updateOperationData } from './vevavi-operation-data.js';

export interface VevaviOperationRecoveryServiceDependencies {
  operations: SQLiteVevaviOperationRepository;
  documents: Pick<VevaviDocumentRepository, 'findDocumentNode' | 'findDocumentNodes' | 'updateNodeData'>;
  unitOfWork: UnitOfWork;
  host: Pick<VevaviHost, 'getVevaviId'>;
}

/** Binds cards of agent work to that work again, after cards were thrown away or brought back. */
export class VevaviOperationRecoveryService {
  readonly #deps: VevaviOperationRecoveryServiceDependencies;

  constructor(deps: VevaviOperationRecoveryServiceDependencies) {
    this.#deps = deps;
  }

  reconcile(sessionOrVevaviId: string): void {
    const { operations, documents, unitOfWork, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionOrVevaviId);
    const cards = operations.listOperationNodes(vevaviId);
    if (cards.length === 0) return;
    const nodeIds = cards.map(({ id }) => id);
    const data = new Map(documents.findDocumentNodes(vevaviId, nodeIds).map((node) => [node.id, node.data]));
    unitOfWork.run(() => {
      for (const { id, isActive } of cards) {
        // Every listed card must be among the nodes found above, inactive ones too: a missing one
        // would throw here, in the middle of the unit of work.
        const { agentRunId, agentToolCallId } = data.get(id)!;
        const run = this.#findRun(vevaviId, agentRunId);
        // An active card is handled even without a run, since its stale ids must go. An inactive
        // one without a run has nothing to release.
        if (isActive) this.#bind(vevaviId, id, run, String(agentToolCallId));
        else if (run) operations.releaseNode(run.id, id);
      }
    });
  }

  /** Nothing when the run belongs to another canvas. */
  #findRun(vevaviId: string, runId: unknown): VevaviOperationRun | undefined {
    const { operations, host } = this.#deps;
    const run = typeof runId === 'string' ? operations.findRun(runId) : undefined;
    return run && host.getVevaviId(run.sessionId) === vevaviId ? run : undefined;
  }

  #bind(vevaviId: string, nodeId: string, run: VevaviOperationRun | undefined, stepId: string): void {
    const { operations, documents } = this.#deps;
    const call = run && operations.findRecoveryStep(run.id, nodeId, stepId);
    if (run) operations.bindRunNode(run.id, nodeId, true);
    if (call) operations.bindAgentToolCallNode(call.id, nodeId);
    // Both ids go first, so a card whose run is gone or belongs to another canvas keeps neither.
    // The call is shown after the run, so its values win where both write the same field.
    updateOperationData(documents, vevaviId, nodeId, (data) => {
      delete data.agentToolCallId;
      delete data.agentRunId;
      if (run) showRunState(data, run);
      if (call) showToolCall(data, call);
    });
  }
}
