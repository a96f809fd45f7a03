import { cutText, foldWhiteSpace } from '../../../platform/file-names.js';

/** A name or title as it is stored: one that is too long is cut. Empty when there is nothing to read in it. */
export function catalogName(text: string, length = 80): string {
  return cutText(foldWhiteSpace(text), length);
}

/** Checks a name that the user typed for a new project, which is refused rather than changed. */
export function requireProjectName(text: string): string {
  const name = foldWhiteSpace(text);
  if (name.length < 1 || name.length > 80) throw new Error('Project name must contain 1 to 80 characters');
  return name;
}
