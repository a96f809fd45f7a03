import { sanitizePersistedText } from '../kernel/tool-json.js';
import type { BrowserInteractiveElement, PageReading } from './page-reader.js';
import { redactedUrl } from './redact-address.js';

/** What is known of a page. When all of it is too much, the first members hold over the later ones. */
export interface BrowserPageSnapshot {
  url: string;
  urlTruncated: boolean;
  title: string;
  titleTruncated: boolean;
  /** The text as it can be seen, with the addresses of links and pictures. */
  text: string;
  textTruncated: boolean;
  interactiveElements: BrowserInteractiveElement[];
  interactiveElementsTruncated: boolean;
  recentErrors: string[];
  recentErrorsTruncated: boolean;
  outputTruncated: boolean;
}

/** The most characters of all texts together. */
const snapshotTextBudget = 32_000;
const longestTitle = 500;
const mostElements = 60;
const reportedErrors = 10;
/** How much more of a text is searched for secrets than is shown: what is taken out makes room for what follows. */
const redactionReserve = 4_000;

/** How much text to ask a page for, so that `maxChars` remain. */
export const textToRead = (maxChars: number): number => textLength(maxChars) + redactionReserve;

const textLength = (maxChars: number): number => Math.min(20_000, Math.max(500, Math.floor(maxChars)));

/** Bounds all that a page has told of itself, and takes out secrets. */
export function createSnapshot(page: {
  address: string;
  reading: PageReading;
  recentErrors: readonly string[];
  maxChars: number;
}): BrowserPageSnapshot {
  const { reading, recentErrors } = page;
  const url = redactedUrl(page.address);
  const title = readable(reading.title, longestTitle);
  const text = readable(normalizePageText(reading.text), textLength(page.maxChars));
  return enforceSnapshotTextBudget({
    url: url.text,
    urlTruncated: url.truncated,
    title: title.text,
    titleTruncated: title.truncated,
    text: text.text,
    textTruncated: text.truncated || reading.isTextCut,
    interactiveElements: reading.elements
      .slice(0, mostElements)
      .map((element) => mapTexts(element, (text) => sanitizePersistedText(text.slice(0, longestTitle)))),
    interactiveElementsTruncated: reading.areElementsCut,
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

/** Removes the blank lines and the blanks at line ends that the layout of a page leaves behind. */
export const normalizePageText = (text: string): string =>
  text
    .replace(/\r/g, '')
    .replace(/(?<![ \t])[ \t]+\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();

/** Pages can be huge, so only the part that may be shown is looked through. */
function readable(text: string, maximum: number): { text: string; truncated: boolean } {
  const searched = text.slice(0, maximum + redactionReserve);
  const clean = truncate(sanitizePersistedText(searched), maximum);
  return { text: clean.text, truncated: clean.truncated || searched.length < text.length };
}

const mapTexts = (
  { role, name, tag, type, value, checked, disabled }: BrowserInteractiveElement,
  map: (text: string) => string,
): BrowserInteractiveElement => ({
  role: map(role),
  name: map(name),
  tag: map(tag),
  ...(type !== undefined && { type: map(type) }),
  ...(value !== undefined && { value: map(value) }),
  ...(checked && { checked }),
  disabled,
});
