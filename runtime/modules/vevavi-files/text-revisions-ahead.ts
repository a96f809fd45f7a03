import { randomUUID } from 'node:crypto';
import { rmSync, statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { forEachAtOnce } from '../../../platform/for-each-at-once.js';
import { rememberOwnSha256 } from '../../../platform/known-content.js';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import type { FileContentIdentity } from '../../project-folder/atomic-files.js';
import { writeInGroups } from '../../project-folder/copies-ahead.js';
import { writeFlushedAside } from '../../project-folder/copy-content.js';
import { makeFolder, noteName } from '../../project-folder/flush-names.js';
import { managedRevisionPath } from '../../project-folder/node-file-places.js';
import type { VevaviFileJournal } from '../vevavi/ports/vevavi-file-binding.js';
import type { VevaviWorkspace } from '../workspace/project-workspace.js';
import { closeFileWriteNotes, noteFileWrites } from './file-write-notes.js';

/** The copy of its content that the first revision of a new card has. */
export interface RevisionCopy extends FileContentIdentity {
  /** The id of the revision. */
  id: string;
  copy: string;
}

export interface NewCardText {
  /** The one that the card will have. */
  nodeId: string;
  text: string;
}

/** The written copies by the id of their card. */
const written = new Map<string, RevisionCopy>();

const removedAtOnce = 4;

/**
 * Does work that makes thousands of text cards within one synchronous change: half of what each of them needs on disk
 * is there before, and others get their turn meanwhile. The folder of the canvas stays as it is until the change.
 */
export async function withTextRevisionsAhead<T>(
  workspace: VevaviWorkspace,
  texts: readonly NewCardText[],
  work: () => Promise<T>,
): Promise<T> {
  if (texts.length === 0) return work();
  const { projectRoot } = workspace;
  const copies = texts.map((text) => ({ ...text, revisionId: randomUUID() }));
  const journal: VevaviFileJournal = { entries: [] };
  noteFileWrites(
    workspace,
    journal,
    copies.map(({ nodeId, revisionId }) => ({ nodeId, revisionId })),
  );
  const notes = closeFileWriteNotes(journal)!;
  const pathOf = ({ nodeId, revisionId }: { nodeId: string; revisionId: string }) =>
    managedRevisionPath({ projectRoot, nodeId, revisionId, fileName: 'text.md' });
  const write = async (cards: typeof copies) => {
    const files = cards.map((card) => ({ ...card, path: pathOf(card), content: card.text }));
    for (const { path } of files) makeFolder(dirname(path));
    await writeFlushedAside(files);
    for (const { path: copy, text, nodeId, revisionId: id } of files) {
      noteName(copy);
      const contentHash = sha256Hex(text);
      rememberOwnSha256(statSync(copy, { bigint: true }), contentHash);
      written.set(nodeId, { id, copy, contentHash, byteSize: Buffer.byteLength(text) });
    }
  };
  let isDone = false;
  try {
    await writeInGroups(copies, write);
    const result = await work();
    isDone = true;
    return result;
  } finally {
    const unused = copies.filter(({ nodeId }) => written.delete(nodeId) || !isDone);
    // The cards are new, so nothing else lies there.
    const remove = (card: (typeof copies)[number]) =>
      rm(dirname(dirname(pathOf(card))), { recursive: true, force: true });
    await forEachAtOnce(unused, remove, removedAtOnce);
    rmSync(notes, { force: true });
  }
}

/** Whoever takes it records it as a revision, or fails. */
export function takeTextRevision(nodeId: string, text: string): RevisionCopy | undefined {
  const revision = written.get(nodeId);
  if (!revision || revision.contentHash !== sha256Hex(text)) return undefined;
  written.delete(nodeId);
  return revision;
}
