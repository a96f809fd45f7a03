import type { Rectangle } from '../../../shared/contracts/foundation.js';
import { normalizedVevaviGenerationProvenance } from '../../modules/vevavi-agent/vevavi-agent-projection.js';
import type {
  VevaviInspection,
  VevaviInspectionGroup,
  VevaviInspectionItem,
  VevaviInspectionNode,
} from '../../modules/vevavi-agent/vevavi-inspection.js';

/**
 * The canvas as a model reads it: each fact once, and only what it can act on. The whole record, with its hashes, dates and
 * repetitions, is three times as long, and every later request of the conversation would carry it.
 */
export function readableInspection(
  { vevavi, structure, page, groups, omittedGroupCount, nodes, edges, omittedEdgeCount }: VevaviInspection,
  inSight: Rectangle | undefined,
): object {
  const { totalNodes, totalGroups, totalEdges } = structure;
  const { filteredNodeCount, returnedNodeCount, nextCursor } = page;
  const shownIds = new Set(nodes.map(({ id }) => id));
  const sources = new Set(edges.map(({ source, target }) => `${source} ${target}`));
  return {
    vevavi: { directory: vevavi.directory, inSight: inSight && wholeNumbers(inSight) },
    structure: { totalNodes, totalGroups, totalEdges },
    page: { filteredNodeCount, returnedNodeCount, nextCursor },
    groups: groups.map((group) => readableGroup(group, shownIds)),
    omittedGroupCount,
    nodes: nodes.map((node) => readableNode(node, (source) => sources.has(`${source} ${node.id}`))),
    edges: edges.map(({ source, target }) => ({ source, target })),
    omittedEdgeCount,
  };
}

const wholeNumbers = ({ x, y, width, height }: Rectangle): Rectangle => ({
  x: Math.ceil(x),
  y: Math.ceil(y),
  width: Math.floor(width),
  height: Math.floor(height),
});

/** Members that are listed name their group themselves, and nobody sees what is said about it. */
function readableGroup(
  { object: _, description: _unseen, collapsed, memberNodeIds, ...group }: VevaviInspectionGroup,
  shownIds: Set<string>,
) {
  const isListed = memberNodeIds.every((id) => shownIds.has(id));
  return { ...group, ...(collapsed && { collapsed }), ...(!isListed && { memberNodeIds }) };
}

function readableNode(node: VevaviInspectionNode, isConnectedFrom: (nodeId: string) => boolean) {
  const { id, kind, role, groupId, modality, frame, title, generation, status, items, omittedItemCount } = node;
  const { itemCount, file, currentRevision } = node;
  const otherSources = currentRevision?.sourceNodeIds.filter((source) => !isConnectedFrom(source)) ?? [];
  return {
    id,
    kind,
    ...(role !== kind && { role }),
    groupId,
    modality,
    frame,
    title,
    ...writtenOn(node),
    generation,
    status,
    ...(otherSources.length > 0 && { currentRevision: { sourceNodeIds: otherSources } }),
    ...(file && { file: readableFile(file) }),
    ...(itemCount > 0 && !items && { itemCount }),
    ...(itemCount > 0 && items && { items: items.map((item) => readableItem(item, title)), omittedItemCount }),
  };
}

/** A note is its own prompt. */
const writtenOn = ({ description, prompt }: VevaviInspectionNode): { description?: string; prompt?: string } => ({
  description: description || undefined,
  prompt: prompt === description ? undefined : prompt || undefined,
});

/** Revisions matter where there is one to go back to. */
function readableFile({ vevaviRelativePath, currentRevisionId, revisions }: NonNullable<VevaviInspectionNode['file']>) {
  if (revisions.length < 2) return { vevaviRelativePath };
  const others = revisions.map(({ id, number, origin, availability, recipe }) => ({
    id,
    number,
    // The user may have ordered it at the card.
    origin: normalizedVevaviGenerationProvenance(recipe)?.command ? 'generated' : origin,
    ...(availability === 'metadata_only' && { availability }),
  }));
  return { vevaviRelativePath, currentRevisionId, revisions: others };
}

function readableItem(item: VevaviInspectionItem, title?: string) {
  const { name, kind, dimensions, assetRef, projectFile, isDamaged } = item;
  return {
    ...(name !== title && { name }),
    kind,
    dimensions,
    isDamaged,
    ...(assetRef && { assetRef: { versionId: assetRef.versionId } }),
    ...(projectFile && { projectFile: { projectRelativePath: projectFile.projectRelativePath } }),
  };
}
