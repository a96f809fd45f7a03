/*
 * Lets the user write a report in the settings and sends it through the desktop bridge. Each edit
 * goes to the kept texts as well as to the state, so a form that is mounted again starts from what
 * was written. Sending locks the fields; success empties both places, while a failure leaves them
 * alone and is logged.
 */
import { type ReactNode, useState } from 'react';
import { ambrelDesktop } from '../bridge/ambrel-desktop.js';
import { keptTexts } from '../bridge/kept-texts.js';
import { reportClientError } from '../errors/report-client-error.js';
import { useLocale } from '../locale/locale-provider.js';
import { trackTelemetry } from '../replica/track-telemetry.js';
import { submitWithKey } from '../ui/submit-with-key.js';
import { FeedbackFields } from './feedback-fields.js';
import { blankReport, type FeedbackReport, type FeedbackStatus, isDescription } from './feedback-report.js';

/** Outlives the form, which goes when the user looks at another section, and the window too. */
const unsentKey = 'feedback';

/** A report to the makers of the application. What could not be sent stays for another try. */
export function FeedbackForm(): ReactNode {
  const { t, locale } = useLocale();
  // The kept report is read on the first render only; later the state leads.
  const [report, setReport] = useState(() => keptTexts.read<FeedbackReport>(unsentKey) ?? blankReport);
  const [status, setStatus] = useState<FeedbackStatus>('idle');
  const sending = status === 'submitting';
  // Spaces do not count: ' a ' is one character and too short, 'ok' is enough.
  const canSubmit = !sending && isDescription(report.description);

  const edit = (change: Partial<FeedbackReport>) => {
    const changed = { ...report, ...change };
    keptTexts.keep(unsentKey, changed);
    setReport(changed);
    // The first edit after an answer takes its message away.
    setStatus('idle');
  };
  const submit = async () => {
    const desktop = ambrelDesktop();
    // Checked again here, since a submit event does not need a click on the button.
    if (!desktop || !canSubmit) return;
    const { description, includeClientLogs } = report;
    const track = (result: 'success' | 'failure') =>
      trackTelemetry('feedback.submit', { result, include_logs: includeClientLogs });
    setStatus('submitting');
    try {
      // Trimmed only for sending, so after a failure the box still shows what was typed.
      await desktop.submitBugFeedback({ description: description.trim(), includeClientLogs, locale });
      // Must wait for the answer: forgotten any earlier, a failed report would be lost.
      keptTexts.forget(unsentKey);
      setReport(blankReport);
      setStatus('success');
      track('success');
    } catch (error) {
      reportClientError('renderer.settings.feedback-failed', error);
      setStatus('error');
      track('failure');
    }
  };

  return (
    <form
      className="settings__feedback"
      onKeyDown={submitWithKey}
      onSubmit={(event) => {
        event.preventDefault();
        // The promise can be dropped because submit catches a failed sending itself.
        void submit();
      }}
    >
      <FeedbackFields texts="settings.feedback" rows={8} report={report} disabled={sending} onEdit={edit} />
      <footer>
        <button type="submit" className="btn btn--solid" disabled={!canSubmit}>
          {t(sending ? 'settings.feedback.submitting' : 'settings.feedback.submit')}
        </button>
        <span role={status === 'error' ? 'alert' : 'status'}>
          {(status === 'success' || status === 'error') && t(`settings.feedback.${status}`)}
        </span>
      </footer>
    </form>
  );
}
