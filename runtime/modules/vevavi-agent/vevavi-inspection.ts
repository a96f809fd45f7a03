import type { VevaviEdge, VevaviHistory, VevaviNode } from '../../../shared/contracts/vevavi.js';
import { cloneToolJson } from '../../kernel/tool-json.js';
import { compactText } from './compact-text.js';
import {
  currentRevision,
  draftOf,
  inspectedItem,
  nodeFrame,
  nodeModality,
  semanticDescription,
  semanticPrompt,
  semanticRole,
} from './inspected-content.js';
import { connectedComponents, type InspectedGraph, inspectGraph } from './inspected-graph.js';
import type { VevaviInspection, VevaviInspectionGroup, VevaviInspectionNode } from './vevavi-inspection-record.js';

export type * from './vevavi-inspection-record.js';

export interface VevaviInspectOptions {
  cursor?: number;
  limit?: number;
  query?: string;
  nodeIds?: readonly string[];
  includeItems?: boolean;
}

/** A conversation, and its canvas with all that stands on it. */
export interface InspectedSession {
  id: string;
  vevaviId: string;
  title: string;
  goal: string;
  status: string;
  nodes: readonly VevaviNode[];
  edges: readonly VevaviEdge[];
  vevaviHistory: Pick<VevaviHistory, 'undoAvailable' | 'lastChange'>;
  directory?: string;
}

const maxStructureNodeIds = 100;
const maxPageEdges = 400;
const maxGroups = 100;
const maxGroupMemberIds = 100;
const maxRevisions = 50;
const maxItems = 50;

/** One page of the canvas for the agent, with the shape of the whole. */
export function buildVevaviInspection(session: InspectedSession, options: VevaviInspectOptions = {}): VevaviInspection {
  const graph = inspectGraph(session.nodes, session.edges);
  const filtered = filterNodes(graph.nodes, options);
  const cursor = Math.max(0, Math.floor(options.cursor ?? 0));
  const limit = options.limit ? Math.min(100, Math.max(1, Math.floor(options.limit))) : 40;
  const page = filtered.slice(cursor, cursor + limit);
  const nextCursor = cursor + page.length;

  const pageIds = new Set(page.map(({ id }) => id));
  const edges = graph.edges.filter(({ source, target }) => pageIds.has(source) || pageIds.has(target));
  const groupsOfPage = new Set(page.map(({ groupId }) => groupId));
  const groups = [
    ...graph.groups.filter(({ id }) => groupsOfPage.has(id)),
    ...graph.groups.filter(({ id }) => !groupsOfPage.has(id)),
  ].slice(0, maxGroups);

  // A copy, which also drops the members without a value.
  return cloneToolJson<VevaviInspection>({
    schema: 'ambrel.vevavi-inspection.v4',
    vevavi: { id: session.vevaviId, directory: session.directory },
    session: {
      id: session.id,
      title: compactText(session.title, 160),
      goal: compactText(session.goal, 600) || undefined,
      status: session.status,
    },
    structure: structureOf(graph, session.vevaviHistory),
    page: {
      cursor,
      limit,
      filteredNodeCount: filtered.length,
      returnedNodeCount: page.length,
      nextCursor: nextCursor < filtered.length ? nextCursor : undefined,
    },
    groups: groups.map((group) => inspectedGroup(group, graph)),
    omittedGroupCount: omitted(graph.groups, maxGroups),
    nodes: page.map((node) => inspectedNode(node, graph, options.includeItems === true)),
    edges: edges
      .slice(0, maxPageEdges)
      .map(({ id, source, target }) => ({ id, source, target, relation: 'dependency' })),
    omittedEdgeCount: omitted(edges, maxPageEdges),
  });
}

function filterNodes(nodes: readonly VevaviNode[], options: VevaviInspectOptions): VevaviNode[] {
  const wantedIds = options.nodeIds?.length ? new Set(options.nodeIds) : undefined;
  const query = options.query?.trim().toLowerCase();
  return nodes.filter((node) => (wantedIds?.has(node.id) ?? true) && (!query || searchableText(node).includes(query)));
}

function searchableText(node: VevaviNode): string {
  const { title, description, items = [] } = node.data;
  const texts = [title, description, semanticPrompt(node), ...items.map(({ name }) => name)];
  return texts.filter(Boolean).join(' ').toLowerCase();
}

function structureOf(
  graph: InspectedGraph,
  { undoAvailable, lastChange }: InspectedSession['vevaviHistory'],
): VevaviInspection['structure'] {
  const nodeIds = graph.nodes.map(({ id }) => id);
  const roots = nodeIds.filter((id) => graph.sourcesOf(id).length === 0);
  const terminals = nodeIds.filter((id) => graph.outgoingCount(id) === 0);
  return {
    totalNodes: nodeIds.length,
    totalGroups: graph.groups.length,
    totalEdges: graph.edges.length,
    rootNodeIds: roots.slice(0, maxStructureNodeIds),
    omittedRootNodeCount: omitted(roots, maxStructureNodeIds),
    terminalNodeIds: terminals.slice(0, maxStructureNodeIds),
    omittedTerminalNodeCount: omitted(terminals, maxStructureNodeIds),
    connectedComponentCount: connectedComponents(graph),
    undoAvailable,
    lastChange: compactText(lastChange, 160),
  };
}

function inspectedGroup(group: VevaviNode, { nodes }: InspectedGraph): VevaviInspectionGroup {
  const memberIds = nodes.filter(({ groupId }) => groupId === group.id).map(({ id }) => id);
  return {
    id: group.id,
    object: 'group',
    frame: nodeFrame(group),
    title: compactText(group.data.title, 160),
    description: compactText(group.data.description, 600),
    collapsed: group.data.collapsed === true,
    memberNodeIds: memberIds.slice(0, maxGroupMemberIds),
    omittedMemberNodeCount: omitted(memberIds, maxGroupMemberIds),
  };
}

function inspectedNode(node: VevaviNode, graph: InspectedGraph, includeItems: boolean): VevaviInspectionNode {
  const { id, kind, groupId, data, file } = node;
  const { items = [], status, groupMemberCount } = data;
  const revision = currentRevision(node);
  return {
    id,
    object: 'node',
    kind,
    role: semanticRole(node),
    groupId,
    modality: nodeModality(node),
    contentKind: data.contentKind ?? revision?.contentKind,
    frame: nodeFrame(node),
    title: compactText(data.title, 160),
    description: semanticDescription(node),
    prompt: semanticPrompt(node, graph.sourcesOf(id)),
    generation: draftOf(node)?.generation ?? data.nextGeneration ?? data.generation,
    badge: compactText(data.badge, 120),
    groupMemberCount: groupMemberCount as number | undefined,
    currentRevision: revision && {
      id: revision.id,
      origin: revision.origin,
      sourceNodeIds: [...new Set([...graph.sourcesOf(id), ...graph.ownersOf(revision.sourceRevisionIds)])],
      createdAt: revision.createdAt,
    },
    file: file && {
      vevaviRelativePath: file.vevaviRelativePath,
      currentRevisionId: file.currentRevisionId,
      revisions: file.revisions.slice(0, maxRevisions).map((entry) => ({
        id: entry.id,
        number: entry.number,
        origin: entry.origin,
        availability: entry.availability,
        contentHash: entry.contentHash,
        byteSize: entry.byteSize,
        recipe: entry.recipe,
        sourceRevisionIds: entry.sourceRevisionIds,
        createdAt: entry.createdAt,
      })),
    },
    status: status as string | undefined,
    relationCounts: { incoming: graph.sourcesOf(id).length, outgoing: graph.outgoingCount(id) },
    itemCount: items.length,
    items: includeItems ? items.slice(0, maxItems).map(inspectedItem) : undefined,
    omittedItemCount: includeItems ? omitted(items, maxItems) : undefined,
  };
}

function omitted(all: readonly unknown[], shown: number): number | undefined {
  return all.length > shown ? all.length - shown : undefined;
}
