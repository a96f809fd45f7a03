/*
 * Draws the question whether to sign out in spite of a working agent. The cancel button and
 * closing the dialog both lead to onCancel, while submitting leads to onConfirm. The dialog
 * neither signs out nor closes itself; both are left to the handlers of the caller.
 */
import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Dialog, DialogHead } from '../../app/ui/dialog.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';

/** Asks while an agent is at work, which cannot go on without the account. The safe answer has the focus. */
export function SignOutDialog({
  phase,
  onCancel,
  onConfirm,
}: {
  phase: PresencePhase;
  onCancel(): void;
  onConfirm(): void;
}): ReactNode {
  const { t } = useLocale();
  const cancel = useRef<HTMLButtonElement>(null);
  // Runs once, after mounting and before the browser paints, so later renders do not pull the
  // focus back to this button.
  useLayoutEffect(() => cancel.current?.focus({ preventScroll: true }), []);
  return (
    <Dialog phase={phase} onClose={onCancel} onSubmit={onConfirm}>
      <DialogHead eyebrow={t('account.signOut')} heading={t('signOut.agentAtWork')} />
      <p>{t('signOut.pauses')}</p>
      <footer className="dialog__foot">
        <button ref={cancel} type="button" className="btn btn--line" onClick={onCancel}>
          {t('common.cancel')}
        </button>
        <button type="submit" className="btn btn--solid">
          {t('signOut.confirm')}
        </button>
      </footer>
    </Dialog>
  );
}
