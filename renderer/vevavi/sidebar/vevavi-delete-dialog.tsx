/*
 * Fills the general removal dialog with the texts for deleting one Vevavi. The title goes into the
 * heading, and the directory decides whether the folder line names a path or says that there is
 * none. The paid results, the phase and the handlers are passed on unchanged.
 */
import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { RemovalDialog, type RemovalDialogProps } from '../../app/ui/removal-dialog.js';

export function VevaviDeleteDialog({
  title,
  directory,
  ...dialog
}: Pick<RemovalDialogProps, 'paidResults' | 'phase' | 'onFetchPaid' | 'onCancel' | 'onConfirm'> & {
  title: string;
  directory?: string;
}): ReactNode {
  const { t } = useLocale();
  return (
    <RemovalDialog
      texts={{
        eyebrow: t('vevaviDelete.eyebrow'),
        heading: t('vevaviDelete.heading', { title }),
        description: t('vevaviDelete.description'),
        alsoFolder: t('vevaviDelete.alsoDeleteFolder'),
        folder: directory ? t('vevaviDelete.folder', { path: directory }) : t('vevaviDelete.noFolder'),
        warning: t('vevaviDelete.warning'),
        confirm: t('vevaviDelete.confirm'),
        confirmWithFolder: t('vevaviDelete.confirmWithFolder'),
      }}
      {...dialog}
    />
  );
}
