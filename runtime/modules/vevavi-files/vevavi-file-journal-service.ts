import { existsSync, rmSync } from 'node:fs';
import { renameSync } from '../../../platform/rename.js';
import type { VevaviFileJournalEntry } from '../vevavi/ports/vevavi-file-binding.js';
import { isFileWriteNotes } from './file-write-notes.js';

/** Ends a change of files, one way or the other, once it is clear what became of its rows. */
export class VevaviFileJournalService {
  /** Call it after the commit: what was replaced goes. */
  commit(journal: readonly VevaviFileJournalEntry[]): void {
    // A file that somebody still reads may be locked. The change is done all the same, and the next start clears up.
    settle(journal, ({ backup }) => backup !== undefined && rmSync(backup, { force: true }));
  }

  /** Puts back all that can be, the newest change first, and fails afterwards if there was more. */
  rollback(journal: readonly VevaviFileJournalEntry[]): void {
    const failures = settle(journal.toReversed(), putBack);
    if (failures.length > 0) throw new AggregateError(failures, 'Some files of the Vevavi could not be put back');
  }
}

/** Gives what went wrong. The notes of the change go last, and stay for the next start while there is more to do. */
function settle(journal: readonly VevaviFileJournalEntry[], finish: (entry: VevaviFileJournalEntry) => void) {
  const failures: unknown[] = [];
  const attempt = (step: () => void) => {
    try {
      step();
    } catch (error) {
      failures.push(error);
    }
  };
  const notes = journal.filter(({ target }) => isFileWriteNotes(target));
  for (const entry of journal) if (!isFileWriteNotes(entry.target)) attempt(() => finish(entry));
  if (failures.length === 0) for (const { target } of notes) attempt(() => rmSync(target, { force: true }));
  return failures;
}

function putBack({ target, backup }: VevaviFileJournalEntry): void {
  if (backup === undefined) rmSync(target, { force: true });
  // Without its backup, what stands at the target is the earlier file itself.
  else if (existsSync(backup)) renameSync(backup, target);
}
