import { createContext, type KeyboardEvent, type ReactNode, useContext, useId } from 'react';
import { IconButton } from './icon-button.js';
import { submitWithKey } from './submit-with-key.js';
import { dismissOnBackdrop, useEscapeKey } from './use-outside-dismiss.js';
import type { PresencePhase } from './use-presence-transition.js';

const DialogContext = createContext({ headingId: '', held: false, onClose() {} });

/** Lies over the page and is named by its `DialogHead`. Escape and a press beside it close it. */
export function Dialog({
  className = '',
  phase,
  held = false,
  children,
  onClose,
  onSubmit,
  onKeyDown,
}: {
  className?: string;
  phase: PresencePhase;
  /** True while it cannot be closed. */
  held?: boolean;
  children: ReactNode;
  onClose(): void;
  /** Makes it a form. */
  onSubmit?(): void;
  onKeyDown?(event: KeyboardEvent): void;
}): ReactNode {
  const headingId = useId();
  useEscapeKey(onClose, !held && phase !== 'closing');
  const frame = {
    className: `dialog ${className}`,
    role: 'dialog',
    'aria-modal': true,
    'aria-labelledby': headingId,
    onKeyDown,
  };
  return (
    <DialogContext value={{ headingId, held, onClose }}>
      <div className="veil" onPointerDown={(event) => dismissOnBackdrop(event, onClose, !held)}>
        {onSubmit ? (
          <form
            {...frame}
            // What is missing is said in the dialog itself.
            noValidate
            onKeyDown={(event) => {
              onKeyDown?.(event);
              submitWithKey(event);
            }}
            onSubmit={(event) => {
              event.preventDefault();
              onSubmit();
            }}
          >
            {children}
          </form>
        ) : (
          <section {...frame}>{children}</section>
        )}
      </div>
    </DialogContext>
  );
}

export function DialogHead({
  eyebrow,
  heading,
  note,
  closeLabel,
}: {
  eyebrow?: string;
  heading: string;
  note?: string;
  /** The name of the button that closes. Without it there is none: the answers at the foot close the dialog. */
  closeLabel?: string;
}): ReactNode {
  const { headingId, held, onClose } = useContext(DialogContext);
  return (
    <header className="dialog__head">
      {eyebrow && <p className="eyebrow">{eyebrow}</p>}
      <h2 id={headingId}>{heading}</h2>
      {note && <p className="note">{note}</p>}
      {closeLabel && <IconButton icon="close" label={closeLabel} disabled={held} onClick={onClose} />}
    </header>
  );
}
