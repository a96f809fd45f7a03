/*
 * Shows a button that opens a dialog in which a bug report is written and sent. The report and its
 * status are held beside the button by `useUpgradeFeedback`, and `ReportDialog` gets them as one
 * object. Edits go from the fields to `feedback.edit`, the form's submit goes to
 * `feedback.submit`, and the status that comes back decides what is locked and which note stands
 * in the foot.
 */
import { type ReactNode, useState } from 'react';
import { useLocale } from '../locale/locale-provider.js';
import type { MessageKey } from '../locale/message-catalog.js';
import { Dialog, DialogFoot, DialogHead } from '../ui/dialog.js';
import { PresenceLayer } from '../ui/presence-layer.js';
import type { PresencePhase } from '../ui/use-presence-transition.js';
import { writeOn } from '../ui/write-on.js';
import { FeedbackFields } from './feedback-fields.js';
import { type UpgradeFeedback, useUpgradeFeedback } from './use-upgrade-feedback.js';

/** A button and the dialog behind it. What was written stays when the dialog closes. */
export function UpgradeFeedbackDialog({ label, failureText }: { label?: string; failureText: string }): ReactNode {
  const { t } = useLocale();
  const [open, setOpen] = useState(false);
  // Called here and not in `ReportDialog`, so that the state lives as long as the button, whatever
  // happens to the contents of the layer.
  const feedback = useUpgradeFeedback(failureText);
  return (
    <>
      <button type="button" className="btn btn--small" aria-haspopup="dialog" onClick={() => setOpen(true)}>
        {label ?? t('upgrade.feedback.toggle')}
      </button>
      <PresenceLayer value={open || undefined} modal>
        {(_open, phase) => <ReportDialog feedback={feedback} phase={phase} onClose={() => setOpen(false)} />}
      </PresenceLayer>
    </>
  );
}

function ReportDialog({
  feedback,
  phase,
  onClose,
}: {
  feedback: UpgradeFeedback;
  phase: PresencePhase;
  onClose(): void;
}): ReactNode {
  const { t } = useLocale();
  const sending = feedback.status === 'submitting';
  const status = statusKey(feedback);
  return (
    <Dialog phase={phase} held={sending} onClose={onClose} onSubmit={() => void feedback.submit()}>
      <DialogHead heading={t('upgrade.feedback.title')} closeLabel={t('common.close')} />
      <FeedbackFields
        texts="upgrade.feedback"
        rows={5}
        report={feedback.report}
        disabled={sending}
        descriptionRef={writeOn}
        onEdit={feedback.edit}
      />
      <DialogFoot
        note={
          <span className="note" role="status">
            {status && t(status)}
          </span>
        }
        submitLabel={t(sending ? 'upgrade.feedback.submitting' : 'upgrade.feedback.submit')}
        disabled={!feedback.canSubmit}
      />
    </Dialog>
  );
}

/**
 * Success and error come before the hint that something is missing. After a description sent
 * without the log, the text is empty and `canSubmit` is false, yet the note still shows the
 * success text until the next edit sets the status back to idle.
 */
function statusKey({ status, canSubmit }: UpgradeFeedback): MessageKey | undefined {
  if (status === 'submitting') return undefined;
  if (status !== 'idle') return `upgrade.feedback.${status}`;
  return canSubmit ? undefined : 'upgrade.feedback.selectionRequired';
}
