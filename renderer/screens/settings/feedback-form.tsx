/*
 * Lets the user write a report, keeps it as a draft while it is unsent, and hands it to the host.
 * Every edit goes to the draft store as well as to the state, so a form that is mounted again
 * starts from the draft. The status leads from idle through submitting to success or error, and
 * the next edit brings it back to idle.
 */
import { type ReactNode, useState } from 'react';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { keptTexts } from '../../app/bridge/kept-texts.js';
import { reportClientError } from '../../app/errors/report-client-error.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { trackTelemetry } from '../../app/replica/track-telemetry.js';

/**
 * Its type also describes the kept draft, so a change of the fields has to reckon with drafts kept
 * in the former shape.
 */
const blank = { description: '', includeClientLogs: true };
/** Outlives the form, which goes when the user looks at another section, and the window too. */
const unsentKey = 'feedback';

/** The host takes no shorter description. */
const shortestDescription = 2;

/** A report to the makers of the application. What could not be sent stays for another try. */
export function FeedbackForm(): ReactNode {
  const { t, locale } = useLocale();
  // Passed as a function so that the draft is read at mounting and not at every render.
  const [report, setReport] = useState(() => keptTexts.read<typeof blank>(unsentKey) ?? blank);
  const [status, setStatus] = useState<'idle' | 'submitting' | 'success' | 'error'>('idle');
  const sending = status === 'submitting';
  const description = report.description.trim();
  // Spreading counts code points, not UTF-16 units: an emoji of length 2 counts as one and is too
  // short alone, just as " x " is after trimming.
  const canSubmit = !sending && [...description].length >= shortestDescription;

  const edit = (change: Partial<typeof blank>) => {
    const changed = { ...report, ...change };
    keptTexts.keep(unsentKey, changed);
    setReport(changed);
    setStatus('idle');
  };
  const submit = async () => {
    const desktop = ambrelDesktop();
    // Checked here again, because the form's submit event does not depend on this component's
    // button alone.
    if (!desktop || !canSubmit) return;
    const { includeClientLogs } = report;
    const track = (result: 'success' | 'failure') =>
      trackTelemetry('feedback.submit', { result, include_logs: includeClientLogs });
    setStatus('submitting');
    try {
      await desktop.submitBugFeedback({ description, includeClientLogs, locale });
      // The draft goes only after the host has taken the report; a rejected call skips these lines
      // and leaves both draft and fields as they were.
      keptTexts.forget(unsentKey);
      // Set directly and not through edit, which would keep the blank report as a new draft.
      setReport(blank);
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
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load a page.
        event.preventDefault();
        void submit();
      }}
    >
      <label className="field">
        <span className="field__label">{t('settings.feedback.description.label')}</span>
        <textarea
          className="input"
          rows={8}
          maxLength={4_000}
          placeholder={t('settings.feedback.description.placeholder')}
          value={report.description}
          disabled={sending}
          onChange={(event) => edit({ description: event.currentTarget.value })}
        />
      </label>
      <label className="check">
        <input
          type="checkbox"
          checked={report.includeClientLogs}
          disabled={sending}
          onChange={(event) => edit({ includeClientLogs: event.currentTarget.checked })}
        />
        <span>{t('settings.feedback.logs.label')}</span>
        <span className="note">{t('settings.feedback.logs.note')}</span>
      </label>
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
