/*
 * Holds the choices offered for each filter and tells how far a view is narrowed. An undefined
 * value means no condition, both in the choices and in the counting.
 */
import { libraryChoices, type MaterialLibraryOptions } from '../../../shared/contracts/assets.js';
import { mediaKinds } from '../../../shared/files/media-formats.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';

type Filter = 'kind' | 'orientation' | 'usage' | 'sort';

export interface FilterOption<Name extends Filter> {
  /** Where there is none, everything is shown. */
  value: MaterialLibraryOptions[Name];
  label: MessageKey;
}

const all = { value: undefined, label: 'common.all' } as const;

/**
 * Only `sort` goes without `all`, as a view has some order in any case. `as const` keeps each
 * label a literal type that can be checked against the message keys.
 */
export const materialFilterOptions: { readonly [Name in Filter]: readonly FilterOption<Name>[] } = {
  kind: [all, ...mediaKinds.map((value) => ({ value, label: `material.kind.${value}` as const }))],
  orientation: [
    all,
    ...libraryChoices.orientation.map((value) => ({ value, label: `material.orientation.${value}` as const })),
  ],
  usage: [all, ...libraryChoices.usage.map((value) => ({ value, label: `material.usage.${value}` as const }))],
  sort: libraryChoices.sort.map((value) => ({ value, label: `material.sort.${value}` as const })),
};

/** Ends a search. The order stays, as it hides nothing. */
export const noSearch = { query: undefined, kind: undefined, orientation: undefined, usage: undefined } as const;

export function isSearched(view: MaterialLibraryOptions): boolean {
  // An undefined `sort` takes the default 'recent' and so counts nothing: a query with another
  // order counts 2 there, but 1 here.
  return conditionCount({ ...view, sort: undefined }) > 0;
}

/** How many wishes narrow or order the view. */
export function conditionCount({ query, kind, orientation, usage, sort = 'recent' }: MaterialLibraryOptions): number {
  // An empty query is dropped like a missing one.
  return [query, kind, orientation, usage, sort !== 'recent'].filter(Boolean).length;
}
