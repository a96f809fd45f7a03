import { type CSSProperties, type MouseEvent, memo, type ReactNode } from 'react';
import type { MaterialLibraryItem } from '../../../shared/contracts/assets.js';
import type { Point } from '../../../shared/contracts/foundation.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { textLanguage } from '../../app/locale/text-language.js';
import type { Box } from '../../app/ui/box-after-key.js';
import { formatByteSize } from '../../app/ui/format-byte-size.js';
import { Icon } from '../../app/ui/icon.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { MaterialLibraryPreview } from './material-library-preview.js';

/** What the user does with one material. */
export type MaterialAction =
  /** The hand or the keys are on it. */
  | { type: 'reach' }
  | { type: 'select'; extend: boolean }
  | { type: 'open' }
  | { type: 'put' }
  | { type: 'favorite' }
  | { type: 'menu'; place: Point }
  | { type: 'drag'; data: DataTransfer };

export interface MaterialLibraryItemCardProps {
  item: MaterialLibraryItem;
  /** The item's place in the page. */
  index: number;
  box: Box;
  selected: boolean;
  /** The one to which the Tab key leads. The arrow keys go on from there, so that the sheet is one stop among others. */
  inTabOrder: boolean;
  /** The card shows what can be done with it. With all cards doing that, scrolling would be slow. */
  reached: boolean;
  adding: boolean;
  busy: boolean;
  menuOpen: boolean;
  /**
   * Acts on an item. It stays the same function for good, so that a card is drawn again only when something of it has
   * changed.
   */
  onAct(index: number, action: MaterialAction): void;
}

export const MaterialLibraryItemCard = memo(function MaterialLibraryItemCard(
  props: MaterialLibraryItemCardProps,
): ReactNode {
  const { item, index, box, selected, inTabOrder, onAct } = props;
  const tabIndex = inTabOrder ? 0 : -1;
  const { name, fileName, totalBytes } = item;
  const { t } = useLocale();
  const isLost = item.integrityStatus === 'offline';
  const size = formatByteSize(totalBytes);
  const fault = isLost ? t('material.unavailable') : item.isDamaged && t('node.damaged');
  const file = fault || `${fileName} · ${size}`;
  const { title, end, extension } = readName(item);
  const isTitleOfFile = wordsOf(fileName) === wordsOf(`${title}${end}${extension}`);
  const style: CSSProperties & Record<'--picture-height', string> = {
    left: box.left,
    top: box.top,
    width: box.width,
    '--picture-height': `${box.height}px`,
  };
  const reach = () => onAct(index, { type: 'reach' });
  const open = ({ shiftKey, ctrlKey, metaKey }: MouseEvent) =>
    onAct(index, shiftKey || ctrlKey || metaKey ? { type: 'select', extend: shiftKey } : { type: 'open' });
  return (
    <li
      className={`material ${selected ? 'is-selected' : ''} ${isLost ? 'is-lost' : ''}`}
      style={style}
      data-index={index}
      draggable={canBePlaced(item)}
      onDragStart={(event) => onAct(index, { type: 'drag', data: event.dataTransfer })}
      onPointerEnter={reach}
      onFocus={reach}
    >
      <button
        type="button"
        className="material__open artifact-family-open"
        data-family-id={item.assetId}
        aria-label={t('material.viewDetail', { name })}
        title={`${name}\n${file}`}
        tabIndex={tabIndex}
        onClick={open}
      >
        <MaterialLibraryPreview item={item} />
        <b className="material__name" dir="auto" lang={textLanguage(name)}>
          <span className="cut">{title}</span>
          {end && <span>{end}</span>}
        </b>
        <span
          className="material__file note cut"
          data-file={isTitleOfFile && !fault ? `${extension.slice(1).toUpperCase()} · ${size}` : file}
        />
      </button>
      {(props.reached || selected) && (
        <button
          type="button"
          className="material__select"
          aria-pressed={selected}
          aria-label={t(selected ? 'material.deselect' : 'material.select', { name })}
          tabIndex={tabIndex}
          onClick={({ shiftKey }) => onAct(index, { type: 'select', extend: shiftKey })}
        >
          <Icon name="check" className="icon--small" />
        </button>
      )}
      {props.reached && <Actions {...props} />}
    </li>
  );
});

/**
 * The name without its extension, of which the line below tells. Pictures of a series differ in the number at the end
 * alone, so that is never cut off.
 */
function readName({ name, fileName }: MaterialLibraryItem): { title: string; end: string; extension: string } {
  const [extension = ''] = /\.[^.]+$/.exec(fileName) ?? [];
  const isInName = extension && name.length > extension.length && name.endsWith(extension);
  const whole = isInName ? name.slice(0, -extension.length) : name;
  const [end = ''] = /(?<=\S)[\s_-]\d{1,6}$/.exec(whole) ?? [];
  return { title: whole.slice(0, whole.length - end.length), end, extension };
}

/** A file cannot have every mark of its title, such as a colon. */
const wordsOf = (name: string): string => name.normalize('NFKC').replace(/[^\p{L}\p{N}]+/gu, ' ');

const canBePlaced = ({ integrityStatus, shape }: MaterialLibraryItem) =>
  integrityStatus !== 'offline' && shape === 'file';

const menuWidth = 188;
/** A picture of less width leaves no room for words below it. */
const narrowWidth = 168;

function Actions(props: MaterialLibraryItemCardProps): ReactNode {
  const { item, index, box, adding, busy, menuOpen, onAct } = props;
  const tabIndex = props.inTabOrder ? 0 : -1;
  const { name, favorite, deletable } = item;
  const { t } = useLocale();
  const put = t(adding ? 'material.adding' : 'material.putOnVevavi');
  const favoriteAction = t(favorite ? 'material.unfavorite' : 'material.favorites');
  const openMenu = ({ currentTarget }: MouseEvent) => {
    const { right, bottom } = currentTarget.getBoundingClientRect();
    onAct(index, { type: 'menu', place: { x: right - menuWidth, y: bottom + 4 } });
  };
  return (
    <span className="material__actions">
      <button
        type="button"
        className="btn btn--small"
        aria-label={put}
        title={put}
        tabIndex={tabIndex}
        disabled={!canBePlaced(item) || adding}
        onClick={() => onAct(index, { type: 'put' })}
      >
        {box.width < narrowWidth ? <Icon name="plus" /> : put}
      </button>
      <IconButton
        icon="favorite"
        label={t('material.favoriteAction', { action: favoriteAction, name })}
        title={favoriteAction}
        className="icon-btn--small"
        aria-pressed={favorite}
        tabIndex={tabIndex}
        disabled={!deletable || busy}
        onClick={() => onAct(index, { type: 'favorite' })}
      />
      <IconButton
        icon="more"
        label={t('material.moreActions', { name })}
        className="icon-btn--small"
        aria-haspopup="menu"
        tabIndex={tabIndex}
        aria-expanded={menuOpen}
        onClick={openMenu}
      />
    </span>
  );
}
