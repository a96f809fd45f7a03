import { randomUUID } from 'node:crypto';
import { existsSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { cutToBytes } from '../../../platform/file-names.js';
import { renameSync } from '../../../platform/rename.js';
import { replaceFile } from '../../project-folder/atomic-files.js';
import { copyContent } from '../../project-folder/copy-content.js';
import { resolveVevaviPath, vevaviRelativePath } from '../../project-folder/project-paths.js';
import { takeReadyCopy } from '../../project-folder/ready-copies.js';
import type { VevaviDocumentNode } from '../vevavi/domain/vevavi-document.js';
import type { VevaviFileJournal } from '../vevavi/ports/vevavi-file-binding.js';
import type { VevaviWorkspace } from '../workspace/project-workspace.js';
import { noteFileWrite } from './file-write-notes.js';
import type { VevaviContentKeeper } from './vevavi-content-keeper.js';

export interface NodeFileReplacement {
  workspace: VevaviWorkspace;
  /** The node as it was before the change. */
  node: VevaviDocumentNode;
  /** The name in the folder of the canvas: that of the card's file, or a free one. */
  filePath: string;
  /** The absolute path to it, if the caller has looked at the way there. */
  target?: string;
  /** Where the new content lies. Nobody changes it there. */
  source: string;
  contentHash: string;
  revision: { id: string; isNew: boolean };
  /** Whether the crash notes tell of it already. */
  isNoted?: boolean;
  journal: VevaviFileJournal;
}

/** Puts new content in the place of a card's file. Gives the time that the file has then. */
export function replaceNodeFile(keeper: VevaviContentKeeper, replacement: NodeFileReplacement): number {
  const { workspace, node, filePath, source, contentHash, revision, journal } = replacement;
  const { vevaviRoot } = workspace;
  const target = replacement.target ?? resolveVevaviPath(vevaviRoot, filePath);
  const earlier = node.filePath === undefined ? undefined : resolveVevaviPath(vevaviRoot, node.filePath);
  const backup = earlier && existsSync(earlier) ? backupOf(earlier) : undefined;
  if (!replacement.isNoted) {
    noteFileWrite(workspace, journal, {
      nodeId: node.id,
      revisionId: revision.id,
      isNewRevision: revision.isNew,
      path: filePath,
      contentHash,
      ...(backup && { replaced: { path: node.filePath!, backup: vevaviRelativePath(vevaviRoot, backup) } }),
    });
  }
  if (earlier && backup) {
    renameSync(earlier, backup);
    journal.entries.push({ target: earlier, backup, backupMtimeMs: statSync(backup).mtimeMs });
  }
  // The backup is kept only now, when nobody can save into it any more.
  keeper.preserveCurrentWorkspaceRevision(workspace, node, backup);
  requireFree(target);
  const ready = takeReadyCopy(contentHash, target);
  if (!ready) placeFile(source, target);
  if (!backup || target !== earlier) journal.entries.push({ target });
  return Number((ready ?? statSync(target)).mtimeMs);
}

function backupOf(path: string): string {
  // A name may have 255 bytes, and ours adds 46.
  return join(dirname(path), `${cutToBytes(basename(path), 209)}.rollback-${randomUUID()}`);
}

function placeFile(source: string, target: string): void {
  replaceFile(target, (temporaryPath) => {
    copyContent(source, temporaryPath);
    // The name was free before, but a large file takes a while.
    requireFree(target);
  });
}

function requireFree(target: string): void {
  if (existsSync(target)) throw new Error(`A file already exists where "${basename(target)}" belongs`);
}
