import { randomUUID } from 'node:crypto';
import { appendFileSync, closeSync, existsSync, mkdirSync, openSync, readdirSync, readFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { parseJson } from '../../../shared/values/parse-json.js';
import { isText } from '../../project-folder/outside-values.js';
import { resolveProjectPath } from '../../project-folder/project-paths.js';
import type { VevaviFileJournal } from '../vevavi/ports/vevavi-file-binding.js';
import type { VevaviWorkspace } from '../workspace/project-workspace.js';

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

type NotedVevavi = Pick<VevaviWorkspace, 'projectRoot' | 'vevaviId'>;

/** Closed to agents, unlike the folder of the canvas: the next start deletes and moves what the notes name. */
const notesFolder = '.ambrel';
const notesPrefix = 'file-writes-';

/**
 * Says what is about to happen in the canvas folder, for the case that the process ends before the database commits. The
 * notes of one change stand in one file, which goes together with its journal. Not flushed: what a process has written
 * survives its end, and after a power cut the names of the backups still tell enough.
 */
export function noteFileWrite(
  vevavi: NotedVevavi,
  journal: VevaviFileJournal,
  note: FileWriteNote | RevisionCopyNote,
): void {
  noteFileWrites(vevavi, journal, [note]);
}

/** Notes many writes at once. */
export function noteFileWrites(
  vevavi: NotedVevavi,
  journal: VevaviFileJournal,
  added: readonly (FileWriteNote | RevisionCopyNote)[],
): void {
  journal.notes ??= beginNotes(vevavi);
  appendFileSync(journal.notes.descriptor, added.map((note) => `${JSON.stringify(note)}\n`).join(''));
}

function beginNotes(vevavi: NotedVevavi): NonNullable<VevaviFileJournal['notes']> {
  const path = resolveProjectPath(vevavi.projectRoot, `${notesFolder}/${prefixFor(vevavi)}${randomUUID()}.jsonl`);
  mkdirSync(dirname(path), { recursive: true });
  return { path, descriptor: openSync(path, 'a') };
}

/** Call it when a change ends, whatever becomes of its notes: an open file would keep a drive from being removed. */
export function closeFileWriteNotes(journal: VevaviFileJournal): string | undefined {
  const { notes } = journal;
  if (notes) closeSync(notes.descriptor);
  journal.notes = undefined;
  return notes?.path;
}

/** What earlier processes have left of one canvas. */
export function findFileWriteNotes(vevavi: NotedVevavi): string[] {
  const folder = resolveProjectPath(vevavi.projectRoot, notesFolder);
  if (!existsSync(folder)) return [];
  // The project may come from somebody else, and a pipe or a link to a device would never end.
  return readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isFile() && isAbout(vevavi, entry.name))
    .map(({ name }) => join(folder, name));
}

const isAbout = (vevavi: NotedVevavi, path: string) => basename(path).startsWith(prefixFor(vevavi));

/** Ids can come from other machines, and need not be fit for a file name. */
const prefixFor = ({ vevaviId }: NotedVevavi) => `${notesPrefix}${sha256Hex(vevaviId).slice(0, 16)}-`;

/** The notes in the order of the writes. A last one that is cut off was never carried out. */
export function readFileWriteNotes(notes: string): (FileWriteNote | RevisionCopyNote)[] {
  return readFileSync(notes, 'utf8')
    .split('\n')
    .map(parseJson)
    .filter((note) => isRevisionCopyNote(note) || isFileWriteNote(note));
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
