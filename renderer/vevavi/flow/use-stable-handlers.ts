import { useMemo } from 'react';
import { useNewest } from '../../app/ui/use-newest.js';

type AnyHandler = (...parameters: unknown[]) => unknown;

/**
 * Keeps the same functions for good, each calling the handler of the newest render. The graph view is set up anew
 * whenever one of its handlers changes. Handlers that are not given stay absent, and so does all else.
 */
export function useStableHandlers<Handlers extends object>(handlers: Handlers): Handlers {
  const newest = useNewest(handlers);
  const given = Object.entries(handlers)
    .filter(([, handler]) => typeof handler === 'function')
    .map(([name]) => name)
    .join(' ');
  return useMemo(() => {
    const forward = (name: string): AnyHandler => {
      const current = () => newest.current[name as keyof Handlers] as AnyHandler | undefined;
      return (...parameters) => current()?.(...parameters);
    };
    return Object.fromEntries(given.split(' ').map((name) => [name, forward(name)])) as Handlers;
  }, [given, newest]);
}
