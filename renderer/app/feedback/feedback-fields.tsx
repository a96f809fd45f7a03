/*
 * Draws the description box and the log checkbox of a feedback report, with the words of whichever
 * message family the caller names. It holds no state: both values come from report, and an edit
 * shows only once the caller has passed a changed report back down.
 */
import type { ReactNode, Ref } from 'react';
import { useLocale } from '../locale/locale-provider.js';
import { TextArea } from '../ui/text-area.js';
import type { FeedbackReport } from './feedback-report.js';

/** The description of a problem, and whether the log goes with it. */
export function FeedbackFields({
  texts,
  rows,
  report,
  disabled,
  descriptionRef,
  onEdit,
}: {
  /** The messages that word the fields. */
  texts: 'settings.feedback' | 'upgrade.feedback';
  rows: number;
  report: FeedbackReport;
  disabled: boolean;
  descriptionRef?: Ref<HTMLTextAreaElement>;
  /**
   * Gets only the field that changed, such as { includeClientLogs: false }, so the caller must
   * merge it over the rest.
   */
  onEdit(change: Partial<FeedbackReport>): void;
}): ReactNode {
  // Keys are put together from texts, so each family needs the same four endings.
  const { t } = useLocale();
  return (
    <>
      <label className="field">
        <span className="field__label">{t(`${texts}.description.label`)}</span>
        <TextArea
          ref={descriptionRef}
          className="input"
          rows={rows}
          maxLength={4_000}
          placeholder={t(`${texts}.description.placeholder`)}
          value={report.description}
          disabled={disabled}
          onChange={(event) => onEdit({ description: event.currentTarget.value })}
        />
      </label>
      <label className="check">
        <input
          type="checkbox"
          checked={report.includeClientLogs}
          disabled={disabled}
          onChange={(event) => onEdit({ includeClientLogs: event.currentTarget.checked })}
        />
        <span>{t(`${texts}.logs.label`)}</span>
        <span className="note">{t(`${texts}.logs.note`)}</span>
      </label>
    </>
  );
}
