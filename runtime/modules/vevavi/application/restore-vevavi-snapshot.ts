import { statSync } from 'node:fs';
import type { VevaviNodeData } from '../../../../shared/contracts/vevavi.js';
import type { Clock } from '../../../kernel/clock.js';
import { resolveVevaviPath } from '../../../project-folder/project-paths.js';
import { rewriteVevaviDirectoryJson } from '../../../project-folder/workspace-path-rewriter.js';
import type { VevaviWorkspace } from '../../workspace/project-workspace.js';
import type { NodeRevisionRepository } from '../ports/node-revision-repository.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import type { VevaviHistoryRepository, VevaviHistorySnapshot } from '../ports/vevavi-history-repository.js';
import type { VevaviHost } from '../ports/vevavi-host.js';
import { planRestoredFiles } from './restored-files.js';
import type { VevaviFileMove } from './vevavi-file-moves.js';

export interface SnapshotRestoreDeps {
  documents: VevaviDocumentRepository;
  history: VevaviHistoryRepository;
  nodeRevisions: Pick<NodeRevisionRepository, 'restoreWorkspaceLocator'>;
  clock: Clock;
  host: Pick<VevaviHost, 'vevaviWorkspace' | 'reconcileRestoredVevaviOperations'>;
}

/** Puts the rows of a canvas and its files back to an earlier state. Joins the transaction. */
export function restoreVevaviSnapshot(
  deps: SnapshotRestoreDeps,
  vevaviId: string,
  snapshot: VevaviHistorySnapshot,
  moveFiles: (projectRoot: string, moves: readonly VevaviFileMove[]) => void,
): void {
  const { documents, history, clock, host } = deps;
  const workspace = host.vevaviWorkspace(vevaviId);
  const files = workspace && planRestoredFiles(workspace, history.listRestoreNodeStates(vevaviId), snapshot.nodes);
  if (files) moveFiles(workspace.projectRoot, files.moves);
  history.restoreDocument({
    vevaviId,
    snapshot,
    trashPaths: files?.trashPaths ?? new Map(),
    timestamp: clock.now().toISOString(),
  });
  for (const [nodeId, name] of files?.newNames ?? []) renameNodeFile(deps, workspace!, nodeId, name);
  documents.writeView(vevaviId, snapshot.view ?? { background: 'dots' });
  host.reconcileRestoredVevaviOperations(vevaviId);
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
