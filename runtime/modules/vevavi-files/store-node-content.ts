import { randomUUID } from 'node:crypto';
import { type BigIntStats, statSync } from 'node:fs';
import { basename, dirname, resolve } from 'node:path';
import { type FileContentIdentity, fileContentIdentity } from '../../project-folder/atomic-files.js';
import { makeFolder } from '../../project-folder/flush-names.js';
import { knownIdentity } from '../../project-folder/identify-file.js';
import { managedRevisionPath, managedRevisionsFolder } from '../../project-folder/node-file-places.js';
import { resolveProjectPath, resolveVevaviPath, withForwardSlashes } from '../../project-folder/project-paths.js';
import type { VevaviDocumentNode } from '../vevavi/domain/vevavi-document.js';
import type { VevaviFileJournal } from '../vevavi/ports/vevavi-file-binding.js';
import type { VevaviWorkspace } from '../workspace/project-workspace.js';
import { noteFileWrites } from './file-write-notes.js';
import { replaceNodeFile } from './replace-node-file.js';
import type { RevisionCopy } from './text-revisions-ahead.js';
import type { VevaviContentKeeper } from './vevavi-content-keeper.js';

export interface NewNodeContent {
  workspace: VevaviWorkspace;
  /** The node as it was before the change. */
  node: VevaviDocumentNode;
  /** Where the content goes, in the folder of the canvas. */
  filePath: string;
  /** Writes all of it into a new file, and answers the state of that. */
  writeTo(path: string): BigIntStats;
  /** The file that it is read from. Absent: a text of ours. */
  source?: string;
  expectedHash?: string;
  /** The copy for the new revision, if it was made before. */
  ahead?: RevisionCopy;
  journal: VevaviFileJournal;
}

/** What a new revision is recorded with, and the time of the card's file. */
export interface StoredNodeContent {
  revision: { id: string; locator: string } & FileContentIdentity;
  /** A file with the same content, which nobody changes. */
  copy: string;
  fileMtimeMs: number;
  /** The card's file. */
  file: string;
}

/** The revision gets its copy first: until that is there and right, the folder of the canvas stays as it is. */
export function storeNodeContent(keeper: VevaviContentKeeper, content: NewNodeContent): StoredNodeContent {
  const { workspace, node, filePath, source, expectedHash, journal } = content;
  const { projectRoot, vevaviRoot } = workspace;
  // A new name was found free a moment ago, so no link stands there.
  const target = filePath === node.filePath ? resolveVevaviPath(vevaviRoot, filePath) : resolve(vevaviRoot, filePath);
  const isInPlace = source !== undefined && resolve(source) === target;
  // The time is taken before the file is read: the next scan notices whoever changes it meanwhile.
  const presentMtimeMs = isInPlace ? statSync(target).mtimeMs : undefined;
  const isNoted = !content.ahead && !isInPlace && node.filePath === undefined && expectedHash !== undefined;
  const { id, copy, ...identity } = content.ahead ?? copyForRevision(content, isNoted ? expectedHash : undefined);
  const { contentHash } = identity;
  if (expectedHash && expectedHash !== contentHash) {
    throw new Error('Node file does not match the immutable Artifact content');
  }
  if (isInPlace) keeper.preserveCurrentWorkspaceRevision(workspace, node, target);
  const fileMtimeMs =
    presentMtimeMs ??
    replaceNodeFile(keeper, {
      workspace,
      node,
      filePath,
      target,
      source: copy,
      contentHash,
      journal,
      revision: { id, isNew: true },
      isNoted,
    });
  const locator = withForwardSlashes(copy.slice(resolve(projectRoot).length + 1));
  return { revision: { id, locator, ...identity }, copy, fileMtimeMs, file: target };
}

/** Notes the file of a new card as well if its hash is given: nothing gives way to that. */
function copyForRevision(
  { workspace, node, filePath, writeTo, journal }: NewNodeContent,
  contentHash?: string,
): RevisionCopy {
  const { projectRoot } = workspace;
  const id = randomUUID();
  journal.revisionsRoot ??= resolveProjectPath(projectRoot, managedRevisionsFolder);
  const { revisionsRoot } = journal;
  const fileName = basename(filePath);
  const copy = managedRevisionPath({ projectRoot, nodeId: node.id, revisionId: id, fileName, revisionsRoot });
  const note = { nodeId: node.id, revisionId: id };
  const fileNotes = contentHash ? [{ ...note, isNewRevision: true, path: filePath, contentHash }] : [];
  noteFileWrites(workspace, journal, [note, ...fileNotes]);
  journal.entries.push({ target: copy });
  // Nobody looks for it before its revision is there, so it needs no other name meanwhile.
  makeFolder(dirname(copy));
  return { id, copy, ...(knownIdentity(writeTo(copy)) ?? fileContentIdentity(copy)) };
}
