/*
 * Builds the menu of one opened material from the item and the callbacks it is given. Removal is
 * offered in any case, and saving and taking out of a collection join it when their callback is
 * passed. A choice goes straight to its callback, and nothing is remembered here between renders.
 */
import type { ReactNode } from 'react';
import type { MaterialLibraryItem } from '../../../shared/contracts/assets.js';
import type { Point } from '../../../shared/contracts/foundation.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { OpenedMenu } from '../../app/ui/opened-menu.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';
import type { MenuAction } from '../../app/ui/vevavi-node-context-menu.js';

export interface OpenMaterialMenu {
  item: MaterialLibraryItem;
  place: Point;
}

export function MaterialMenu({
  menu: { item, place },
  phase,
  busy,
  libraryName,
  onTakeFromCollection,
  onSave,
  onRemove,
  onClose,
}: {
  menu: OpenMaterialMenu;
  phase: PresencePhase;
  busy: boolean;
  /** Names the library from which the material is removed. */
  libraryName?: string;
  /** Only where a collection is shown. */
  onTakeFromCollection?(): void;
  /** Only where files can be saved. */
  onSave?(): void;
  onRemove(): void;
  onClose(): void;
}): ReactNode {
  const { t } = useLocale();
  const { name, deletable, downloadable, exportToken } = item;
  // Removal is the starting entry and the others are put before it, so with both optional
  // callbacks the order is take from collection, save, remove, with the divider above the last.
  const actions: MenuAction[] = [
    {
      id: 'remove',
      icon: 'trash',
      label: t('common.delete'),
      hint: deletable ? t('material.removeFromLibrary', { library: libraryName ?? '' }) : t('material.readOnlyLibrary'),
      intent: 'danger',
      dividerBefore: onSave !== undefined || onTakeFromCollection !== undefined,
      disabled: !deletable || busy,
      onSelect: onRemove,
    },
  ];
  if (onSave) {
    // Saving needs the downloadable flag and an export token together. Unlike the other two
    // entries it ignores busy.
    actions.unshift({
      id: 'save',
      icon: 'download',
      label: t('common.saveAs'),
      disabled: !downloadable || !exportToken,
      onSelect: onSave,
    });
  }
  if (onTakeFromCollection) {
    actions.unshift({
      id: 'take-from-collection',
      icon: 'collection',
      label: t('material.removeFromCollection'),
      disabled: busy,
      onSelect: onTakeFromCollection,
    });
  }
  return (
    <OpenedMenu
      title={name}
      label={t('material.moreActionsFor', { name })}
      x={place.x}
      y={place.y}
      phase={phase}
      actions={actions}
      onClose={onClose}
    />
  );
}
