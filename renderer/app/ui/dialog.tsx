import { createContext, type KeyboardEvent, type ReactNode, useContext, useId, useLayoutEffect, useRef } from 'react';
import { useLocale } from '../locale/locale-provider.js';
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

/** Cancels the dialog, or submits it. */
export function DialogFoot({
  submitLabel,
  disabled,
  note,
  isWarning = false,
  isDanger = false,
}: {
  submitLabel: string;
  /** Nothing can be submitted. */
  disabled?: boolean;
  note?: ReactNode;
  /** The safe answer has the focus. */
  isWarning?: boolean;
  /** Something will be lost. */
  isDanger?: boolean;
}): ReactNode {
  const { t } = useLocale();
  const { held, onClose } = useContext(DialogContext);
  const cancel = useRef<HTMLButtonElement>(null);
  useLayoutEffect(() => {
    if (isWarning) cancel.current?.focus({ preventScroll: true });
  }, [isWarning]);
  return (
    <footer className="dialog__foot">
      {note}
      <button
        ref={cancel}
        type="button"
        className={isWarning ? 'btn btn--line' : 'btn'}
        disabled={held}
        onClick={onClose}
      >
        {t('common.cancel')}
      </button>
      <button type="submit" className={isDanger ? 'btn btn--danger' : 'btn btn--solid'} disabled={disabled}>
        {submitLabel}
      </button>
    </footer>
  );
}
