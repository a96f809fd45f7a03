/*
 * Draws the materials selected in the library as a row of chips with picture and title. The
 * selection comes straight from the library state, so nothing is kept here.
 */
import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useMaterialLibraryState } from '../../vevavi/context/window-parts.js';
import { ChipTitle } from '../references/chip-title.js';
import { ReferencePicture } from '../references/reference-picture.js';

/**
 * Limits the chips, not the selection: with 15 selected, 12 are drawn and a last chip reads +3;
 * with exactly 12 there is no such chip.
 */
const mostShown = 12;

/** The materials that the user has selected in the library, which go with the message. */
export function SelectedMaterials(): ReactNode {
  const { t } = useLocale();
  const items = useMaterialLibraryState((state) => state.selectedItems);
  if (items.length === 0) return null;
  return (
    <ul className="composer__references" aria-label={t('material.selectedCount', { count: items.length })}>
      {items.slice(0, mostShown).map(({ scopeId, assetId, versionId, name, kind, previewUrl }) => (
        <li key={`${scopeId}:${assetId}`} className="chip" dir="auto" title={name}>
          <ReferencePicture reference={{ token: versionId, previewUrl, previewKind: kind }} />
          <ChipTitle title={name} />
        </li>
      ))}
      {items.length > mostShown && <li className="chip">+{items.length - mostShown}</li>}
    </ul>
  );
}
