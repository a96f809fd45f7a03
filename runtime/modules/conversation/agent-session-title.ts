import { persistedWorkspaceCopy } from '../../../shared/copy/persisted-workspace-copy.js';

// In its first answer the agent proposes a title for the conversation, inside a comment that nobody is shown.
const titleComment = /<!--\s*AMBREL_SESSION_TITLE\s*:([\s\S]*?)-->/gi;
/** A comment whose end is still to come; whole ones are gone when we look for it. */
const unfinishedTitleComment = /<!--\s*AMBREL_SESSION_TITLE\s*(?::[\s\S]*)?$/i;

export function parseAgentSessionTitleResponse(text: string | undefined): { answer: string; title?: string } {
  const proposal = [...(text ?? '').matchAll(titleComment)].at(-1)?.[1];
  const title = normalizeAgentGeneratedSessionTitle(proposal);
  return { answer: agentResponseWithoutSessionTitle(text), ...(title !== undefined && { title }) };
}

export function agentResponseWithoutSessionTitle(text: string | undefined): string {
  return (text ?? '').replace(titleComment, '').replace(unfinishedTitleComment, '').trim();
}

const leadingMarkup = /^[`*_#"'“”‘’《》【】[\]]+/;
/** Looking behind lets a match start only where a run does; otherwise a long run would take quadratic time. */
const trailingPunctuation = /(?<![\p{P}\p{S}])[\p{P}\p{S}]+$/u;

/** Nothing when no title is left in it. */
export function normalizeAgentGeneratedSessionTitle(title: string | undefined): string | undefined {
  const text = (title ?? '')
    .replace(/[\u0000-\u001f\u007f]+/g, ' ')
    .replace(/[<>]/g, '')
    .replace(/\s+/g, ' ')
    .trim()
    .replace(leadingMarkup, '')
    .replace(trailingPunctuation, '')
    .trim();
  return cutToDisplay(text) || undefined;
}

const wideScripts = '\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Hangul}';
const wideCharacter = new RegExp(`[${wideScripts}]`, 'u');
const spaceBetweenWideCharacters = new RegExp(`(?<=[${wideScripts}])\\s+(?=[${wideScripts}])`, 'gu');

const lastWord = new RegExp(`\\s+[^\\s${wideScripts}]+$`, 'u');

const maximumCharacters = 40;
/** One for a Latin letter, two for a character that is twice as wide. */
const maximumWidth = 48;

function cutToDisplay(text: string): string {
  let [title, characters, width] = ['', 0, 0];
  for (const character of text) {
    characters += 1;
    width += wideCharacter.test(character) ? 2 : 1;
    if (characters > maximumCharacters || width > maximumWidth) return withoutCutWord(title, character);
    title += character;
  }
  return title.trim();
}

/** "Make a spot for this tea. T" would read as a mistake. */
function withoutCutWord(title: string, next: string): string {
  const isCut = /\S/.test(next) && !wideCharacter.test(next);
  return (isCut ? title.replace(lastWord, '') : title).replace(trailingPunctuation, '').trim();
}

/** The title until the agent proposes one: the beginning of the user's first prompt. */
export function provisionalSessionTitle(
  userPrompt: string,
  fallbackTitle: string = persistedWorkspaceCopy('en-US', 'session.newConversation'),
): string {
  const firstLine = userPrompt
    .replace(/^\s*\/skill:\S+\s*/, '')
    .replace(/\[\^\d+\]/g, '')
    // The name of a card, in which dots stand for blanks.
    .replace(/@[^\s\u2063]+\u2063/g, (mention) => mention.replaceAll('·', ' '))
    .replace(/[\u2063\u200b-\u200d\ufeff]/g, '')
    .replace(/@(?=\S)/g, '')
    .split(/[\r\n]+/)
    .find((line) => line.trim() !== '');
  const firstSentence = firstLine?.trim().split(/[。！？!?；;]/, 1)[0];
  return normalizeAgentGeneratedSessionTitle(firstSentence?.replace(spaceBetweenWideCharacters, '')) ?? fallbackTitle;
}
