import type { Page } from 'playwright-core';
import { sanitizePersistedText } from '../kernel/tool-json.js';
import {
  type BrowserInteractiveElement,
  describeInteractiveElements,
  interactiveSelector,
} from './interactive-elements.js';
import { redactedUrl } from './redact-address.js';

/** What the model reads of a page. The order of the members is the order in which it reads them. */
export interface BrowserPageSnapshot {
  url: string;
  urlTruncated: boolean;
  title: string;
  titleTruncated: boolean;
  text: string;
  textTruncated: boolean;
  ariaSnapshot: string;
  ariaSnapshotTruncated: boolean;
  interactiveElements: BrowserInteractiveElement[];
  interactiveElementsTruncated: boolean;
  recentErrors: string[];
  recentErrorsTruncated: boolean;
  outputTruncated: boolean;
}

/** Of all texts together, in characters. */
const snapshotTextBudget = 32_000;
/** What leaves the page at most. Much of it can be blank. */
const mostPageText = 1_000_000;
const longestTitle = 500;
const longestAriaSnapshot = 12_000;
const mostElements = 60;
const reportedErrors = 10;
const timeout = 5_000;
/** How much more of a text is searched for secrets than is shown: what is taken out makes room for what follows. */
const redactionReserve = 4_000;

/** A page that cannot be read, because it has just closed for instance, gives empty texts. */
export async function snapshotPage(
  page: Page,
  recentErrors: readonly string[],
  maxChars = 8_000,
): Promise<BrowserPageSnapshot> {
  const body = page.locator('body');
  const [{ text, passwords }, tree, elements, pageTitle] = await Promise.all([
    body.evaluate(readBody, mostPageText, { timeout }).catch(() => ({ text: '', passwords: [] })),
    body.ariaSnapshot({ depth: 8, timeout }).catch(() => ''),
    page
      .locator(interactiveSelector)
      .evaluateAll(describeInteractiveElements, mostElements)
      .catch(() => ({ elements: [], truncated: false })),
    page.title().catch(() => ''),
  ]);
  const url = redactedUrl(page.url());
  const title = readable(pageTitle, longestTitle);
  const pageText = readable(normalizePageText(text), Math.min(20_000, Math.max(500, Math.floor(maxChars))));
  const ariaSnapshot = readable(withoutPasswords(tree, passwords), longestAriaSnapshot);
  return enforceSnapshotTextBudget({
    url: url.text,
    urlTruncated: url.truncated,
    title: title.text,
    titleTruncated: title.truncated,
    text: pageText.text,
    textTruncated: pageText.truncated,
    ariaSnapshot: ariaSnapshot.text,
    ariaSnapshotTruncated: ariaSnapshot.truncated,
    interactiveElements: elements.elements.map((element) => mapTexts(element, sanitizePersistedText)),
    interactiveElementsTruncated: elements.truncated,
    recentErrors: recentErrors.slice(-reportedErrors).map(sanitizePersistedText),
    recentErrorsTruncated: false,
    outputTruncated: false,
  });
}

/** Gives each text what the ones before it have left. */
export function enforceSnapshotTextBudget(snapshot: BrowserPageSnapshot): BrowserPageSnapshot {
  let remaining = snapshotTextBudget;
  const cut = new Set<keyof BrowserPageSnapshot>();
  const take = (member: keyof BrowserPageSnapshot, text: string): string => {
    const kept = text.slice(0, remaining);
    remaining -= kept.length;
    if (kept.length < text.length) cut.add(member);
    return kept;
  };
  const takeWhileLeft = <T>(member: keyof BrowserPageSnapshot, items: readonly T[], takeItem: (item: T) => T): T[] =>
    items.flatMap((item) => {
      if (remaining > 0) return [takeItem(item)];
      cut.add(member);
      return [];
    });
  // The members are taken in the order in which they stand here.
  return {
    url: take('url', snapshot.url),
    urlTruncated: snapshot.urlTruncated || cut.has('url'),
    title: take('title', snapshot.title),
    titleTruncated: snapshot.titleTruncated || cut.has('title'),
    text: take('text', snapshot.text),
    textTruncated: snapshot.textTruncated || cut.has('text'),
    ariaSnapshot: take('ariaSnapshot', snapshot.ariaSnapshot),
    ariaSnapshotTruncated: snapshot.ariaSnapshotTruncated || cut.has('ariaSnapshot'),
    interactiveElements: takeWhileLeft('interactiveElements', snapshot.interactiveElements, (element) =>
      mapTexts(element, (text) => take('interactiveElements', text)),
    ),
    interactiveElementsTruncated: snapshot.interactiveElementsTruncated || cut.has('interactiveElements'),
    recentErrors: takeWhileLeft('recentErrors', snapshot.recentErrors, (line) => take('recentErrors', line)),
    recentErrorsTruncated: snapshot.recentErrorsTruncated || cut.has('recentErrors'),
    outputTruncated: cut.size > 0 || Object.values(snapshot).includes(true),
  };
}

export function truncate(text: string, maximum: number): { text: string; truncated: boolean } {
  if (text.length <= maximum) return { text, truncated: false };
  return { text: `${text.slice(0, maximum)}\n…[truncated]`, truncated: true };
}

/** Without the blank lines and the blanks at line ends that the layout of a page leaves behind. */
export const normalizePageText = (text: string): string =>
  text
    .replace(/\r/g, '')
    .replace(/(?<![ \t])[ \t]+\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();

/** Runs inside the page. The text is what the user would see; passwords stand in the accessibility tree all the same. */
function readBody(body: HTMLElement, maximum: number): { text: string; passwords: string[] } {
  const fields = body.querySelectorAll<HTMLInputElement>('input[type="password"]');
  const passwords = Array.from(fields, ({ value }) => value).filter(Boolean);
  // biome-ignore lint/performance/useDomNodeTextContent: hidden text is none of the page's.
  return { text: body.innerText.slice(0, maximum), passwords };
}

/** The tree gives the value of a field at the end of its line, in quotation marks where it has special characters. */
function withoutPasswords(tree: string, passwords: readonly string[]): string {
  if (passwords.length === 0) return tree;
  const values = new Set(passwords.flatMap((password) => [password, JSON.stringify(password)]));
  return tree.replace(/^(\s*- textbox\b.*?: )(.*)$/gm, (line, field: string, value: string) =>
    [...values].some((known) => value.endsWith(known)) ? `${field}[redacted]` : line,
  );
}

/** Pages can be huge, so only the part that may be shown is looked through. */
function readable(text: string, maximum: number): { text: string; truncated: boolean } {
  const searched = text.slice(0, maximum + redactionReserve);
  const clean = truncate(sanitizePersistedText(searched), maximum);
  return { text: clean.text, truncated: clean.truncated || searched.length < text.length };
}

const mapTexts = (
  { role, name, tag, type, disabled }: BrowserInteractiveElement,
  map: (text: string) => string,
): BrowserInteractiveElement => ({
  role: map(role),
  name: map(name),
  tag: map(tag),
  ...(type !== undefined && { type: map(type) }),
  disabled,
});
