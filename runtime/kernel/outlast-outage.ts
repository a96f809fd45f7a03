import { abortableDelay } from './abortable-delay.js';

export interface OutageOptions {
  /** Judges what the work has given, or failed with, after so many tries before: may another one bring more? */
  isOutage(outcome: unknown, triesBefore: number): boolean;
  signal?: AbortSignal | undefined;
  pause?: typeof abortableDelay | undefined;
}

/** Five minutes in all: a changed network, a laptop that wakes up, a service that is started anew. */
const pausesMs = [2_000, 5_000, 10_000, 20_000, ...Array.from({ length: 9 }, () => 30_000)];

/**
 * The machines of a service copy to one another what is new. So one that knows nothing of it is asked again, for some forty
 * seconds, before anybody believes it.
 */
export const maybeBehind = (triesBefore: number): boolean => triesBefore < 4;

/** Repeats work that can be repeated without harm. What its last try brings counts in any case. */
export async function outlastOutage<T>(
  work: () => Promise<T>,
  { isOutage, signal, pause = abortableDelay }: OutageOptions,
): Promise<T> {
  for (const [triesBefore, pauseMs] of pausesMs.entries()) {
    try {
      const outcome = await work();
      if (!isOutage(outcome, triesBefore)) return outcome;
    } catch (error) {
      if (signal?.aborted || !isOutage(error, triesBefore)) throw error;
    }
    await pause(pauseMs, signal);
  }
  return work();
}
