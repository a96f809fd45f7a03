import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { RemovalDialog } from '../../app/ui/removal-dialog.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';

export function VevaviDeleteDialog({
  title,
  directory,
  phase,
  onCancel,
  onConfirm,
}: {
  title: string;
  directory?: string;
  phase: PresencePhase;
  onCancel(): void;
  onConfirm(deleteFolder: boolean): void;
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
      phase={phase}
      onCancel={onCancel}
      onConfirm={onConfirm}
    />
  );
}
