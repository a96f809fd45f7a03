/*
 * Connects, disconnects and reorders the edges between the cards of a canvas. The three changing
 * methods take the same path: they resolve the canvas id and hand mutateVevavi a way to read the
 * graph, a plan made by the document and a write that carries the plan out. Rules such as the
 * refusal of cycles sit in the document, so a refused plan throws before an edge is written.
 * Writes go through one private helper, which compares the graph before and after to find what
 * pages have to be told.
 */
import type { VevaviRelation } from '../../../../shared/contracts/vevavi.js';
import type { VevaviChange } from '../../../../shared/contracts/vevavi-document.js';
import { VevaviDocument } from '../domain/vevavi-document.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import type { VevaviHost } from '../ports/vevavi-host.js';
import { readVevaviGraph, shownEdgeChanges } from './shown-edge-changes.js';
import type { VevaviDocumentIdentityService } from './vevavi-document-identity-service.js';
import type { MutateVevavi } from './vevavi-mutation-coordinator.js';

/**
 * The identity service and the host are narrowed to the calls made here, so whoever builds the
 * service need not supply the rest.
 */
export interface VevaviRelationServiceDependencies {
  documents: VevaviDocumentRepository;
  mutateVevavi: MutateVevavi;
  identity: Pick<VevaviDocumentIdentityService, 'resolveVevaviId' | 'insertEdge' | 'expandGroupNodeIds'>;
  host: Pick<VevaviHost, 'copy'>;
}

/** Which node was made from which. */
export class VevaviRelationService {
  readonly #deps: VevaviRelationServiceDependencies;

  constructor(deps: VevaviRelationServiceDependencies) {
    this.#deps = deps;
  }

  /** The relations that still need an edge, for callers who insert it in a change of their own. */
  planConnections(sessionOrVevaviId: string, relations: readonly VevaviRelation[]): VevaviRelation[] {
    const vevaviId = this.#deps.identity.resolveVevaviId(sessionOrVevaviId);
    const revision = this.#deps.documents.getDocumentRevision(vevaviId);
    // Builds a document for this call alone and bypasses mutateVevavi, so nothing is stored or
    // published. The plan is the one that connect uses, and a forbidden relation throws here too.
    const document = VevaviDocument.rehydrate({ id: vevaviId, revision, ...this.#read(vevaviId, relations) });
    return [...document.connectRelations(relations).additions];
  }

  connect(sessionOrVevaviId: string, relations: readonly VevaviRelation[]): { connected: VevaviRelation[] } {
    const { identity, mutateVevavi, host } = this.#deps;
    const vevaviId = identity.resolveVevaviId(sessionOrVevaviId);
    const { plan } = mutateVevavi({
      vevaviId,
      read: () => this.#read(vevaviId, relations),
      plan: (document) => document.connectRelations(relations),
      reason: host.copy('vevavi.reason.connectNodes'),
      write: ({ additions }) =>
        this.#tellEdges(vevaviId, () => {
          // Inserts what the plan found missing, not what was asked for, so repeated and existing
          // pairs never get here.
          for (const { source, target } of additions) identity.insertEdge(vevaviId, source, target);
        }),
    });
    return { connected: [...plan.additions] };
  }

  disconnect(sessionOrVevaviId: string, relations: readonly VevaviRelation[]): { disconnected: VevaviRelation[] } {
    const { identity, documents, mutateVevavi, host } = this.#deps;
    const vevaviId = identity.resolveVevaviId(sessionOrVevaviId);
    const { plan } = mutateVevavi({
      vevaviId,
      read: () => this.#read(vevaviId, relations),
      plan: (document) => document.disconnectRelations(relations),
      reason: host.copy('vevavi.reason.disconnectNodes'),
      write: ({ removals }) => this.#tellEdges(vevaviId, () => documents.deleteEdges(vevaviId, removals)),
    });
    // Keeps just the two ends of a removed edge, so its id does not reach the caller.
    return { disconnected: plan.removals.map(({ source, target }) => ({ source, target })) };
  }

  /** The order in which a model gets the sources of a card. */
  order(sessionOrVevaviId: string, target: string, sources: readonly string[]): void {
    const { identity, documents, mutateVevavi, host } = this.#deps;
    const vevaviId = identity.resolveVevaviId(sessionOrVevaviId);
    mutateVevavi({
      vevaviId,
      // No cards are looked up, because an order is planned from the edges, which are read in full
      // in any case.
      read: () => this.#read(vevaviId, []),
      plan: (document) => document.orderSources(target, sources),
      reason: host.copy('vevavi.reason.orderSources'),
      write: ({ ordered }) =>
        this.#tellEdges(vevaviId, () => {
          // Sources are read in the order in which their edges were stored, so the edges are taken
          // out first and put back one by one. For member, b, a the new edges are member→c, b→c,
          // a→c. A source that came through agent work gets a direct edge this way.
          documents.deleteEdges(vevaviId, ordered);
          for (const { source } of ordered) identity.insertEdge(vevaviId, source, target);
        }),
    });
  }

  /** Connects the card of an agent's work, which gets further sources while it runs. */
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
    // The card itself counts as known, because connect refuses a whole request that links a card
    // to itself.
    const known = new Set([operationNodeId, ...incoming.map(({ source }) => source)]);
    const missing = identity.expandGroupNodeIds(vevaviId, sourceNodeIds).filter((source) => !known.has(source));
    // Work that reports the same sources again stops here, before a change is begun.
    if (missing.length > 0) {
      this.connect(
        vevaviId,
        missing.map((source) => ({ source, target: operationNodeId })),
      );
    }
  }

  /** Reads every edge, because a cycle may lead anywhere, but only the nodes that are to be connected. */
  #read(vevaviId: string, relations: readonly VevaviRelation[]) {
    const { documents } = this.#deps;
    // Ids are trimmed for the lookup, so a request with stray spaces still finds its cards.
    const endpointIds = relations.flatMap(({ source, target }) => [source.trim(), target.trim()]);
    return {
      nodes: documents.findDocumentNodes(vevaviId, endpointIds),
      edges: documents.listDocumentEdges(vevaviId),
    };
  }

  /**
   * Runs the write between two readings and returns the changes in what pages show. These can
   * differ from the rows written: storing work→b after a→work gives pages the edge a→b.
   */
  #tellEdges(vevaviId: string, write: () => void): VevaviChange[] {
    const { documents } = this.#deps;
    const before = readVevaviGraph(documents, vevaviId);
    write();
    // Reuses the nodes from the first reading, so the write passed in may change edges and nothing
    // else.
    return shownEdgeChanges(before, { ...before, edges: documents.listDocumentEdges(vevaviId) });
  }
}
