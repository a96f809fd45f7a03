import { type ReactNode, useId, useLayoutEffect, useRef, useState } from 'react';
import { useLocale } from '../locale/locale-provider.js';
import type { MessageKey } from '../locale/message-catalog.js';
import { Icon } from '../ui/icon.js';
import { PresenceLayer } from '../ui/presence-layer.js';
import { dismissOnBackdrop, useEscapeKey } from '../ui/use-outside-dismiss.js';
import { FeedbackFields } from './feedback-fields.js';
import { type UpgradeFeedback, useUpgradeFeedback } from './use-upgrade-feedback.js';

/** A button and the dialog behind it. What was written stays when the dialog closes. */
export function UpgradeFeedbackDialog({ label, failureText }: { label?: string; failureText: string }): ReactNode {
  const { t } = useLocale();
  const [open, setOpen] = useState(false);
  const feedback = useUpgradeFeedback(failureText);
  const close = () => {
    if (feedback.status !== 'submitting') setOpen(false);
  };
  useEscapeKey(close, open);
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
  useLayoutEffect(() => description.current?.focus({ preventScroll: true }), []);
  const sending = feedback.status === 'submitting';
  const status = statusKey(feedback);
  return (
    <form
      className="dialog"
      role="dialog"
      aria-modal="true"
      aria-labelledby={titleId}
      onSubmit={(event) => {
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
      <FeedbackFields
        texts="upgrade.feedback"
        rows={5}
        report={feedback.report}
        disabled={sending}
        descriptionRef={description}
        onEdit={feedback.edit}
      />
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

function statusKey({ status, canSubmit }: UpgradeFeedback): MessageKey | undefined {
  if (status === 'submitting') return undefined;
  if (status !== 'idle') return `upgrade.feedback.${status}`;
  return canSubmit ? undefined : 'upgrade.feedback.selectionRequired';
}
