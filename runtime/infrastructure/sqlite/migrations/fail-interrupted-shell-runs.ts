import type { SQLiteConnection } from '../connection.js';
import { storedConversationCopy } from '../stored-conversation-copy.js';

/** No command outlives the runtime that ran it, so what still counts as running at a start was cut off. */
export function failInterruptedShellRuns(database: SQLiteConnection, now: string): void {
  const notice = storedConversationCopy(database, 'migration.shellInterrupted');
  database
    .prepare("UPDATE shell_runs SET status = 'failed', output = output || ?, finished_at = ? WHERE status = 'running'")
    .run(notice, now);
}
