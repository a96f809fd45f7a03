import { setTimeout as sleep } from 'node:timers/promises';

/** Fails with the reason of the signal, where the library would hide it behind an error of its own. */
export async function abortableDelay(delayMs: number, signal?: AbortSignal): Promise<void> {
  try {
    await sleep(delayMs, undefined, { signal });
  } catch (error) {
    signal?.throwIfAborted();
    throw error;
  }
}
