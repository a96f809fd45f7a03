/*
 * Draws one canvas of the sidebar as a button that opens it, marked with the state of its tasks,
 * and a second button for its menu. The row keeps no state: the parent says whether it is active,
 * hidden or has its menu open, and the row reports what the user does. It works out where the menu
 * should stand, but the parent draws it.
 */
import type { MouseEvent, ReactNode } from 'react';
import type { Point } from '../../../shared/contracts/foundation.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { textLanguage } from '../../app/locale/text-language.js';
import { Icon, WorkingMark } from '../../app/ui/icon.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { vevaviMenuSize } from './vevavi-menu.js';
import type { ListedVevavi, VevaviTaskState } from './vevavi-task-state.js';

/**
 * The keys of the texts that follow the title in the name of the row. An idle canvas has none, and
 * its name is the title alone.
 */
const stateTexts = {
  waiting: 'node.status.waitingApproval',
  paused: 'workspace.sessionPaused',
  running: 'workspace.sessionWorking',
  completed: 'workspace.sessionUnread',
  idle: undefined,
} as const;

export function VevaviRow({
  listed: { state },
  title,
  active,
  hidden,
  menuOpen,
  onSelect,
  onRename,
  onOpenMenu,
  onCloseMenu,
}: {
  listed: ListedVevavi;
  /** The title as the reader knows the canvas. */
  title: string;
  active: boolean;
  /** The row is hidden while the canvas is being renamed. */
  hidden: boolean;
  menuOpen: boolean;
  onSelect(): void;
  /**
   * Called on a double click, when onSelect has already been called for the single clicks in it.
   */
  onRename(): void;
  onOpenMenu(place: Point): void;
  onCloseMenu(): void;
}): ReactNode {
  const { t } = useLocale();
  const stateKey = stateTexts[state];
  const stateText = stateKey && t(stateKey);

  const toggleMenu = (event: MouseEvent<HTMLElement>) => {
    // The right edge of the menu is to meet that of the button. For a button that ends at 240 and
    // 100, the menu, 148 wide, is wanted at x 92 and y 104.
    const { right, bottom } = event.currentTarget.getBoundingClientRect();
    if (menuOpen) onCloseMenu();
    else onOpenMenu({ x: right - vevaviMenuSize.width, y: bottom + 4 });
  };
  const name = stateText ? t('workspace.vevaviWithState', { title, state: stateText }) : title;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the menu is also behind the button.
    <div
      className={`vevavi-row ${active ? 'is-active' : ''}`}
      hidden={hidden}
      onContextMenu={(event) => {
        // Keeps the menu of the browser away. Unlike the button, a right click does not close an
        // open menu but asks for it at the new place.
        event.preventDefault();
        onOpenMenu({ x: event.clientX, y: event.clientY });
      }}
    >
      <button
        type="button"
        className="row vevavi-row__open"
        aria-current={active ? 'page' : undefined}
        aria-label={name}
        title={name}
        onClick={onSelect}
        onDoubleClick={onRename}
      >
        <StateMark state={state} />
        <span className="cut" lang={textLanguage(title)}>
          {title}
        </span>
      </button>
      <IconButton
        icon="more"
        label={t('workspace.manageVevavi', { title })}
        className="icon-btn--small"
        aria-haspopup="menu"
        aria-expanded={menuOpen}
        onClick={toggleMenu}
      />
    </div>
  );
}

/**
 * Waiting and paused share one mark and differ only in the name of the row. A new state needs a
 * case here and an entry in stateTexts.
 */
function StateMark({ state }: { state: VevaviTaskState }): ReactNode {
  switch (state) {
    case 'waiting':
    case 'paused':
      return <Icon name="harness" className="icon--waiting" />;
    case 'running':
      return <WorkingMark />;
    case 'completed':
      return <span className="dot" />;
    case 'idle':
      return <Icon name="vevavi" />;
  }
}
