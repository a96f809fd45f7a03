import { type ReactNode, useRef, useState } from 'react';
import { useOutsideDismiss } from './use-outside-dismiss.js';
import { type ContextMenuProps, VevaviNodeContextMenu } from './vevavi-node-context-menu.js';

/**
 * The menu of an entry in a list. It closes with every choice and gives the focus back to what opened it, so that a
 * dialog which comes next can do the same.
 */
export function OpenedMenu({
  onClose,
  containerClassName,
  actions,
  ...menu
}: Omit<ContextMenuProps, 'autoFocus' | 'onDismiss'> & { containerClassName?: string; onClose(): void }): ReactNode {
  const [opener] = useState(() => document.activeElement);
  const container = useRef<HTMLDivElement>(null);
  const leave = () => {
    onClose();
    if (opener instanceof HTMLElement) opener.focus({ preventScroll: true });
  };
  useOutsideDismiss(menu.phase !== 'closing', {
    // The button of an open menu closes it by itself.
    contains: (target) =>
      container.current?.contains(target) ||
      (target instanceof Element && target.closest('[aria-haspopup="menu"][aria-expanded="true"]') !== null),
    onOutsideDismiss: onClose,
    pointerCapture: true,
  });
  return (
    <div ref={container} className={containerClassName}>
      <VevaviNodeContextMenu
        {...menu}
        actions={actions.map((action) => ({
          ...action,
          onSelect() {
            leave();
            action.onSelect();
          },
        }))}
        autoFocus
        onDismiss={leave}
      />
    </div>
  );
}
