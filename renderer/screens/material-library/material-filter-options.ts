import type { MaterialLibraryOptions } from '../../../shared/contracts/assets.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';

type Filter = 'kind' | 'orientation' | 'usage' | 'sort';

export interface FilterOption<Name extends Filter> {
  /** Where there is none, everything is shown. */
  value: MaterialLibraryOptions[Name];
  label: MessageKey;
}

const all = { value: undefined, label: 'common.all' } as const;

export const materialFilterOptions: { readonly [Name in Filter]: readonly FilterOption<Name>[] } = {
  kind: [
    all,
    { value: 'image', label: 'material.kind.image' },
    { value: 'video', label: 'material.kind.video' },
    { value: 'audio', label: 'material.kind.audio' },
    { value: 'html', label: 'material.kind.html' },
    { value: 'file', label: 'material.kind.file' },
  ],
  orientation: [
    all,
    { value: 'landscape', label: 'material.orientation.landscape' },
    { value: 'portrait', label: 'material.orientation.portrait' },
    { value: 'square', label: 'material.orientation.square' },
  ],
  usage: [all, { value: 'used', label: 'material.usage.used' }, { value: 'unused', label: 'material.usage.unused' }],
  sort: [
    { value: 'recent', label: 'material.sort.recent' },
    { value: 'last_used', label: 'material.sort.lastUsed' },
    { value: 'name', label: 'material.sort.name' },
    { value: 'size', label: 'material.sort.size' },
  ],
};

/** How many wishes narrow or order the view. */
export function conditionCount({ query, kind, orientation, usage, sort = 'recent' }: MaterialLibraryOptions): number {
  return [query, kind, orientation, usage, sort !== 'recent'].filter(Boolean).length;
}
