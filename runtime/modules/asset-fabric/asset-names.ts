import { extname } from 'node:path';

const maxTitleLength = 160;
const maxPathLength = 512;
const maxPathSegments = 20;

/** Controls, and the marks that turn the direction of text: with them a name could pass for another one. */
const hiddenCharacters = /[\u0000-\u001f\u007f-\u009f\u202a-\u202e\u2066-\u2069]/g;

/** The form in which names are stored and compared; `label` opens the message for an empty or overlong one. */
export function normalizedTitle(value: string, label: string): string {
  const title = foldTitle(value);
  if (!title || title.length > maxTitleLength)
    throw new Error(`${label} length must be 1–${maxTitleLength} characters`);
  return title;
}

/** A title that `normalizedTitle` accepts, for names that nobody chose as one. The extension of a file name stays. */
export function fittingTitle(value: string): string {
  const title = foldTitle(value);
  if (title.length <= maxTitleLength) return title;
  const extension = extname(title).length <= maxTitleLength / 2 ? extname(title) : '';
  const stem = title.slice(0, maxTitleLength - extension.length);
  // The cut may have left half of a character.
  return `${stem.replace(/[\ud800-\udbff]$/, '').trimEnd()}${extension}`;
}

function foldTitle(value: string): string {
  return value.normalize('NFC').replace(hiddenCharacters, '').replace(/\s+/g, ' ').trim();
}

/** Where a member lies in a folder asset. It may become a path on any system, so all their rules hold together. */
export function normalizeLogicalPath(value: string | undefined): string {
  const path = (value ?? '').normalize('NFC');
  const segments = path.split('/');
  const isSound =
    path.length <= maxPathLength &&
    segments.length <= maxPathSegments &&
    !path.includes('\\') &&
    path.search(hiddenCharacters) < 0 &&
    segments.every(isSoundSegment);
  if (!isSound) throw new Error('Asset folder logicalPath is invalid');
  return path;
}

/** Refuses `.` and `..` by their last character, and drives and alternate streams by their colon. */
function isSoundSegment(segment: string): boolean {
  return segment !== '' && !/[. ]$/.test(segment) && !segment.includes(':');
}
