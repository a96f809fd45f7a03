import { cutText } from '../../../platform/file-names.js';
import { cardTitleLength } from '../../../shared/contracts/card-data.js';
import { parseJson } from '../../../shared/values/parse-json.js';
import { isText } from '../../project-folder/outside-values.js';
import type { PortableRestore } from './portable-project-restore.js';

// Values from the rows of a package as the workspace takes them. A package may come from anywhere.

/** Stored JSON with the new ids. Nothing where it is damaged. */
export function remapJson({ remapPortableValue }: PortableRestore, stored: unknown): string | null {
  const value = isText(stored) ? parseJson(stored) : undefined;
  return value === undefined ? null : JSON.stringify(remapPortableValue(value));
}

/** A title that is no longer than those of cards may be: every snapshot carries it. Nothing for what is no text. */
export function shortTitle(value: unknown): string | undefined {
  return isText(value) ? cutText(value, cardTitleLength) : undefined;
}

export function textOrNull(value: unknown): string | null {
  return isText(value) ? value : null;
}

export function positiveIntegerOr1(value: unknown): number {
  return Number.isSafeInteger(value) && (value as number) > 0 ? (value as number) : 1;
}
