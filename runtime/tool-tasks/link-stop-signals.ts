export interface StopSignals {
  signal: AbortSignal;
  release(): void;
}

/**
 * Fires with the runtime or with the caller, whichever stops first. Callers stop with the runtime too, for reasons of their
 * own; that must not pass for the wish of the user, which would cancel the task for good.
 */
export function linkStopSignals(runtime: AbortSignal, caller: AbortSignal | undefined): StopSignals {
  if (!caller) return { signal: runtime, release: () => {} };
  // `AbortSignal.any` would be shorter, but Node.js 20 forgets such a signal when it collects garbage.
  const link = new AbortController();
  const stop = () => link.abort(runtime.aborted ? runtime.reason : caller.reason);
  if (runtime.aborted || caller.aborted) stop();
  runtime.addEventListener('abort', stop);
  caller.addEventListener('abort', stop);
  return {
    signal: link.signal,
    release() {
      runtime.removeEventListener('abort', stop);
      caller.removeEventListener('abort', stop);
    },
  };
}
