/*
 * Lets the user send feedback about a failed start from a dialog. UpgradeFeedbackDialog owns the
 * open flag and the feedback state, and FeedbackForm only draws that state and passes edits and
 * the submit back to it. Escape, the backdrop, the close button and Cancel all go through the same
 * close function, which refuses while a report is being sent.
 */
import { type ReactNode, useId, useLayoutEffect, useRef, useState } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { Icon } from '../../app/ui/icon.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { dismissOnBackdrop, useEscapeKey } from '../../app/ui/use-outside-dismiss.js';
import { type UpgradeFeedback, useUpgradeFeedback } from './use-upgrade-feedback.js';

/** A button and the dialog behind it. What was written stays when the dialog closes. */
export function UpgradeFeedbackDialog({ label, failureText }: { label?: string; failureText: string }): ReactNode {
  const { t } = useLocale();
  const [open, setOpen] = useState(false);
  // Held here and not in the form, so that text and checkbox do not depend on the form being
  // mounted.
  const feedback = useUpgradeFeedback(failureText);
  // Closing in the middle of sending would hide the outcome, which is told only inside the dialog.
  const close = () => {
    if (feedback.status !== 'submitting') setOpen(false);
  };
  useEscapeKey(close, open);
  // A closed dialog is passed as undefined, not false. The backdrop also learns whether the layer
  // is already closing, so that a press during that phase is not taken for another dismissal.
  return (
    <>
      <button type="button" className="btn btn--small" aria-haspopup="dialog" onClick={() => setOpen(true)}>
        {label ?? t('upgrade.feedback.toggle')}
      </button>
      <PresenceLayer value={open || undefined} modal>
        {(_open, phase) => (
          <div className="veil" onPointerDown={(event) => dismissOnBackdrop(event, close, phase !== 'closing')}>
            <FeedbackForm feedback={feedback} onClose={close} />
          </div>
        )}
      </PresenceLayer>
    </>
  );
}

function FeedbackForm({ feedback, onClose }: { feedback: UpgradeFeedback; onClose(): void }): ReactNode {
  const { t } = useLocale();
  const titleId = useId();
  const description = useRef<HTMLTextAreaElement>(null);
  // Focuses the text field once per mount, before the browser paints, and without scrolling the
  // window behind the dialog.
  useLayoutEffect(() => description.current?.focus({ preventScroll: true }), []);
  const sending = feedback.status === 'submitting';
  const status = statusKey(feedback);
  // All inputs are locked while sending. The status element stays in place even when it is empty,
  // because screen readers announce changes to a live region that already exists.
  return (
    <form
      className="dialog"
      role="dialog"
      aria-modal="true"
      aria-labelledby={titleId}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        void feedback.submit();
      }}
    >
      <header className="dialog__head">
        <h2 id={titleId}>{t('upgrade.feedback.title')}</h2>
        <button type="button" className="icon-btn" aria-label={t('common.close')} disabled={sending} onClick={onClose}>
          <Icon name="close" />
        </button>
      </header>
      <label className="field">
        <span className="field__label">{t('upgrade.feedback.description.label')}</span>
        <textarea
          ref={description}
          className="input"
          rows={5}
          maxLength={4_000}
          placeholder={t('upgrade.feedback.description.placeholder')}
          value={feedback.description}
          disabled={sending}
          onChange={(event) => feedback.edit({ description: event.currentTarget.value })}
        />
      </label>
      <label className="check">
        <input
          type="checkbox"
          checked={feedback.includeClientLogs}
          disabled={sending}
          onChange={(event) => feedback.edit({ includeClientLogs: event.currentTarget.checked })}
        />
        <span>{t('upgrade.feedback.logs.label')}</span>
        <span className="note">{t('upgrade.feedback.logs.note')}</span>
      </label>
      <footer className="dialog__foot">
        <span className="note" role="status">
          {status && t(status)}
        </span>
        <button type="button" className="btn" disabled={sending} onClick={onClose}>
          {t('common.cancel')}
        </button>
        <button type="submit" className="btn btn--solid" disabled={!feedback.canSubmit}>
          {t(sending ? 'upgrade.feedback.submitting' : 'upgrade.feedback.submit')}
        </button>
      </footer>
    </form>
  );
}

/**
 * Picks the line beside the buttons. While sending there is none, since the submit button already
 * says so. An idle form that cannot be submitted gives selectionRequired, an idle one that can
 * gives nothing, and any other status becomes part of the key and so needs a message of its own.
 */
function statusKey({ status, canSubmit }: UpgradeFeedback): MessageKey | undefined {
  if (status === 'submitting') return undefined;
  if (status !== 'idle') return `upgrade.feedback.${status}`;
  return canSubmit ? undefined : 'upgrade.feedback.selectionRequired';
}
