import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { WorkingMark } from '../../app/ui/icon.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviView } from '../context/window-parts.js';
import { goOnWithCards } from '../navigation/node-navigation.js';

/**
 * Brings cards with files onto the canvas and goes on with them, unless the user has gone to another one meanwhile. A film
 * takes a while to copy, and whoever saw nothing of it would bring it in once more.
 */
export async function bringFiles(
  context: VevaviContext,
  bring: () => Promise<{ nodeIds?: string[] } | null | undefined>,
): Promise<void> {
  const { view, snapshot } = context;
  const count = (change: number) => view.update(({ arrivingFiles }) => ({ arrivingFiles: arrivingFiles + change }));
  count(1);
  const brought = await bring().finally(() => count(-1));
  const isThere = context.snapshot?.activeVevaviId === snapshot?.activeVevaviId;
  if (isThere) await goOnWithCards(context, brought?.nodeIds ?? []);
}

export function ArrivingFiles(): ReactNode {
  const { t } = useLocale();
  const isBusy = useVevaviView(({ arrivingFiles }) => arrivingFiles > 0);
  if (!isBusy) return null;
  return (
    <div className="notice stage__notice stage__notice--late" role="status">
      <WorkingMark />
      <p>{t('vevavi.filesArrive')}</p>
    </div>
  );
}
