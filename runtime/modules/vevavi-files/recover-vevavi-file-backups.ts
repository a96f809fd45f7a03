import { existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { renameSync } from '../../../platform/rename.js';
import { fileContentIdentity } from '../../project-folder/atomic-files.js';
import { managedRevisionPath, nodeTrashTargetPath } from '../../project-folder/node-file-places.js';
import { projectRelativePath, resolveVevaviPath } from '../../project-folder/project-paths.js';
import type { VevaviWorkspace } from '../workspace/project-workspace.js';
import {
  type FileWriteNote,
  findFileWriteNotes,
  type RevisionCopyNote,
  readFileWriteNotes,
} from './file-write-notes.js';
import type { VevaviCardFile } from './vevavi-file-hosts.js';

type RecoveredCard = Pick<VevaviCardFile, 'filePath' | 'contentHash'>;

/** What is known of the cards, from the database or, for a folder that is not open yet, from its manifest. */
export interface VevaviFileRecoveryDependencies {
  repository: { listFileScanNodes(vevaviId: string): RecoveredCard[] };
  documents: { findDocumentNode(vevaviId: string, nodeId: string): { currentRevisionId?: string } | undefined };
  nodeRevisions: { find(nodeId: string, revisionId: string): object | undefined };
}

/** A file that has given way, by its place in the project folder. */
export interface KeptFile {
  path: string;
  contentHash: string;
}

type RecoveredWorkspace = VevaviWorkspace & { keptFiles: KeptFile[] };

const transientName = /\.(tmp|rollback)-[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/;

/** A file that stands in the folder only while we write another. */
export function isTransientVevaviFile(fileName: string): boolean {
  return transientName.test(fileName);
}

/**
 * Finishes or takes back what a process had under way in the folder of a canvas when it ended, so that the files fit the
 * rows again. Nobody may have written there since the start of this one. Only our own files are deleted: whatever else
 * has to give way is kept in the trash of the project, and answered.
 */
export function recoverVevaviFileBackups(deps: VevaviFileRecoveryDependencies, vevavi: VevaviWorkspace): KeptFile[] {
  const { vevaviRoot, vevaviId } = vevavi;
  const keptFiles: KeptFile[] = [];
  const workspace = { ...vevavi, keptFiles };
  for (const notes of findFileWriteNotes(workspace)) {
    // The newest first, since one change may have written a file twice.
    for (const note of readFileWriteNotes(notes).toReversed()) {
      if (!('path' in note)) removeUnusedCopy(deps, workspace, note);
      else if (!isCommitted(deps, vevaviId, note)) takeBack(workspace, note);
      else if (note.replaced) setAside(workspace, resolveVevaviPath(vevaviRoot, note.replaced.backup));
    }
    rmSync(notes);
  }
  const leftovers = readdirSync(vevaviRoot).filter(isTransientVevaviFile);
  if (leftovers.length === 0) return keptFiles;
  const cards = new Map(deps.repository.listFileScanNodes(vevaviId).map((card) => [card.filePath, card]));
  for (const name of leftovers) {
    const path = name.replace(transientName, '');
    if (name.startsWith('.tmp-', path.length)) rmSync(join(vevaviRoot, name));
    else returnBackup(workspace, join(vevaviRoot, name), join(vevaviRoot, path), cards.get(path));
  }
  return keptFiles;
}

function isCommitted(
  { documents, nodeRevisions }: VevaviFileRecoveryDependencies,
  vevaviId: string,
  { nodeId, revisionId, isNewRevision }: FileWriteNote,
): boolean {
  return isNewRevision
    ? nodeRevisions.find(nodeId, revisionId) !== undefined
    : documents.findDocumentNode(vevaviId, nodeId)?.currentRevisionId === revisionId;
}

/** Removes the copy, with what the process may have written of it under another name. */
function removeUnusedCopy(
  { nodeRevisions }: VevaviFileRecoveryDependencies,
  { projectRoot }: VevaviWorkspace,
  { nodeId, revisionId }: RevisionCopyNote,
): void {
  if (nodeRevisions.find(nodeId, revisionId)) return;
  const copy = managedRevisionPath({ projectRoot, nodeId, revisionId, fileName: '' });
  rmSync(dirname(copy), { recursive: true, force: true });
}

function takeBack(workspace: RecoveredWorkspace, note: FileWriteNote): void {
  const { vevaviRoot } = workspace;
  const { path, contentHash, replaced } = note;
  const backup = replaced && resolveVevaviPath(vevaviRoot, replaced.backup);
  // The card's file was never moved, and nothing written.
  if (backup && !existsSync(backup)) return;
  const written = resolveVevaviPath(vevaviRoot, path);
  // Otherwise somebody has changed it since, and it is theirs.
  if (hasContent(written, contentHash)) rmSync(written);
  if (!backup) return;
  const original = resolveVevaviPath(vevaviRoot, replaced.path);
  if (existsSync(original)) setAside(workspace, backup);
  else renameSync(backup, original);
}

/** Returns a backup whose notes are lost: what the card should have decides. */
function returnBackup(
  workspace: RecoveredWorkspace,
  backup: string,
  original: string,
  card: RecoveredCard | undefined,
): void {
  const isWanted =
    card &&
    (!existsSync(original) || (hasContent(backup, card.contentHash) && !hasContent(original, card.contentHash)));
  if (!isWanted) {
    setAside(workspace, backup);
    return;
  }
  setAside(workspace, original);
  renameSync(backup, original);
}

function hasContent(path: string, contentHash: string | null): boolean {
  const isFile = statSync(path, { throwIfNoEntry: false })?.isFile();
  return isFile === true && fileContentIdentity(path).contentHash === contentHash;
}

function setAside({ projectRoot, keptFiles }: RecoveredWorkspace, path: string): void {
  if (!existsSync(path)) return;
  const target = nodeTrashTargetPath(projectRoot, 'recovered', path.replace(transientName, ''));
  mkdirSync(dirname(target), { recursive: true });
  renameSync(path, target);
  const { contentHash } = fileContentIdentity(target);
  keptFiles.push({ path: projectRelativePath(projectRoot, target), contentHash });
}
