import { resolveLocale } from '../../../shared/copy/locale.js';
import {
  type PersistedConversationCopyKey,
  persistedConversationCopy,
} from '../../../shared/copy/persisted-conversation-copy.js';
import type { SQLiteConnection } from './connection.js';

/** A text in the language in which the user has the application. */
export function storedConversationCopy(database: SQLiteConnection, key: PersistedConversationCopyKey): string {
  const preferred = database.prepare("SELECT value FROM metadata WHERE key = 'app_locale'").pluck().get();
  return persistedConversationCopy(resolveLocale({ preferred }), key);
}
