import { existsSync, statSync } from 'node:fs';
import type { VevaviNodeData } from '../../../../shared/contracts/vevavi.js';
import { resolveProjectPath, resolveVevaviPath } from '../../../project-folder/project-paths.js';
import { rewriteVevaviDirectoryJson } from '../../../project-folder/workspace-path-rewriter.js';
import type { VevaviWorkspace } from '../../workspace/project-workspace.js';
import type { NodeRevisionRepository } from '../ports/node-revision-repository.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import type {
  VevaviHistoryNode,
  VevaviHistoryRepository,
  VevaviHistorySnapshot,
} from '../ports/vevavi-history-repository.js';
import type { VevaviHost } from '../ports/vevavi-host.js';
import { planRestoredFiles } from './restored-files.js';
import type { VevaviFileChange, VevaviFileExchange } from './vevavi-file-moves.js';

type RestoreState = ReturnType<VevaviHistoryRepository['listRestoreNodeStates']>[number];

export interface SnapshotRestoreDeps {
  documents: VevaviDocumentRepository;
  history: VevaviHistoryRepository;
  nodeRevisions: Pick<NodeRevisionRepository, 'restoreWorkspaceLocator'>;
  host: Pick<VevaviHost, 'vevaviWorkspace' | 'findNodeText' | 'keepNodeContent' | 'reconcileRestoredVevaviOperations'>;
}

/** Puts the rows of a canvas and its files into another state. Joins the transaction. */
export function restoreVevaviSnapshot(
  deps: SnapshotRestoreDeps,
  vevaviId: string,
  snapshot: VevaviHistorySnapshot,
  moveFiles: (changes: readonly VevaviFileChange[]) => void,
): void {
  const { documents, history, host } = deps;
  const { nodes, edges } = snapshot;
  const workspace = host.vevaviWorkspace(vevaviId);
  const current = new Map(history.listRestoreNodeStates(vevaviId).map((node) => [node.id, node]));
  const files = workspace && planRestoredFiles(workspace, [...current.values()], nodes);
  if (files) {
    // Where the files are now: a text that goes into the trash changes before.
    const texts = exchangeTexts(host, workspace, current, nodes);
    moveFiles([...texts, ...files.moves]);
  }
  // A file in the trash is where it was last put, which need not be where the other state had it.
  const trashPathOf = ({ id, trashPath }: VevaviHistoryNode) =>
    files?.trashPaths.get(id) ?? current.get(id)?.trashPath ?? trashPath;
  history.restoreDocument(vevaviId, {
    nodes: nodes.map((node) =>
      node.trashedAt || node.trashPath ? { ...node, trashPath: node.trashedAt && trashPathOf(node) } : node,
    ),
    edges,
  });
  for (const [nodeId, name] of files?.newNames ?? []) renameNodeFile(deps, workspace!, nodeId, name);
  documents.writeView(vevaviId, snapshot.view ?? { background: 'dots' });
  host.reconcileRestoredVevaviOperations(vevaviId);
}

/** What somebody has written into a file that we have not seen yet is kept as a revision. */
function exchangeTexts(
  host: SnapshotRestoreDeps['host'],
  { vevaviId, projectRoot, vevaviRoot }: VevaviWorkspace,
  current: ReadonlyMap<string, RestoreState>,
  nodes: readonly VevaviHistoryNode[],
): VevaviFileExchange[] {
  return nodes.flatMap(({ id, currentRevisionId }) => {
    const present = current.get(id);
    if (!present?.filePath || !currentRevisionId || currentRevisionId === present.currentRevisionId) return [];
    const { filePath, trashedAt, trashPath } = present;
    // In the trash without a file: it is lost, and its name may be that of another card.
    if (trashedAt && !trashPath) return [];
    const target = trashPath ? resolveProjectPath(projectRoot, trashPath) : resolveVevaviPath(vevaviRoot, filePath);
    const copyOf = host.findNodeText(vevaviId, id, currentRevisionId);
    if (!copyOf) throw new Error(`The earlier text of Node ${id} is unavailable`);
    if (existsSync(target)) host.keepNodeContent(vevaviId, id, target);
    return [{ target, copyOf }];
  });
}

/** Everything that names the file follows it: the binding, the items of the card and the revision that it holds. */
function renameNodeFile(
  { documents, nodeRevisions }: SnapshotRestoreDeps,
  { vevaviId, vevaviRoot, directory }: VevaviWorkspace,
  nodeId: string,
  name: string,
): void {
  const node = documents.findCurrentRevisionNode(vevaviId, nodeId)!;
  const path = resolveVevaviPath(vevaviRoot, name);
  const dataJson = rewriteVevaviDirectoryJson(JSON.stringify(node.data), {
    sourceDirectory: `${directory}/${node.filePath}`,
    targetDirectory: `${directory}/${name}`,
    sourceRoot: resolveVevaviPath(vevaviRoot, node.filePath),
    targetRoot: path,
  });
  documents.updateNodeFileBindingAndData({
    vevaviId,
    nodeId,
    filePath: name,
    // 0 when the file is lost: the next scan finds that out.
    fileMtimeMs: statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0,
    data: JSON.parse(dataJson) as VevaviNodeData,
  });
  if (node.currentRevisionId) nodeRevisions.restoreWorkspaceLocator(node.currentRevisionId, name);
}
