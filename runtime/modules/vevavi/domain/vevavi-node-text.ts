import { cutText } from '../../../../platform/file-names.js';
import type { VevaviNodeData } from '../../../../shared/contracts/vevavi.js';
import { beginsWithTitle, plainWords, readWords } from '../../../../shared/vevavi/written-lines.js';

const longestDerivedTitle = 120;

/** Titles and badges stand on one line. */
export function singleLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}

/** The first line with text, without the marks of Markdown. */
export function titleFromNodeText(text: string): string {
  const firstLine = text
    .split(/\r?\n/)
    .map((line) => line.trim())
    .find((line) => line !== '');
  const line = (firstLine ?? '')
    .slice(0, 10 * longestDerivedTitle)
    .replace(/^(?:>\s*)+/, '')
    .replace(/^#{1,6}\s*/, '')
    .replace(/^[-*+]\s+/, '')
    .replace(/^\d+[.)]\s+/, '');
  const title = singleLine(plainWords(readWords(line))).slice(0, longestDerivedTitle);
  // Half of a character that the cut went through.
  return title.replace(/[\uD800-\uDBFF]$/, '');
}

/** Agents begin the titles of what they write with a capital, and cut long ones. */
function isSameTitle(title: string, derived: string): boolean {
  const [whole, words] = [derived.toLowerCase(), title.toLowerCase()];
  return words === whole || (words.endsWith('…') && whole.startsWith(words.slice(0, -1).trim()));
}

/** Whether the title was taken from the text of the card. */
export function isTitledByText({ title, givenTitle, description }: VevaviNodeData): boolean {
  if (!title) return true;
  const derived = titleFromNodeText(description ?? '');
  // Earlier versions left the marks in.
  return title !== givenTitle && (isSameTitle(title, derived) || titleFromNodeText(title) === derived);
}

/** Whether a title stands above a written card, as above a shot of a film. Mostly its words say it already. */
export function hasTitleAbove({ title, description }: VevaviNodeData): boolean {
  return Boolean(title && description) && !beginsWithTitle(description!, title);
}

/** The title of a card that gets another text. One that was taken from its text follows; any other somebody has given. */
export function titleForNodeText(text: string, data: VevaviNodeData): string {
  return isTitledByText(data) ? titleFromNodeText(text) : data.title;
}

/** Whether a result is called by its prompt. One of several has a number, too. */
export function isTitledByPrompt({ title = '', description = '' }: Partial<VevaviNodeData>): boolean {
  const names = [title, title.replace(/ \d+$/, '')];
  return names.some((name) => name !== '' && isSameTitle(name, titleFromPrompt(description)));
}

/** What the results are called, so that the user finds them again: a line, or what ends with a mark or at least a word. */
export function titleFromPrompt(text: string): string {
  const line = titleFromNodeText(text);
  const [words = cutText(line, 48)] =
    /^.{1,48}$/.exec(line) ?? /^.{12,48}(?=[,.;:!?，。；：！？、])/.exec(line) ?? /^.{1,48}(?=\s)/.exec(line) ?? [];
  return words.replace(/[\s,.;:!?，。；：！？、]+$/, '');
}
