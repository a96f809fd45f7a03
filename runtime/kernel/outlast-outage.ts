import { abortableDelay } from './abortable-delay.js';

export interface OutageOptions {
  /** Judges what the work has given, or failed with: may another try bring more? */
  isOutage(outcome: unknown): boolean;
  signal?: AbortSignal | undefined;
  pause?: typeof abortableDelay | undefined;
}

/** Five minutes in all: a changed network, a laptop that wakes up, a service that is started anew. */
const pausesMs = [2_000, 5_000, 10_000, 20_000, ...Array.from({ length: 9 }, () => 30_000)];

/** Repeats work that can be repeated without harm. What its last try brings counts in any case. */
export async function outlastOutage<T>(
  work: () => Promise<T>,
  { isOutage, signal, pause = abortableDelay }: OutageOptions,
): Promise<T> {
  for (const pauseMs of pausesMs) {
    try {
      const outcome = await work();
      if (!isOutage(outcome)) return outcome;
    } catch (error) {
      if (signal?.aborted || !isOutage(error)) throw error;
    }
    await pause(pauseMs, signal);
  }
  return work();
}
