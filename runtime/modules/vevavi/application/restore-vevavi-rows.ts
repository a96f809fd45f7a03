import { existsSync } from 'node:fs';
import type { VevaviChange } from '../../../../shared/contracts/vevavi-document.js';
import { resolveProjectPath, resolveVevaviPath } from '../../../project-folder/project-paths.js';
import type { VevaviWorkspace } from '../../workspace/project-workspace.js';
import type { VevaviHistoryNode, VevaviRows } from '../domain/vevavi-history-difference.js';
import type { NodeRevisionRepository } from '../ports/node-revision-repository.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import type { VevaviHistoryRepository } from '../ports/vevavi-history-repository.js';
import type { VevaviHost } from '../ports/vevavi-host.js';
import { changedVevaviNodeUpserts } from './changed-vevavi-node-upserts.js';
import { countGroupMembers } from './refit-vevavi-groups.js';
import { renameNodeFile } from './rename-node-file.js';
import { planRestoredFiles, type RestoredFiles } from './restored-files.js';
import { returnedInSight } from './returned-in-sight.js';
import { tellRestoredRows } from './tell-restored-rows.js';
import type { VevaviFileChange, VevaviFileExchange } from './vevavi-file-moves.js';

export interface RowRestoreDeps {
  documents: VevaviDocumentRepository;
  history: VevaviHistoryRepository;
  nodeRevisions: Pick<NodeRevisionRepository, 'find' | 'restoreWorkspaceLocator'>;
  host: Pick<VevaviHost, 'vevaviWorkspace' | 'findNodeText' | 'keepNodeContent' | 'reconcileRestoredVevaviOperations'>;
}

/** Puts rows of a canvas and their files into another state, and answers what pages are to hear. Joins the transaction. */
export function restoreVevaviRows(
  deps: RowRestoreDeps,
  vevaviId: string,
  {
    present,
    next: earlier,
    since,
  }: {
    present: VevaviRows;
    next: VevaviRows;
    /** When the canvas was last in the other state. */
    since: string;
  },
  moveFiles: (changes: readonly VevaviFileChange[]) => void,
): VevaviChange[] {
  const { documents, history, host } = deps;
  const next = returnedInSight(deps, vevaviId, { present, next: earlier, since });
  const workspace = host.vevaviWorkspace(vevaviId);
  const nodes = [...next.nodes.values()];
  const files = workspace && planFiles(documents, workspace, present, nodes);
  if (files) {
    // Where the files are now: a text that goes into the trash changes before.
    const texts = exchangeTexts(host, workspace, present.nodes, nodes);
    moveFiles([...texts, ...files.moves, ...writtenAgain(host, vevaviId, nodes, files)]);
  }
  // A file in the trash is where it was last put, which need not be where the other state had it.
  const trashPathOf = ({ id, trashPath }: VevaviHistoryNode) =>
    files?.trashPaths.get(id) ?? present.nodes.get(id)?.trashPath ?? trashPath;
  const restored = nodes.map((node) =>
    node.trashedAt || node.trashPath ? { ...node, trashPath: node.trashedAt && trashPathOf(node) } : node,
  );
  let countedIds: string[] = [];
  const changes = tellRestoredRows(documents, vevaviId, { present, next }, () => {
    history.writeRows(vevaviId, present, {
      nodes: new Map(restored.map((node) => [node.id, node])),
      edges: next.edges,
    });
    for (const [nodeId, name] of files?.newNames ?? []) renameNodeFile(deps, workspace!, nodeId, name);
    countedIds = countGroupMembers(documents, vevaviId, groupsToCount(present, next));
    host.reconcileRestoredVevaviOperations(vevaviId);
  });
  return [...changes, ...changedVevaviNodeUpserts(documents, vevaviId, countedIds)];
}

/** The number of its members is no part of a step: it follows from the cards that are there. */
function groupsToCount(present: VevaviRows, next: VevaviRows): string[] {
  const changed = [...next.nodes.values()].flatMap((node) => {
    const known = present.nodes.get(node.id);
    // Those of earlier releases say it in words.
    if (node.kind === 'group') return node.dataJson.includes('"groupMemberCount"') ? node.id : [];
    const isMember = node.groupId === known?.groupId && node.trashedAt === known?.trashedAt;
    return isMember ? [] : [node.groupId, known?.groupId];
  });
  return [...new Set(changed)].filter((id) => id !== undefined);
}

function planFiles(
  documents: VevaviDocumentRepository,
  workspace: VevaviWorkspace,
  present: VevaviRows,
  nodes: readonly VevaviHistoryNode[],
): RestoredFiles {
  const isReturning = nodes.some(({ id, trashedAt, filePath }) => {
    const known = present.nodes.get(id);
    return !trashedAt && (known?.trashedAt || (filePath && !known?.filePath));
  });
  const others = isReturning
    ? documents.listCardFileNames(workspace.vevaviId).filter(({ id }) => !present.nodes.has(id))
    : [];
  return planRestoredFiles(
    workspace,
    [...present.nodes.values()],
    nodes,
    others.map(({ filePath }) => filePath),
  );
}

/** What somebody has written into a file that we have not seen yet is kept as a revision. */
function exchangeTexts(
  host: RowRestoreDeps['host'],
  { vevaviId, projectRoot, vevaviRoot }: VevaviWorkspace,
  current: ReadonlyMap<string, VevaviHistoryNode>,
  nodes: readonly VevaviHistoryNode[],
): VevaviFileExchange[] {
  return nodes.flatMap(({ id, currentRevisionId }) => {
    const present = current.get(id);
    if (!present?.filePath || currentRevisionId === present.currentRevisionId) return [];
    const { filePath, trashedAt, trashPath } = present;
    // In the trash without a file: it is lost, and its name may be that of another card.
    if (trashedAt && !trashPath) return [];
    const target = trashPath ? resolveProjectPath(projectRoot, trashPath) : resolveVevaviPath(vevaviRoot, filePath);
    const copyOf = currentRevisionId && host.findNodeText(vevaviId, id, currentRevisionId);
    if (currentRevisionId && !copyOf) throw new Error(`The earlier text of Node ${id} is unavailable`);
    if (existsSync(target)) host.keepNodeContent(vevaviId, id, target);
    // The file of a card that is empty again goes elsewhere.
    if (!copyOf) return [];
    return [{ target, copyOf }];
  });
}

/** The texts of cards that were empty. */
function writtenAgain(
  host: RowRestoreDeps['host'],
  vevaviId: string,
  nodes: readonly VevaviHistoryNode[],
  { refilled }: RestoredFiles,
): VevaviFileExchange[] {
  return nodes.flatMap(({ id, currentRevisionId }) => {
    const target = refilled.get(id);
    const copyOf = currentRevisionId && host.findNodeText(vevaviId, id, currentRevisionId);
    return target && copyOf ? [{ target, copyOf }] : [];
  });
}
