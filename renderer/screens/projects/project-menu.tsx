/*
 * Draws the button that opens a project's menu, and the menu itself while it is shown. Whether the
 * menu is open belongs to the caller: a press on the button or a close of the menu only asks
 * through `onOpenChange`. The entries are built anew on each render from the given actions, and an
 * optional action that is absent leaves its entry out.
 */
import { type ReactNode, useEffect, useRef } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { OpenedMenu } from '../../app/ui/opened-menu.js';
import { usePresenceTransition } from '../../app/ui/use-presence-transition.js';
import type { MenuAction } from '../../app/ui/vevavi-node-context-menu.js';

export interface ProjectMenuActions {
  open(): void;
  rename(): void;
  /** Shows the folder of a project that has one. */
  revealFolder?(): void;
  chooseCover(): void;
  /** Removes the cover of a project that has one. */
  removeCover?(): void;
  delete(): void;
}

/** The button on a tile and the menu behind it. */
export function ProjectMenu({
  projectName,
  open,
  inTabOrder,
  actions,
  onOpenChange,
}: {
  projectName: string;
  open: boolean;
  inTabOrder: boolean;
  actions: ProjectMenuActions;
  onOpenChange(open: boolean): void;
}): ReactNode {
  const { t } = useLocale();
  // False becomes undefined because the transition takes a missing value as nothing to show.
  // Rendering follows `shown` and not `open`, and `phase` tells the menu which part of the
  // transition it is in.
  const { value: shown, phase } = usePresenceTransition(open || undefined);
  const button = useRef<HTMLButtonElement>(null);
  // The menu is found as the element right after the button, so nothing may be rendered between
  // the two. `nearest` leaves the page where it is when the menu is already in view.
  useEffect(() => {
    // The menu of a tile in the last row may reach below the window.
    if (open) button.current?.nextElementSibling?.scrollIntoView({ block: 'nearest' });
  }, [open]);

  const { revealFolder, chooseCover, removeCover } = actions;
  // Order here is order on screen. `removeCover` also tells whether a cover exists: with it the
  // cover entry reads as a change and a removal entry follows, without it the entry reads as
  // setting one.
  const items: MenuAction[] = [
    { id: 'open', icon: 'expand', label: t('common.open'), onSelect: actions.open },
    { id: 'rename', icon: 'edit', label: t('common.rename'), onSelect: actions.rename },
    ...(revealFolder
      ? [
          {
            id: 'reveal',
            icon: 'file',
            label: t('projects.menu.revealFolder'),
            note: t('projects.menu.folderHolds'),
            onSelect: revealFolder,
          } as const,
        ]
      : []),
    {
      id: 'cover',
      icon: 'image',
      label: t(removeCover ? 'projects.menu.changeCover' : 'projects.menu.setCover'),
      onSelect: chooseCover,
    },
    ...(removeCover
      ? [{ id: 'remove-cover', icon: 'close', label: t('projects.menu.removeCover'), onSelect: removeCover } as const]
      : []),
    {
      id: 'delete',
      icon: 'trash',
      label: t('projects.menu.delete'),
      intent: 'danger',
      dividerBefore: true,
      onSelect: actions.delete,
    },
  ];
  const label = t('sidebar.projectMenuFor', { project: projectName });
  return (
    <>
      <IconButton
        icon="more"
        label={label}
        className="icon-btn--small project__more"
        ref={button}
        tabIndex={inTabOrder ? 0 : -1}
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={() => onOpenChange(!open)}
      />
      {shown && (
        <OpenedMenu
          title={projectName}
          label={label}
          containerClassName="project__menu"
          x={0}
          y={0}
          phase={phase}
          actions={items}
          onClose={() => onOpenChange(false)}
        />
      )}
    </>
  );
}
