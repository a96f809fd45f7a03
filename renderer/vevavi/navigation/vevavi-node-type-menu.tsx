/*
 * Offers the kinds of card that can be made and hands the chosen one to the caller. One exported
 * table holds the kind, message key and icon of each entry, and this menu, the start of an empty
 * canvas and the placing of the context menu all work from it.
 */
import './navigation.css';
import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { Icon, type IconName } from '../../app/ui/icon.js';
import { Menu } from '../../app/ui/menu.js';

export type NodeTypeKind = 'text' | 'image' | 'video' | 'audio';

interface NodeType {
  kind: NodeTypeKind;
  label: MessageKey;
  icon: IconName;
}

/**
 * The order here is the order on screen. A further row shows up in both lists of buttons and
 * raises the count used for placing: four kinds and a heading make 5.
 */
export const nodeTypeMenuEntries: readonly NodeType[] = [
  { kind: 'text', label: 'node.draftKind.text', icon: 'edit' },
  { kind: 'image', label: 'node.draftKind.image', icon: 'image' },
  { kind: 'video', label: 'node.draftKind.video', icon: 'video' },
  { kind: 'audio', label: 'node.draftKind.audio', icon: 'audio' },
];

/** Asks what the new card is to hold. */
export function VevaviNodeTypeMenu({
  className = '',
  x,
  y,
  heading,
  onSelect,
}: {
  className?: string;
  /** The place in window pixels; without both, the menu stands where its container puts it. */
  x?: number;
  y?: number;
  heading?: string;
  onSelect(kind: NodeTypeKind): void;
}): ReactNode {
  const { t } = useLocale();
  // Compared with undefined, because 0 is a valid coordinate at the window's edge.
  const placed = x !== undefined && y !== undefined;
  return (
    <Menu
      label={t('nodeType.label')}
      className={`vevavi-node-type-menu ${className}`}
      style={placed ? { left: x, top: y } : undefined}
      onClick={(event) => event.stopPropagation()}
    >
      {heading && <p className="menu__head">{heading}</p>}
      {nodeTypeMenuEntries.map(({ kind, label, icon }) => (
        <button key={kind} type="button" role="menuitem" className="menu__item" onClick={() => onSelect(kind)}>
          <Icon name={icon} />
          {t(label)}
        </button>
      ))}
    </Menu>
  );
}
