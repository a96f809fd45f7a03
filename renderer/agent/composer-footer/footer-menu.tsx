/*
 * Draws a button with the current choice as its text and, while `open`, the list passed as
 * children. The open state belongs to the owner: the button and a press outside both report
 * through `onToggle`, and the owner answers with a new `open`.
 */
import { type ReactNode, useRef } from 'react';
import { Icon } from '../../app/ui/icon.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { useContainerOutsideDismiss } from '../../app/ui/use-outside-dismiss.js';
import { useReturnedFocus } from '../../app/ui/use-returned-focus.js';

export interface FooterMenuProps {
  open: boolean;
  locked: boolean;
  onToggle(): void;
}

/** A word in the foot of the composer that opens a list above it. */
export function FooterMenu({
  open,
  locked,
  onToggle,
  name,
  title,
  text,
  children,
}: FooterMenuProps & { name: string; title: string; text: string; children: ReactNode }): ReactNode {
  const container = useRef<HTMLDivElement>(null);
  // `onToggle` flips the state, so it may be wired to outside presses only while the menu is open;
  // otherwise such a press would open it. The container includes the button, which does its own
  // toggling.
  useContainerOutsideDismiss({
    enabled: open,
    containerRef: container,
    onOutsideDismiss: onToggle,
    pointerCapture: true,
  });
  useReturnedFocus(open);
  return (
    <div ref={container} className="footer-menu">
      <button
        type="button"
        className="btn btn--small"
        aria-label={`${name}: ${text}`}
        aria-haspopup="listbox"
        aria-expanded={open}
        disabled={locked}
        title={title}
        onClick={onToggle}
      >
        <span className="cut">{text}</span>
        <Icon name="chevron" className="icon--small icon--down" />
      </button>
      <PresenceLayer value={open || undefined}>{() => children}</PresenceLayer>
    </div>
  );
}
