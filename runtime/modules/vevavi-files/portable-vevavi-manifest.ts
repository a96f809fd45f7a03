import type { NodeRevision, VevaviView } from '../../../shared/contracts/vevavi.js';
import type { PortableVevaviManifest, PortableVevaviNode } from '../../project-folder/portable-manifests.js';
import { projectVevaviContentEdges } from '../vevavi/domain/project-vevavi-content-edges.js';
import { resolveVevaviNodeSize } from '../vevavi/layout/vevavi-node-size.js';
import type { VevaviWorkspace } from '../workspace/project-workspace.js';
import type { VevaviFolderSnapshot } from './vevavi-file-hosts.js';

type ContentNode = VevaviFolderSnapshot['contentNodes'][number];

/** What the folder of a canvas says of it, so that another machine can rebuild it. The order of members is part of it. */
export function portableVevaviManifest(input: {
  workspace: VevaviWorkspace;
  snapshot: VevaviFolderSnapshot;
  /** The revisions of each node, the newest first. */
  revisions: ReadonlyMap<string, NodeRevision[]>;
  view: VevaviView;
  writtenBy: string;
}): PortableVevaviManifest {
  const { workspace, snapshot, revisions, view, writtenBy } = input;
  const { contentNodes, nodes, edges } = snapshot;
  const contentIds = new Set(contentNodes.map(({ id }) => id));
  return {
    schema: 'ambrel.vevavi.v2',
    id: workspace.vevaviId,
    projectId: workspace.projectId,
    title: workspace.vevaviTitle,
    updatedAt: snapshot.updatedAt,
    writtenBy,
    view,
    nodes: contentNodes.map((node) => portableNode(node, revisions.get(node.id) ?? [])),
    edges: projectVevaviContentEdges(nodes, edges)
      .filter(({ source, target }) => contentIds.has(source) && contentIds.has(target))
      .map(({ id, source, target }) => ({ id, source, target })),
  };
}

function portableNode(node: ContentNode, revisions: readonly NodeRevision[]): PortableVevaviNode {
  const { id, file, trashPath, trashedAt, data, position } = node;
  const { width, height } = node.size ?? resolveVevaviNodeSize(node);
  return {
    id,
    ...(file && { path: file.vevaviRelativePath }),
    ...(trashPath && { trashPath }),
    ...(file?.currentRevisionId && { currentRevisionId: file.currentRevisionId }),
    ...(trashedAt && { trashedAt }),
    // Older builds left it out of some nodes, and a manifest without it cannot be read back.
    title: data.title ?? '',
    frame: { x: position.x, y: position.y, width, height },
    revisions: revisions.map((revision) => ({ ...revision })),
  };
}
