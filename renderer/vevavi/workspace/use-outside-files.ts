import { useEffect } from 'react';
import type { VevaviContext } from '../context/vevavi-context.js';
import { showArrivals } from '../navigation/node-navigation.js';

/**
 * The files of a canvas lie in a folder in which other programs work too. Whoever comes back from one of them finds what
 * it did: the runtime looks into the folder with every read.
 */
export function useOutsideFiles(context: VevaviContext): void {
  useEffect(() => {
    const read = () => void showArrivals(context, () => context.refreshSnapshot());
    window.addEventListener('focus', read);
    return () => window.removeEventListener('focus', read);
  }, [context]);
}
