import type { FetchFunction } from './network-functions.js';

export interface SilenceLimit {
  ms: number;
  /** The message of the error with which the download ends. */
  message: string;
}

/**
 * Ends a download once its server has sent nothing for so long, and not before: however slow a network is, what keeps arriving
 * will be complete some time.
 */
export function endedBySilence(fetch: FetchFunction, { ms, message }: SilenceLimit): FetchFunction {
  return async (url, options) => {
    const silence = new AbortController();
    const timer = setTimeout(() => silence.abort(new Error(message)), ms).unref();
    const signal = AbortSignal.any([silence.signal, ...(options?.signal ? [options.signal] : [])]);
    const response = await fetch(url, { ...options, signal });
    timer.refresh();
    const { status, statusText, headers, body } = response;
    const watch = new TransformStream<Uint8Array, Uint8Array>({
      transform(chunk, controller) {
        timer.refresh();
        controller.enqueue(chunk);
      },
      flush: () => clearTimeout(timer),
    });
    return new Response(body?.pipeThrough(watch, { signal }), { status, statusText, headers });
  };
}
