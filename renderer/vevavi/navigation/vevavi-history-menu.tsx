/*
 * Lists history entries as a menu, under a heading that depends on the direction, and hands the
 * chosen one to the caller. Choosing an entry and pressing Escape both go through one step that
 * returns the focus and closes; a press outside closes without moving the focus here. While the
 * phase is closing, the menu is inert and its dismissal is switched off.
 */
import './navigation.css';
import { type ReactNode, useRef } from 'react';
import type { VevaviHistoryEntry } from '../../../shared/contracts/vevavi.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Menu } from '../../app/ui/menu.js';
import { useOutsideDismiss } from '../../app/ui/use-outside-dismiss.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';

/** The changes that can be undone or redone, the next one first. */
export function VevaviHistoryMenu({
  direction,
  entries,
  phase,
  onSelect,
  onClose,
}: {
  direction: VevaviHistoryEntry['direction'];
  entries: VevaviHistoryEntry[];
  phase: PresencePhase;
  onSelect(entry: VevaviHistoryEntry): void;
  onClose(): void;
}): ReactNode {
  const { t, formatDate } = useLocale();
  const menu = useRef<HTMLDivElement>(null);
  const closing = phase === 'closing';
  const leave = () => {
    // The button is the first one inside the surrounding tool element. If none is found, the menu
    // still closes.
    menu.current?.closest('.stage__tool')?.querySelector('button')?.focus({ preventScroll: true });
    onClose();
  };
  useOutsideDismiss(!closing, {
    contains: (target) => menu.current?.contains(target) ?? false,
    onOutsideDismiss: onClose,
    onEscapeDismiss: leave,
    pointerCapture: true,
  });
  const heading = t(direction === 'undo' ? 'vevavi.undoUpTo' : 'vevavi.redoUpTo');
  return (
    <Menu ref={menu} label={heading} className="vevavi-history-menu" inert={closing}>
      <p className="menu__head">{heading}</p>
      {entries.map((entry) => (
        <button
          key={entry.id}
          type="button"
          role="menuitem"
          className="menu__item menu__item--two history-entry"
          data-revision-id={entry.id}
          onClick={() => {
            // The focus is moved before the caller acts on the entry.
            leave();
            onSelect(entry);
          }}
        >
          <span className="cut">
            {entry.reason}
            <small>{formatDate(entry.createdAt)}</small>
          </span>
        </button>
      ))}
    </Menu>
  );
}
