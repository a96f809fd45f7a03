/*
 * Fills the shared removal dialog with the words for one project and passes the dialog's state and
 * callbacks through from the caller. Nothing is deleted here: the caller acts on what `onConfirm`
 * reports.
 */
import type { ReactNode } from 'react';
import type { ProjectSummary } from '../../../shared/contracts/workspace.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { shownProjectName } from '../../app/locale/sample-names.js';
import { RemovalDialog, type RemovalDialogProps } from '../../app/ui/removal-dialog.js';
import { hasProjectFolder } from './listed-projects.js';

export function ProjectDeleteDialog({
  project,
  ...dialog
}: Pick<RemovalDialogProps, 'paidResults' | 'phase' | 'onFetchPaid' | 'onCancel' | 'onConfirm'> & {
  project: ProjectSummary;
}): ReactNode {
  const { t } = useLocale();
  // One answer settles both the folder line and the `hasFolder` flag, so the text and the choice
  // on offer cannot disagree.
  const hasFolder = hasProjectFolder(project);
  return (
    <RemovalDialog
      texts={{
        eyebrow: t('projectDelete.eyebrow'),
        heading: t('projectDelete.heading', { name: shownProjectName(project.name, t) }),
        description: t('projectDelete.description'),
        alsoFolder: t('projectDelete.alsoTrashFolder'),
        folder: hasFolder ? t('projectDelete.folder', { path: project.folder?.path }) : t('projectDelete.noFolder'),
        warning: t('projectDelete.warning'),
        confirm: t('projectDelete.confirm'),
        confirmWithFolder: t('projectDelete.confirmWithFolder'),
      }}
      hasFolder={hasFolder}
      {...dialog}
    />
  );
}
