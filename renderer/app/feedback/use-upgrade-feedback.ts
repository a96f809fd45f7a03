/*
 * Holds one bug report and sends it over the desktop bridge. An edit sets the status back to idle;
 * a submit takes it through submitting to success or error. `canSubmit` is worked out anew at each
 * render from the status and the report, and `submit` checks that same value before it sends.
 */
import { useState } from 'react';
import { ambrelDesktop } from '../bridge/ambrel-desktop.js';
import { reportClientError } from '../errors/report-client-error.js';
import { useLocale } from '../locale/locale-provider.js';
import { blankReport, type FeedbackReport, type FeedbackStatus, isDescription } from './feedback-report.js';

/** There must be something to read: a description, or the log. */
export function canSubmitUpgradeFeedback(
  status: FeedbackStatus,
  description: string,
  includeClientLogs: boolean,
): boolean {
  return status !== 'submitting' && (includeClientLogs || isDescription(description));
}

export interface UpgradeFeedback {
  report: FeedbackReport;
  status: FeedbackStatus;
  canSubmit: boolean;
  edit(change: Partial<FeedbackReport>): void;
  submit(): Promise<void>;
}

/** A bug report that is being written. A log without a description is described by what the window says. */
export function useUpgradeFeedback(failureText: string): UpgradeFeedback {
  const { locale } = useLocale();
  const [report, setReport] = useState(blankReport);
  const [status, setStatus] = useState<FeedbackStatus>('idle');
  const { description, includeClientLogs } = report;
  const canSubmit = canSubmitUpgradeFeedback(status, description, includeClientLogs);
  return {
    report,
    status,
    canSubmit,
    edit(change) {
      setReport({ ...report, ...change });
      setStatus('idle');
    },
    async submit() {
      const desktop = ambrelDesktop();
      if (!desktop || !canSubmit) return;
      const written = description.trim();
      setStatus('submitting');
      try {
        // Words that do not pass `isDescription` are kept behind the failure text. With 'Update
        // failed' and nothing written, the joined 'Update failed ' is trimmed to 'Update failed'.
        await desktop.submitBugFeedback({
          description: isDescription(written) ? written : `${failureText} ${written}`.trim(),
          includeClientLogs,
          locale,
        });
        // Cleared only once the call has succeeded; after a failure the text stays and can be sent
        // again. The choice about the log is kept.
        setReport({ description: '', includeClientLogs });
        setStatus('success');
      } catch (error) {
        reportClientError('renderer.upgrade.feedback-failed', error);
        setStatus('error');
      }
    },
  };
}
