/*
 * Draws the form that confirms a removal, with a tick for removing the folder's files as well. The
 * tick is the only state kept here; the texts, the phase and what follows each answer come from
 * the owner. Submitting hands the choice to onConfirm, and closing calls onCancel. Paid results
 * that are still missing add an alert with a button to fetch them, but do not block the removal.
 */
import { type ReactNode, useState } from 'react';
import { useLocale } from '../locale/locale-provider.js';
import { Dialog, DialogFoot, DialogHead } from './dialog.js';
import { Icon } from './icon.js';
import type { PresencePhase } from './use-presence-transition.js';

export interface RemovalTexts {
  eyebrow: string;
  heading: string;
  description: string;
  alsoFolder: string;
  /** Which folder that is, or why there is none. */
  folder: string;
  /** What happens to the files of the folder. */
  warning: string;
  confirm: string;
  confirmWithFolder: string;
}

export interface RemovalDialogProps {
  texts: RemovalTexts;
  hasFolder?: boolean;
  /** What was paid for there and has not arrived. */
  paidResults?: readonly string[];
  /**
   * Passed straight to Dialog: the owner runs the transition, and this component stays mounted
   * while it leaves.
   */
  phase: PresencePhase;
  /** Gets that instead of removing anything. */
  onFetchPaid(): void;
  onCancel(): void;
  /**
   * Gets false whenever there is no folder, whatever was ticked before.
   */
  onConfirm(withFolder: boolean): void;
}

/** Asks before something leaves the application, and whether its files go too. */
export function RemovalDialog({
  texts,
  hasFolder = true,
  paidResults = [],
  phase,
  onFetchPaid,
  onCancel,
  onConfirm,
}: RemovalDialogProps): ReactNode {
  const { t } = useLocale();
  // Begins unticked, so the files go only if somebody asks for it.
  const [checked, setChecked] = useState(false);
  // The box, the warning, the button's label and the answer all follow this and not the bare tick.
  // If hasFolder turns false after ticking, all four fall back together.
  const withFolder = hasFolder && checked;
  return (
    <Dialog phase={phase} onClose={onCancel} onSubmit={() => onConfirm(withFolder)}>
      <DialogHead eyebrow={texts.eyebrow} heading={texts.heading} />
      <p>{texts.description}</p>
      {paidResults.length > 0 && (
        <div className="failure" role="alert">
          <Icon name="warning" />
          <p>
            {t('directGeneration.leftBehind', {
              results: paidResults.map((result) => `“${result}”`).join(t('approval.listSeparator')),
            })}
          </p>
          <button type="button" className="btn btn--small btn--line" onClick={onFetchPaid}>
            {t('directGeneration.fetchPaid')}
          </button>
        </div>
      )}
      <label className={`check ${hasFolder ? '' : 'is-disabled'}`}>
        <input
          type="checkbox"
          checked={withFolder}
          disabled={!hasFolder}
          onChange={(event) => setChecked(event.currentTarget.checked)}
        />
        <span>{texts.alsoFolder}</span>
        <span className="note">{texts.folder}</span>
      </label>
      {withFolder && (
        <p className="failure" role="alert">
          <Icon name="warning" />
          <span>{texts.warning}</span>
        </p>
      )}
      <DialogFoot isWarning isDanger submitLabel={withFolder ? texts.confirmWithFolder : texts.confirm} />
    </Dialog>
  );
}
