import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { VevaviEdge, VevaviNode } from '../../../shared/contracts/vevavi.js';
import { pickArtifactItem } from '../rules/node-content.js';

/** A card with the cards that it is connected to. */
export interface NodeRelations {
  node: VevaviNode;
  relations: { edgeId: string; direction: 'incoming' | 'outgoing'; nodeId: string; title: string }[];
}

/** What the viewer shows: a card, or a material of the library. */
export interface ArtifactPreview {
  /** The item, with its `versionHistory` when there are several versions. */
  item?: ArtifactItem;
  onVevaviItemIds: string[];
  context?: NodeRelations;
  details?: { label: string; value: string }[];
  /** True when the user has pressed the sign for playing: a film begins at once. */
  plays?: boolean;
}

export function nodeRelations(node: VevaviNode, nodes: VevaviNode[], edges: VevaviEdge[]): NodeRelations {
  const titleOf = (nodeId: string) => nodes.find(({ id }) => id === nodeId)?.data.title ?? '';
  return {
    node,
    relations: edges.flatMap(({ id, source, target }) => {
      if (target === node.id) {
        return { edgeId: id, direction: 'incoming' as const, nodeId: source, title: titleOf(source) };
      }
      if (source !== node.id) return [];
      return { edgeId: id, direction: 'outgoing' as const, nodeId: target, title: titleOf(target) };
    }),
  };
}

/** The preview as its card is now. Nothing when the card has left the canvas: the viewer closes. */
export function artifactLightboxTarget(
  preview: ArtifactPreview,
  nodes: VevaviNode[],
  edges: VevaviEdge[],
): ArtifactPreview | undefined {
  const shownId = preview.context?.node.id;
  if (shownId === undefined) return preview;
  const node = nodes.find(({ id }) => id === shownId);
  if (!node) return undefined;
  const item = pickArtifactItem(node.data.items, preview.item?.id);
  return { ...preview, item, context: nodeRelations(node, nodes, edges) };
}
