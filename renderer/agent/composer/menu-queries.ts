import { parsePiSessionSlashCommand } from '../../../shared/agents/session-slash-commands.js';
import { activeSkillToken, mentionEnd } from '../references/composer-reference.js';

// Chinese input methods write other signs with the same keys: "＠", and "／" or "、".
const mention = new RegExp(`(?:^|[^A-Za-z0-9])[@＠]([^\\s@＠${mentionEnd}]*)$`);
const slash = /(?:(?:^|\s)[/／]|^、)(\S*)$/;

/** What follows the "@" before the caret. The one in an e-mail address opens no menu. */
export function mentionQuery(textBeforeCaret: string): string | undefined {
  return mention.exec(textBeforeCaret)?.[1];
}

/** What follows a "/" at the end of the text; a message asks for one skill only. */
export function slashQuery(text: string): string | undefined {
  return activeSkillToken(text) ? undefined : slash.exec(text)?.[1];
}

/** The text with the typed "/" word replaced by what was chosen for it. */
export function withSlashChoice(text: string, input: string): string {
  const before = text.replace(/(?:\s*[/／]|^、)\S*$/, '');
  return before ? `${before} ${input}` : input;
}

/** A message that begins with a command or a skill, however its "/" was written. */
export function withPlainSlash(text: string): string {
  const plain = text.replace(/^[／、]/, '/');
  return parsePiSessionSlashCommand(plain) || activeSkillToken(plain) ? plain : text;
}
