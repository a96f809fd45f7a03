import type { VevaviEdge, VevaviRelation } from '../../../../shared/contracts/vevavi.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import { relationKey } from '../domain/relation-graph.js';
import { VevaviDocument } from '../domain/vevavi-document.js';
import type { VevaviMutationHost } from '../ports/vevavi-document-host.js';
import { applyVevaviPlan, runVevaviChange } from './run-vevavi-change.js';
import type { VevaviCommitDeps } from './vevavi-document-delta-commit.js';
import type { VevaviDocumentIdentityService } from './vevavi-document-identity-service.js';

export interface VevaviRelationServiceDependencies extends VevaviCommitDeps {
  unitOfWork: UnitOfWork;
  identity: Pick<VevaviDocumentIdentityService, 'resolveVevaviId' | 'insertEdge' | 'expandGroupNodeIds'>;
  host: VevaviMutationHost;
}

/** Which node was made from which. */
export class VevaviRelationService {
  readonly #deps: VevaviRelationServiceDependencies;

  constructor(deps: VevaviRelationServiceDependencies) {
    this.#deps = deps;
  }

  /** Those that still need an edge, for callers who insert it in a change of their own. */
  planConnections(sessionOrVevaviId: string, relations: readonly VevaviRelation[]): VevaviRelation[] {
    const vevaviId = this.#deps.identity.resolveVevaviId(sessionOrVevaviId);
    return [...this.#readDocument(vevaviId, relations).connectRelations(relations).additions];
  }

  connect(sessionOrVevaviId: string, relations: readonly VevaviRelation[]): { connected: VevaviRelation[] } {
    const { identity, host } = this.#deps;
    const vevaviId = identity.resolveVevaviId(sessionOrVevaviId);
    return runVevaviChange(this.#deps, (events) => {
      const plan = this.#readDocument(vevaviId, relations).connectRelations(relations);
      const result = { connected: [...plan.additions] };
      if (plan.additions.length === 0) return { result };
      const delta = applyVevaviPlan(this.#deps, events, {
        plan,
        reason: host.copy('vevavi.reason.connectNodes'),
        write: () => this.#insertEdges(vevaviId, plan.additions).map((edge) => ({ type: 'edge.upsert', edge })),
      });
      return { result, delta };
    });
  }

  disconnect(sessionOrVevaviId: string, relations: readonly VevaviRelation[]): { disconnected: VevaviRelation[] } {
    const { identity, documents, host } = this.#deps;
    const vevaviId = identity.resolveVevaviId(sessionOrVevaviId);
    return runVevaviChange(this.#deps, (events) => {
      const plan = this.#readDocument(vevaviId, relations).disconnectRelations(relations);
      const result = { disconnected: plan.removals.map(({ source, target }) => ({ source, target })) };
      if (plan.removals.length === 0) return { result };
      const delta = applyVevaviPlan(this.#deps, events, {
        plan,
        reason: host.copy('vevavi.reason.disconnectNodes'),
        write: () => {
          documents.deleteEdges(vevaviId, result.disconnected);
          return [{ type: 'edges.removed', edgeIds: plan.removals.map(({ id }) => id) }];
        },
      });
      return { result, delta };
    });
  }

  /** For the card of an agent's work, which gets further sources while it runs. */
  connectSourcesToOperation(
    sessionOrVevaviId: string,
    operationNodeId: string,
    sourceNodeIds: readonly string[],
  ): void {
    const { identity, documents } = this.#deps;
    const vevaviId = identity.resolveVevaviId(sessionOrVevaviId);
    const incoming = documents
      .listNodeRelations(vevaviId, operationNodeId)
      .filter(({ target }) => target === operationNodeId);
    const known = new Set([operationNodeId, ...incoming.map(({ source }) => source)]);
    const missing = identity.expandGroupNodeIds(vevaviId, sourceNodeIds).filter((source) => !known.has(source));
    if (missing.length > 0) {
      this.connect(
        vevaviId,
        missing.map((source) => ({ source, target: operationNodeId })),
      );
    }
  }

  /** With every edge, because a cycle may lead anywhere, but only the nodes that are to be connected. */
  #readDocument(vevaviId: string, relations: readonly VevaviRelation[]): VevaviDocument {
    const { documents } = this.#deps;
    const endpointIds = relations.flatMap(({ source, target }) => [source.trim(), target.trim()]);
    return VevaviDocument.rehydrate({
      id: vevaviId,
      revision: documents.getDocumentRevision(vevaviId),
      nodes: documents.findDocumentNodes(vevaviId, endpointIds),
      edges: documents.listDocumentEdges(vevaviId),
    });
  }

  #insertEdges(vevaviId: string, additions: readonly VevaviRelation[]): VevaviEdge[] {
    const { identity, documents } = this.#deps;
    for (const { source, target } of additions) identity.insertEdge(vevaviId, source, target);
    // Read back, because an edge gets its id where it is inserted.
    const added = new Set(additions.map(relationKey));
    const inserted = documents.listDocumentEdges(vevaviId).filter((edge) => added.has(relationKey(edge)));
    if (inserted.length !== additions.length) throw new Error('Vevavi Edge creation result is incomplete');
    return inserted;
  }
}
