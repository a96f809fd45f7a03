import type { VevaviEdge, VevaviNode, VevaviNodeKind, VevaviSummary } from '../../../../shared/contracts/vevavi.js';

export interface StoredVevaviState {
  summary: VevaviSummary;
  documentRevision: number;
  latestSessionId?: string;
  nodes: VevaviNode[];
  trash: VevaviNode[];
  /** All nodes, with those that `nodes` leaves out: edges may name them. */
  allNodes: { id: string; kind: VevaviNodeKind }[];
  edges: VevaviEdge[];
}

export interface VevaviStateReadRepository {
  getVevavi(vevaviId: string, includeStructureNodes?: boolean): StoredVevaviState | undefined;
  activeAgentNodeIds(vevaviId: string): string[];
}
