import { randomUUID } from 'node:crypto';
import { appendFileSync, readFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { isRecord } from '../../../shared/values/is-record.js';
import { isText } from '../../project-folder/outside-values.js';
import type { VevaviFileJournalEntry } from '../vevavi/ports/vevavi-file-binding.js';

/** The new content of one card's file. Paths are those of the canvas folder, which may be moved as a whole. */
export interface FileWriteNote {
  nodeId: string;
  /** The one that the card has once the change is committed. */
  revisionId: string;
  /** False when the card goes back to a revision that it had before. */
  isNewRevision: boolean;
  path: string;
  contentHash: string;
  /** The file that the card had, and where it waits for the commit. */
  replaced?: { path: string; backup: string };
}

/** The copy of its content that a new revision gets, named before it is made: it may be large, and nobody else knows it. */
export interface RevisionCopyNote {
  nodeId: string;
  revisionId: string;
}

const notesPrefix = '.ambrel-writes-';

/**
 * Says what is about to happen in the canvas folder, for the case that the process ends before the database commits. The
 * notes of one change stand in one file, which goes together with its journal. Not flushed: what a process has written
 * survives its end, and after a power cut the names of the backups still tell enough.
 */
export function noteFileWrite(
  vevaviRoot: string,
  journal: VevaviFileJournalEntry[],
  note: FileWriteNote | RevisionCopyNote,
): void {
  const known = journal.find(({ target }) => isFileWriteNotes(target) && dirname(target) === vevaviRoot);
  const notes = known?.target ?? join(vevaviRoot, `${notesPrefix}${randomUUID()}`);
  if (!known) journal.push({ target: notes });
  appendFileSync(notes, `${JSON.stringify(note)}\n`);
}

export function isFileWriteNotes(path: string): boolean {
  return basename(path).startsWith(notesPrefix);
}

/** In the order of the writes. A last one that is cut off was never carried out. */
export function readFileWriteNotes(notes: string): (FileWriteNote | RevisionCopyNote)[] {
  return readFileSync(notes, 'utf8')
    .split('\n')
    .flatMap((line) => {
      try {
        const note: unknown = JSON.parse(line);
        return isRevisionCopyNote(note) || isFileWriteNote(note) ? [note] : [];
      } catch {
        return [];
      }
    });
}

function isFileWriteNote(value: unknown): value is FileWriteNote {
  return (
    isRecord(value) &&
    [value.nodeId, value.revisionId, value.path, value.contentHash].every(isText) &&
    (value.replaced === undefined ||
      (isRecord(value.replaced) && isText(value.replaced.path) && isText(value.replaced.backup)))
  );
}

function isRevisionCopyNote(value: unknown): value is RevisionCopyNote {
  return isRecord(value) && [value.nodeId, value.revisionId].every(isText) && value.path === undefined;
}
