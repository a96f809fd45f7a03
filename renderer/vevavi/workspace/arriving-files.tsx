import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { WorkingMark } from '../../app/ui/icon.js';
import type { VevaviViewStore } from '../context/vevavi-view.js';
import { useVevaviView } from '../context/window-parts.js';

/** A film takes a while to copy. Whoever saw nothing of it would bring it in once more. */
export async function whileFilesArrive<Answer>(view: VevaviViewStore, work: () => Promise<Answer>): Promise<Answer> {
  const count = (change: number) => view.update(({ arrivingFiles }) => ({ arrivingFiles: arrivingFiles + change }));
  count(1);
  try {
    return await work();
  } finally {
    count(-1);
  }
}

export function ArrivingFiles(): ReactNode {
  const { t } = useLocale();
  const isBusy = useVevaviView(({ arrivingFiles }) => arrivingFiles > 0);
  if (!isBusy) return null;
  return (
    <div className="notice stage__arriving" role="status">
      <WorkingMark />
      <p>{t('vevavi.filesArrive')}</p>
    </div>
  );
}
