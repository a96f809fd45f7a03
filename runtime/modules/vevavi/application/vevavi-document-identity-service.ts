import type { WorkspaceCatalogRepository } from '../../workspace/workspace-catalog-repository.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import type { VevaviNodeInsert } from '../ports/vevavi-host.js';

export interface VevaviDocumentIdentityServiceDependencies {
  catalog: Pick<WorkspaceCatalogRepository, 'resolveVevaviId'>;
  documents: Pick<VevaviDocumentRepository, 'findNodes' | 'listGroupMembers' | 'insertNode' | 'insertEdgeIfMissing'>;
  createId: () => string;
}

export function resolveVevaviId(
  catalog: Pick<WorkspaceCatalogRepository, 'resolveVevaviId'>,
  sessionOrVevaviId: string,
): string {
  const vevaviId = catalog.resolveVevaviId(sessionOrVevaviId);
  if (vevaviId === undefined) throw new Error('Vevavi does not exist');
  return vevaviId;
}

/** Which canvas and which nodes a caller means. Every operation takes the id of a canvas or of one of its sessions. */
export class VevaviDocumentIdentityService {
  readonly #deps: VevaviDocumentIdentityServiceDependencies;

  constructor(deps: VevaviDocumentIdentityServiceDependencies) {
    this.#deps = deps;
  }

  resolveVevaviId(sessionOrVevaviId: string): string {
    return resolveVevaviId(this.#deps.catalog, sessionOrVevaviId);
  }

  /** Each id once, when the canvas has them all. */
  validateNodeIds(sessionOrVevaviId: string, nodeIds: readonly string[]): string[] {
    return [...this.#kindsOf(this.resolveVevaviId(sessionOrVevaviId), nodeIds).keys()];
  }

  /** Members stand in for their group. */
  expandGroupNodeIds(sessionOrVevaviId: string, nodeIds: readonly string[]): string[] {
    const vevaviId = this.resolveVevaviId(sessionOrVevaviId);
    const kinds = this.#kindsOf(vevaviId, nodeIds);
    const groupIds = [...kinds].filter(([, kind]) => kind === 'group').map(([id]) => id);
    const members = this.#deps.documents.listGroupMembers(vevaviId, groupIds);
    const expanded = [...kinds].flatMap(([id, kind]) =>
      kind === 'group' ? members.filter(({ groupId }) => groupId === id).map((member) => member.id) : id,
    );
    return [...new Set(expanded)];
  }

  /** What new work can start from: cards of earlier agent work are its history and have no content of their own. */
  resolveSemanticSourceNodeIds(sessionOrVevaviId: string, nodeIds: readonly string[]): string[] {
    const sourceIds = this.expandGroupNodeIds(sessionOrVevaviId, nodeIds);
    const kinds = this.#kindsOf(this.resolveVevaviId(sessionOrVevaviId), sourceIds);
    const operations = sourceIds.filter((id) => kinds.get(id) === 'operation');
    if (operations.length > 0) {
      throw new Error(`Artifact sources cannot use Tool execution-history nodes: ${operations.join(', ')}`);
    }
    return sourceIds;
  }

  /** Inserts a node. Like `insertEdge` it writes rows alone: the caller commits the change that they belong to. */
  insertNode(node: VevaviNodeInsert): void {
    this.#deps.documents.insertNode({ ...node, vevaviId: this.resolveVevaviId(node.vevaviId) });
  }

  insertEdge(sessionOrVevaviId: string, source: string, target: string): void {
    const vevaviId = this.resolveVevaviId(sessionOrVevaviId);
    this.#deps.documents.insertEdgeIfMissing({ id: this.#deps.createId(), vevaviId, source, target });
  }

  /** The kinds of the nodes, in the order of the request. */
  #kindsOf(vevaviId: string, nodeIds: readonly string[]) {
    const found = new Map(this.#deps.documents.findNodes(vevaviId, nodeIds).map(({ id, kind }) => [id, kind]));
    const requested = [...new Set(nodeIds)];
    const missing = requested.filter((id) => !found.has(id));
    if (missing.length > 0) {
      throw new Error(`Vevavi nodes do not exist or do not belong to the current Session: ${missing.join(', ')}`);
    }
    return new Map(requested.map((id) => [id, found.get(id)!]));
  }
}
