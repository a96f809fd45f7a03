import { type CSSProperties, type DragEvent, type MouseEvent, memo, type ReactNode } from 'react';
import type { MaterialLibraryItem } from '../../../shared/contracts/assets.js';
import type { Point } from '../../../shared/contracts/foundation.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { textLanguage } from '../../app/locale/text-language.js';
import { formatByteSize } from '../../app/ui/format-byte-size.js';
import { Icon } from '../../app/ui/icon.js';
import type { SheetBox } from './contact-sheet.js';
import { MaterialLibraryPreview } from './material-library-preview.js';

/** What the user does with one material. */
export type MaterialAction =
  | { type: 'select'; extend: boolean }
  | { type: 'open' }
  | { type: 'put' }
  | { type: 'favorite' }
  | { type: 'menu'; place: Point }
  | { type: 'drag'; data: DataTransfer };

export interface MaterialLibraryItemCardProps {
  item: MaterialLibraryItem;
  /** Its place in the page. */
  index: number;
  box: SheetBox;
  selected: boolean;
  adding: boolean;
  busy: boolean;
  menuOpen: boolean;
  /** The same for good, so that a card is drawn again only when something of it has changed. */
  onAct(index: number, action: MaterialAction): void;
}

const menuWidth = 188;

export const MaterialLibraryItemCard = memo(function MaterialLibraryItemCard(
  props: MaterialLibraryItemCardProps,
): ReactNode {
  const { item, index, box, selected, adding, busy, menuOpen, onAct } = props;
  const { name, fileName, totalBytes, favorite, deletable } = item;
  const { t } = useLocale();
  const file = `${fileName} · ${formatByteSize(totalBytes)}`;
  const canBePlaced = item.integrityStatus !== 'offline' && item.shape === 'file';
  const favoriteAction = t(favorite ? 'material.unfavorite' : 'material.favorites');
  const style: CSSProperties & Record<'--picture-height', string> = {
    left: box.left,
    top: box.top,
    width: box.width,
    '--picture-height': `${box.height}px`,
  };
  const open = ({ shiftKey, ctrlKey, metaKey }: MouseEvent) =>
    onAct(index, shiftKey || ctrlKey || metaKey ? { type: 'select', extend: shiftKey } : { type: 'open' });
  const openMenu = ({ currentTarget }: MouseEvent) => {
    const { right, bottom } = currentTarget.getBoundingClientRect();
    onAct(index, { type: 'menu', place: { x: right - menuWidth, y: bottom + 4 } });
  };
  return (
    <li
      className={`material ${selected ? 'is-selected' : ''} ${menuOpen ? 'has-menu' : ''}`}
      style={style}
      data-index={index}
      draggable={canBePlaced}
      onDragStart={(event: DragEvent) => onAct(index, { type: 'drag', data: event.dataTransfer })}
    >
      <button type="button" className="material__open" aria-label={t('material.viewDetail', { name })} onClick={open}>
        <MaterialLibraryPreview item={item} />
        <b className="cut" title={name} lang={textLanguage(name)}>
          {name}
        </b>
        <span className="note cut" title={file}>
          {file}
        </span>
      </button>
      <button
        type="button"
        className="material__select"
        aria-pressed={selected}
        aria-label={t(selected ? 'material.deselect' : 'material.select', { name })}
        onClick={({ shiftKey }) => onAct(index, { type: 'select', extend: shiftKey })}
      >
        <Icon name="check" className="icon--small" />
      </button>
      <span className="material__actions">
        <button
          type="button"
          className="btn btn--small"
          aria-label={t(adding ? 'material.adding' : 'material.putOnVevavi')}
          title={t('material.putOnVevavi')}
          disabled={!canBePlaced || adding}
          onClick={() => onAct(index, { type: 'put' })}
        >
          {/* Below a narrow picture there is room for only one of them. */}
          <Icon name="plus" />
          <span>{t(adding ? 'material.adding' : 'material.putOnVevavi')}</span>
        </button>
        <button
          type="button"
          className="icon-btn icon-btn--small"
          aria-pressed={favorite}
          aria-label={t('material.favoriteAction', { action: favoriteAction, name })}
          title={favoriteAction}
          disabled={!deletable || busy}
          onClick={() => onAct(index, { type: 'favorite' })}
        >
          <Icon name="favorite" />
        </button>
        <button
          type="button"
          className="icon-btn icon-btn--small"
          aria-haspopup="menu"
          aria-expanded={menuOpen}
          aria-label={t('material.moreActions', { name })}
          onClick={openMenu}
        >
          <Icon name="more" />
        </button>
      </span>
    </li>
  );
});
