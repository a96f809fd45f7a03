import { useState } from 'react';
import type { ListedVevavi } from './vevavi-task-state.js';

/**
 * Keeps the canvases in the order in which the user has first seen them here, because people find them by their place. New
 * ones come first.
 */
export function useHeldOrder(listed: ListedVevavi[]): ListedVevavi[] {
  const [order, setOrder] = useState<readonly string[]>([]);
  const arrived = listed.map(({ vevavi }) => vevavi.id).filter((id) => !order.includes(id));
  const now = arrived.length > 0 ? [...arrived, ...order] : order;
  if (now !== order) setOrder(now);
  return listed.toSorted((one, other) => now.indexOf(one.vevavi.id) - now.indexOf(other.vevavi.id));
}
