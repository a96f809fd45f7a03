import { existsSync, rmSync, statSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { freePlace } from '../../../platform/free-place.js';
import { renameSync } from '../../../platform/rename.js';
import { attemptEach } from '../../../shared/values/attempt-each.js';
import type { VevaviFileJournal, VevaviFileJournalEntry } from '../vevavi/ports/vevavi-file-binding.js';
import { closeFileWriteNotes } from './file-write-notes.js';

/** Ends a change of files, one way or the other, once it is clear what became of its rows. */
export class VevaviFileJournalService {
  #writers = 0;
  /** Replaced files into which a command may still be writing. */
  #replaced: VevaviFileJournalEntry[] = [];

  /** Call it after the commit: what was replaced goes. */
  commit(journal: VevaviFileJournal): void {
    // A file that somebody still reads may be locked. The change is done all the same, and the next start clears up.
    settle(journal, journal.entries, (entry) => {
      if (entry.backup === undefined) return;
      if (this.#writers > 0) this.#replaced.push(entry);
      else rmSync(entry.backup, { force: true });
    });
  }

  /**
   * Call it before a command that may write the files of cards. The user can save a card meanwhile, and the command goes on
   * writing into the file that was replaced. At the end of the last command, the function that this gives puts such results
   * beside what was saved, and answers where they are.
   */
  beginCommand(): () => { wanted: string; path: string }[] {
    this.#writers += 1;
    let isAtWork = true;
    return () => {
      if (isAtWork) this.#writers -= 1;
      isAtWork = false;
      return this.#writers > 0 ? [] : this.#replaced.splice(0).flatMap(placeResult);
    };
  }

  /** Puts back all that can be, the newest change first, and fails afterwards if there was more. */
  rollback(journal: VevaviFileJournal): void {
    const failures = settle(journal, journal.entries.toReversed(), putBack);
    if (failures.length > 0) throw new AggregateError(failures, 'Some files of the Vevavi could not be put back');
  }
}

/** Gives what went wrong. The notes of the change go last, and stay for the next start while there is more to do. */
function settle(
  journal: VevaviFileJournal,
  entries: readonly VevaviFileJournalEntry[],
  finish: (entry: VevaviFileJournalEntry) => void,
): unknown[] {
  const notes = closeFileWriteNotes(journal);
  const failures = attemptEach(entries, finish).map(({ error }) => error);
  if (failures.length > 0 || !notes) return failures;
  return attemptEach([notes], (path) => rmSync(path, { force: true })).map(({ error }) => error);
}

function putBack({ target, backup }: VevaviFileJournalEntry): void {
  if (backup === undefined) rmSync(target, { force: true });
  // Without its backup, what stands at the target is the earlier file itself.
  else if (existsSync(backup)) renameSync(backup, target);
}

function placeResult({ target: wanted, backup, backupMtimeMs }: VevaviFileJournalEntry) {
  try {
    if (statSync(backup!).mtimeMs === backupMtimeMs) rmSync(backup!);
    else {
      const path = freePlace(dirname(wanted), basename(wanted));
      renameSync(backup!, path);
      return [{ wanted, path }];
    }
  } catch (error) {
    console.warn(`What a command has written to "${wanted}" stays beside it until the next start`, error);
  }
  return [];
}
