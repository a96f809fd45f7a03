/*
 * Recognizes the slash commands typed into the composer and writes the texts that answer some of
 * them. The parser cuts the input into a command name and a rest, and only resume splits the rest
 * once more. The messages take their wording from the persisted conversation copy in the given
 * locale. The list counts from 1, and its numbers are what a user types after /resume.
 */
import { type AppLocale, DEFAULT_LOCALE } from '../copy/locale.js';
import { persistedConversationCopy } from '../copy/persisted-conversation-copy.js';

/**
 * An optional field is left out when the user gave nothing for it; the parser never sets it to
 * undefined or an empty string.
 */
export type PiSessionSlashCommand =
  | { kind: 'help' }
  | { kind: 'new'; prompt?: string }
  | { kind: 'sessions' }
  | { kind: 'model'; modelId?: string }
  | { kind: 'fork'; prompt?: string }
  | { kind: 'resume'; sessionRef?: string; prompt?: string };

/** Tells the commands of the composer from messages to the agent; pages and runtime both decide with it. */
export function parsePiSessionSlashCommand(input: string): PiSessionSlashCommand | undefined {
  const text = input.trim();
  if (!text.startsWith('/')) return undefined;
  // A lone slash or a space right after it gives an empty name, which matches no case and ends as
  // undefined.
  const [name, rest] = splitFirstWord(text.slice(1));
  // Only the name ignores case. The rest keeps its own, so /model Kimi K3 passes on Kimi K3 as
  // typed.
  switch (name.toLowerCase()) {
    case 'help':
      return { kind: 'help' };
    case 'new':
    case 'clear':
      // Spreading an empty string adds no key, which keeps the prompt absent.
      return { kind: 'new', ...(rest && { prompt: rest }) };
    case 'sessions':
      return { kind: 'sessions' };
    case 'models':
      // Whatever follows the plural form is ignored, unlike after /model.
      return { kind: 'model' };
    case 'model':
      return { kind: 'model', ...(rest && { modelId: rest }) };
    case 'fork':
      return { kind: 'fork', ...(rest && { prompt: rest }) };
    case 'resume': {
      // From 2  go on, please this takes 2 as the reference and go on, please as the prompt. The
      // reference is not checked here and need not be a number.
      const [sessionRef, prompt] = splitFirstWord(rest);
      return { kind: 'resume', ...(sessionRef && { sessionRef }), ...(prompt && { prompt }) };
    }
    default:
      return undefined;
  }
}

export function conversationCommandHelpMessage(locale: AppLocale = DEFAULT_LOCALE): string {
  return persistedConversationCopy(locale, 'session.commands.help');
}

/** Numbers the conversations as "/resume" counts them. */
export function conversationListMessage(
  conversations: readonly { id: string; title: string }[],
  activeConversationId: string,
  locale: AppLocale = DEFAULT_LOCALE,
): string {
  if (conversations.length === 0) return persistedConversationCopy(locale, 'session.commands.empty');
  const lines = conversations.map(({ id, title }, index) => {
    const name = title.trim() || persistedConversationCopy(locale, 'session.commands.untitled');
    const suffix =
      id === activeConversationId ? persistedConversationCopy(locale, 'session.commands.currentSuffix') : '';
    return `${index + 1}. ${name}${suffix}`;
  });
  return [
    persistedConversationCopy(locale, 'session.commands.listTitle'),
    ...lines,
    // Otherwise it would read on in the last line of the list.
    '',
    persistedConversationCopy(locale, 'session.commands.resumeHint'),
  ].join('\n');
}

function splitFirstWord(text: string): [word: string, rest: string] {
  // Any white space ends the word, a line break included. Without one the whole text is the word;
  // otherwise the rest is trimmed at its ends but keeps its inner line breaks.
  const end = text.search(/\s/);
  return end < 0 ? [text, ''] : [text.slice(0, end), text.slice(end).trim()];
}
