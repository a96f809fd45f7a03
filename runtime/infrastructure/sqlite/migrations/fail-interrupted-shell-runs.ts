import { resolveLocale } from '../../../../shared/copy/locale.js';
import { persistedConversationCopy } from '../../../../shared/copy/persisted-conversation-copy.js';
import type { SQLiteConnection } from '../connection.js';

/** No command outlives the runtime that ran it, so what still counts as running at a start was cut off. */
export function failInterruptedShellRuns(database: SQLiteConnection, now: string): void {
  const preferred = database.prepare("SELECT value FROM metadata WHERE key = 'app_locale'").pluck().get();
  const notice = persistedConversationCopy(resolveLocale({ preferred }), 'migration.shellInterrupted');
  database
    .prepare("UPDATE shell_runs SET status = 'failed', output = output || ?, finished_at = ? WHERE status = 'running'")
    .run(notice, now);
}
