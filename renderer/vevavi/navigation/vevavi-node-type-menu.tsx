import './navigation.css';
import { type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { Icon, type IconName } from '../../app/ui/icon.js';

export type NodeTypeKind = 'text' | 'image' | 'video' | 'audio';

export const nodeTypeMenuEntries: readonly (readonly [kind: NodeTypeKind, label: MessageKey, icon: IconName])[] = [
  ['text', 'node.draftKind.text', 'edit'],
  ['image', 'node.draftKind.image', 'image'],
  ['video', 'node.draftKind.video', 'video'],
  ['audio', 'node.draftKind.audio', 'audio'],
];

/** Asks what the new card is to hold. */
export function VevaviNodeTypeMenu({
  className = '',
  x,
  y,
  heading,
  kinds,
  onSelect,
}: {
  className?: string;
  /** In window pixels; without both, the menu stands where its container puts it. */
  x?: number;
  y?: number;
  heading?: string;
  /** All by default. */
  kinds?: NodeTypeKind[];
  onSelect(kind: NodeTypeKind): void;
}): ReactNode {
  const { t } = useLocale();
  const menu = useRef<HTMLDivElement>(null);
  useEffect(() => {
    menu.current?.querySelector('button')?.focus({ preventScroll: true });
  }, []);
  const placed = x !== undefined && y !== undefined;
  return (
    <div
      ref={menu}
      role="menu"
      tabIndex={-1}
      aria-label={t('nodeType.label')}
      className={`vevavi-node-type-menu menu ${className}`}
      style={placed ? { left: x, top: y } : undefined}
      onClick={(event) => event.stopPropagation()}
      onKeyDown={moveFocus}
    >
      {heading && <p className="menu__head">{heading}</p>}
      {nodeTypeMenuEntries
        .filter(([kind]) => !kinds || kinds.includes(kind))
        .map(([kind, label, icon]) => (
          <button key={kind} type="button" role="menuitem" className="menu__item" onClick={() => onSelect(kind)}>
            <Icon name={icon} />
            {t(label)}
          </button>
        ))}
    </div>
  );
}

function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (!step) return;
  event.preventDefault();
  const entries = [...event.currentTarget.querySelectorAll('button')];
  const current = entries.indexOf(document.activeElement as HTMLButtonElement);
  entries.at((current + step) % entries.length)?.focus();
}
