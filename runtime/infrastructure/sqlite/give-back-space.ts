import type { SQLiteConnection } from './connection.js';

/** Below this it is not worth a start's time. */
const leastPages = 5_000;

/**
 * Makes the file as small as its content, once most of it is free: an upgrade or a removed project may leave a database
 * ten times as large, and every daily copy with it.
 */
export function giveBackSpace(database: SQLiteConnection): void {
  const count = (pragma: string) => database.pragma(pragma, { simple: true }) as number;
  const freePages = count('freelist_count');
  if (freePages < leastPages || freePages * 2 < count('page_count')) return;
  try {
    database.exec('VACUUM');
  } catch (error) {
    // The disk may be full. Everything works without it, and the next start tries again.
    console.warn('[Agent Runtime] The workspace database stays larger than its content', error);
  }
}
