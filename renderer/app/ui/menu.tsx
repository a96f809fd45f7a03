import { type HTMLAttributes, type ReactNode, type RefObject, useEffect, useRef } from 'react';
import { moveFocus } from './move-focus.js';

/** A list of things to do, each with `role="menuitem"`. The arrows go round it. */
export function Menu({
  ref,
  label,
  className = '',
  takesFocus = true,
  ...attributes
}: HTMLAttributes<HTMLDivElement> & {
  ref?: RefObject<HTMLDivElement | null>;
  label: string;
  /** The first entry that can be chosen has the focus at once. */
  takesFocus?: boolean;
}): ReactNode {
  const own = useRef<HTMLDivElement>(null);
  const menu = ref ?? own;
  useEffect(() => {
    if (takesFocus) menu.current?.querySelector<HTMLElement>('button:not(:disabled)')?.focus({ preventScroll: true });
  }, [menu, takesFocus]);
  return (
    <div
      ref={menu}
      role="menu"
      tabIndex={-1}
      aria-label={label}
      className={`menu ${className}`}
      onKeyDown={moveFocus}
      {...attributes}
    />
  );
}
