/*
 * Works out where a menu fits in the window and draws it from a list of actions.
 * `contextMenuPosition` turns the number of items into a size and has `placeInWindow` move the
 * wanted point inwards. The component puts itself at `x` and `y` exactly as given, so a caller
 * corrects the point first. It keeps no state: the phase, the actions and the closing all come
 * from outside.
 */
import type { ReactNode } from 'react';
import type { Point, Size } from '../../../shared/contracts/foundation.js';
import { useLocale } from '../locale/locale-provider.js';
import { Icon, type IconName } from './icon.js';
import { Menu } from './menu.js';
import { moveFocus } from './move-focus.js';
import { systemKeys } from './system-keys.js';
import { type PresencePhase, presenceClassName } from './use-presence-transition.js';

export interface MenuAction {
  id: string;
  icon: IconName;
  label: string;
  /** What it does more exactly, or why it cannot be done. */
  hint?: string;
  /** What must be known before, in sight below the label. */
  note?: string;
  shortcut?: string;
  intent?: 'danger';
  dividerBefore?: boolean;
  disabled?: boolean;
  onSelect(): void;
}

export interface ContextMenuProps {
  title: string;
  x: number;
  y: number;
  actions: MenuAction[];
  label?: string;
  className?: string;
  autoFocus?: boolean;
  /**
   * Counts as `open` when left out, so a menu without transitions need not pass it.
   */
  phase?: PresencePhase;
  onDismiss?(): void;
}

/** The sizes of `.menu` in the style sheet. */
const menuWidth = 188;
/**
 * Added once to the whole height, so it stands for the space above and below the items together.
 */
const menuPadding = 12;
const itemHeight = 36;
const windowMargin = 8;

/** The nearest place at which the whole can be seen; the top left margin when the window is too small for it. */
export function placeInWindow(
  { x, y }: Point,
  { width, height }: Size,
  { windowWidth = window.innerWidth, windowHeight = window.innerHeight } = {},
): Point {
  // The margin is applied last and therefore wins: for a window 150 wide, 150 - 188 - 8 = -46
  // becomes 8. With the two steps swapped the menu would begin outside the window.
  const within = (wanted: number, windowSize: number, size: number) =>
    Math.max(windowMargin, Math.min(wanted, windowSize - size - windowMargin));
  return { x: within(x, windowWidth, width), y: within(y, windowHeight, height) };
}

export function contextMenuPosition({
  itemCount,
  ...place
}: Point & { windowWidth?: number; windowHeight?: number; itemCount: number }): Point {
  // An empty menu is still given the height of one item. `place` is passed twice because it
  // carries both the point and the optional window size; a size left out is read from the window.
  return placeInWindow(place, { width: menuWidth, height: menuPadding + itemHeight * Math.max(1, itemCount) }, place);
}

export function VevaviNodeContextMenu(props: ContextMenuProps): ReactNode {
  const { phase = 'open', autoFocus = false, className = '' } = props;
  const { t } = useLocale();
  // While it fades out the menu is still drawn, but it must not take focus, clicks or a place in
  // the accessibility tree.
  const closing = phase === 'closing';
  return (
    <Menu
      label={props.label ?? t('node.contextMenu', { title: props.title })}
      className={`vevavi-node-context-menu ${className} ${presenceClassName(phase)}`}
      takesFocus={autoFocus && !closing}
      style={{ left: props.x, top: props.y }}
      aria-hidden={closing || undefined}
      inert={closing}
      onContextMenu={(event) => event.preventDefault()}
      onKeyDown={(event) => {
        // Stopping the event keeps the same press from also reaching key listeners on the window.
        // Without `onDismiss`, Escape goes the way of the other keys.
        if (event.key === 'Escape' && props.onDismiss) {
          event.preventDefault();
          event.stopPropagation();
          props.onDismiss();
        } else moveFocus(event);
      }}
    >
      {props.actions.map((action) => (
        <button
          key={action.id}
          type="button"
          role="menuitem"
          data-action-id={action.id}
          className={itemClassName(action)}
          title={action.hint}
          disabled={action.disabled}
          onClick={() => action.onSelect()}
        >
          <Icon name={action.icon} />
          <span className={action.note ? 'menu__noted' : 'cut'}>
            {action.label}
            {action.note && <small>{action.note}</small>}
          </span>
          {action.shortcut && <kbd className="key">{systemKeys(action.shortcut)}</kbd>}
        </button>
      ))}
    </Menu>
  );
}

function itemClassName({ intent, dividerBefore }: MenuAction): string {
  return `menu__item ${intent ? `is-${intent}` : ''} ${dividerBefore ? 'has-divider' : ''}`;
}
