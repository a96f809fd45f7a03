import type { VevaviNodeData } from '../../../../shared/contracts/vevavi.js';
import { nodeDataJson } from '../../../infrastructure/sqlite/read-node-values.js';
import { resolveVevaviPath } from '../../../project-folder/project-paths.js';
import { rewriteVevaviDirectoryJson } from '../../../project-folder/workspace-path-rewriter.js';
import type { VevaviWorkspace } from '../../workspace/project-workspace.js';
import type { NodeRevisionRepository } from '../ports/node-revision-repository.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';

interface RenameDeps {
  documents: Pick<VevaviDocumentRepository, 'findCurrentRevisionNode' | 'updateNodeFileBindingAndData'>;
  nodeRevisions: Pick<NodeRevisionRepository, 'restoreWorkspaceLocator'>;
}

/** Everything that names the file follows it: the binding, the items of the card and the revision that it holds. */
export function renameNodeFile(
  { documents, nodeRevisions }: RenameDeps,
  { vevaviId, vevaviRoot, directory }: VevaviWorkspace,
  nodeId: string,
  name: string,
): void {
  const node = documents.findCurrentRevisionNode(vevaviId, nodeId)!;
  const path = resolveVevaviPath(vevaviRoot, name);
  const dataJson = rewriteVevaviDirectoryJson(nodeDataJson(node.data), {
    sourceDirectory: `${directory}/${node.filePath}`,
    targetDirectory: `${directory}/${name}`,
    sourceRoot: resolveVevaviPath(vevaviRoot, node.filePath),
    targetRoot: path,
  });
  documents.updateNodeFileBindingAndData({
    vevaviId,
    nodeId,
    filePath: name,
    // It may be lost, or somebody may have changed it before it moved: the next scan finds that out.
    fileMtimeMs: 0,
    data: JSON.parse(dataJson) as VevaviNodeData,
  });
  if (node.currentRevisionId) nodeRevisions.restoreWorkspaceLocator(node.currentRevisionId, name);
}
