/*
 * Asks for confirmation before a project is deleted although its folder lacks the latest work. The
 * dialog keeps no state and deletes nothing: submitting calls `onConfirm`, closing calls
 * `onCancel`, and the caller does the rest.
 */
import type { ReactNode } from 'react';
import type { ProjectSummary } from '../../../shared/contracts/workspace.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { shownProjectName } from '../../app/locale/sample-names.js';
import { Dialog, DialogFoot, DialogHead } from '../../app/ui/dialog.js';
import { Icon } from '../../app/ui/icon.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';

/** Was not removed, because its folder could not get what was done last. */
export interface IncompleteProject {
  project: ProjectSummary;
  /**
   * Shown to the user as it stands, with no translation here, so it must already be a readable
   * sentence in the right language.
   */
  reason: string;
}

/** Says what will be lost. */
export function IncompleteProjectDialog({
  project,
  reason,
  phase,
  onCancel,
  onConfirm,
}: IncompleteProject & { phase: PresencePhase; onCancel(): void; onConfirm(): void }): ReactNode {
  const { t } = useLocale();
  return (
    <Dialog phase={phase} onClose={onCancel} onSubmit={onConfirm}>
      <DialogHead
        eyebrow={t('projectDelete.eyebrow')}
        heading={t('projectDelete.incompleteHeading', { name: shownProjectName(project.name, t) })}
      />
      <p>{reason}</p>
      <p className="failure" role="alert">
        <Icon name="warning" />
        <span>{t('projectDelete.incompleteLoss')}</span>
      </p>
      <DialogFoot isWarning isDanger submitLabel={t('projectDelete.confirmIncomplete')} />
    </Dialog>
  );
}
