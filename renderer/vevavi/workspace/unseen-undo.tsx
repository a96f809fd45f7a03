import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviView } from '../context/window-parts.js';

const shownMs = 4_000;

/** Says so when `undo` has taken a step back and the canvas looks as before: what was paid for stays in its card. */
export async function tellUnseenUndo(context: VevaviContext, undo: () => Promise<void>): Promise<void> {
  const { conversation: before, view } = context;
  view.update({ unseenUndo: undefined });
  await undo();
  const { conversation: now } = context;
  const isStep = now?.vevaviId === before?.vevaviId && now?.vevaviHistory !== before?.vevaviHistory;
  if (!isStep || now?.nodes !== before?.nodes || now?.edges !== before?.edges) return;
  tellUnseen(context, 'vevavi.unseenUndo');
}

export function tellUnseen({ view }: VevaviContext, message: MessageKey): void {
  const unseenUndo = { message };
  view.update({ unseenUndo });
  setTimeout(() => view.update((state) => (state.unseenUndo === unseenUndo ? { unseenUndo: undefined } : {})), shownMs);
}

export function UnseenUndo(): ReactNode {
  const { t } = useLocale();
  const message = useVevaviView(({ unseenUndo }) => unseenUndo?.message);
  if (!message) return null;
  return (
    <div className="notice stage__notice" role="status">
      <p>{t(message)}</p>
    </div>
  );
}
