import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { powerAmount, powerDeltaText } from './elapsed-time.js';

/** What something cost, and whether that was the model alone; nothing when it cost nothing that we know of. */
export function PowerSpent({ amount, by }: { amount?: number; by?: 'model' }): ReactNode {
  const { t, locale } = useLocale();
  if (amount === undefined) return null;
  const label = t(by === 'model' ? 'agent.power.modelConsumed' : 'agent.power.consumed', {
    amount: powerAmount(amount, locale),
  });
  return (
    <span className="note" role="img" aria-label={label} title={label}>
      {powerDeltaText(amount, locale)}
    </span>
  );
}
