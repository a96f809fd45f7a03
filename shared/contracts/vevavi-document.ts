/*
 * Describes the step from one revision of a canvas to another as a list of changes, ranging from
 * single nodes and edges to a replacement of the whole content.
 */
import type { Size } from './foundation.js';
import type { VevaviEdge, VevaviHistory, VevaviNode, VevaviView } from './vevavi.js';

export interface VevaviDocumentDelta {
  vevaviId: string;
  fromRevision: number;
  toRevision: number;
  changes: VevaviChange[];
}

export type VevaviChange =
  | {
      type: 'node.upsert';
      node: VevaviNode;
      /** The node before which this one stands, if it comes back. A new one has none and comes last. */
      beforeNodeId?: string;
    }
  | { type: 'edge.upsert'; edge: VevaviEdge }
  | { type: 'edges.removed'; edgeIds: string[] }
  | { type: 'nodes.trashed'; nodeIds: string[]; trashedAt: string }
  | { type: 'nodes.removed'; nodeIds: string[] }
  | {
      type: 'document.replaced';
      nodes: VevaviNode[];
      trash: VevaviNode[];
      edges: VevaviEdge[];
      nodeCount: number;
      vevaviView: VevaviView;
      vevaviHistory: VevaviHistory;
    }
  | { type: 'history.replaced'; vevaviHistory: VevaviHistory }
  | {
      /**
       * The only variant without `type`, so a reader has to test for that key before switching on
       * it.
       */
      nodeId: string;
      x: number;
      y: number;
      width?: number;
      height?: number;
      dataSize?: Size;
      dataPatch?: { set: Record<string, unknown> };
    };

/**
 * Exclude drops each variant assignable to `{ type: string }`, which leaves the untagged one;
 * giving that one a string `type` would turn this into `never`.
 */
export type VevaviNodeGeometryChange = Exclude<VevaviChange, { type: string }>;
