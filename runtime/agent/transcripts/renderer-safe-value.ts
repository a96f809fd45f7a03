import type { AppLocale } from '../../../shared/copy/locale.js';
import { persistedConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';

/** Pages show no more of a text, and a large one costs them dear. */
const maximumDetailCharacters = 20_000;
const maxDepth = 8;
const maxMembers = 200;

const secretName = /api.?key|authorization|cookie|password|secret|token/i;
const embeddedData = /^data:[^,]{0,200};base64,/i;
/** What the agent remembers is no longer, and the user reads it here: it must not pass for a picture. */
const longestMemory = 4_000;

export function clipText(text: string, locale: AppLocale): string {
  const count = text.length - maximumDetailCharacters;
  if (count <= 0) return text;
  const notice = persistedConversationCopy(locale, 'agent.transcript.truncatedCharacters', { count });
  return `${text.slice(0, maximumDetailCharacters)}\n${notice}`;
}

/** What a tool was given or has answered, as a text. */
export function formatDetail(value: unknown, locale: AppLocale): string | undefined {
  if (value === undefined) return undefined;
  if (typeof value === 'string') return clipText(value, locale);
  return clipText(jsonText(rendererSafeValue(value, locale)), locale);
}

function jsonText(value: unknown): string {
  try {
    return JSON.stringify(value, null, 2) ?? String(value);
  } catch {
    return String(value); // A number that JSON does not know.
  }
}

/**
 * Makes a value safe for pages: without secrets and files, and cut to a size that they can take, before anybody makes
 * one long text of it.
 */
export function rendererSafeValue(value: unknown, locale: AppLocale, name = '', depth = 0): unknown {
  if (secretName.test(name)) return '[redacted]';
  if (depth > maxDepth) return persistedConversationCopy(locale, 'agent.transcript.nestedContentOmitted');
  if (typeof value === 'string') {
    return value.length > longestMemory && embeddedData.test(value)
      ? persistedConversationCopy(locale, 'agent.transcript.binaryContent')
      : clipText(value, locale);
  }
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) {
    return value.slice(0, maxMembers).map((item) => rendererSafeValue(item, locale, '', depth + 1));
  }
  const members = Object.entries(value).slice(0, maxMembers);
  return Object.fromEntries(members.map(([key, member]) => [key, rendererSafeValue(member, locale, key, depth + 1)]));
}
