import { conversationCopyEnUs } from './conversation-copy-en-us.js';
import { conversationCopyZhCn } from './conversation-copy-zh-cn.js';
import { type CopyValues, interpolateMessage } from './interpolate-message.js';
import { type AppLocale, DEFAULT_LOCALE } from './locale.js';

export type { CopyValues } from './interpolate-message.js';
export type PersistedConversationCopyKey = keyof typeof conversationCopyEnUs;

/** A lookup that is bound to the current locale, which it reads at each call. */
export type ConversationCopy = (key: PersistedConversationCopyKey, values?: CopyValues) => string;

const templates = { 'en-US': conversationCopyEnUs, 'zh-CN': conversationCopyZhCn };

/**
 * The texts of conversations and runs that the runtime writes into its records. They are stored as filled in here and
 * keep their language when the user changes the locale later.
 */
export function persistedConversationCopy(
  locale: AppLocale,
  key: PersistedConversationCopyKey,
  values?: CopyValues,
): string {
  return interpolateMessage(templates[locale][key], values);
}

export const defaultPersistedConversationCopy: ConversationCopy = (key, values) =>
  persistedConversationCopy(DEFAULT_LOCALE, key, values);
