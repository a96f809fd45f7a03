import { HtmlRenderError } from './html-render-error.js';

/** The result, unless the signal aborts first. The work itself goes on; whoever began it has to end it. */
export async function abortable<Result>(work: Promise<Result>, signal: AbortSignal): Promise<Result> {
  let onAbort = () => {};
  const aborted = new Promise<never>((_, reject) => {
    onAbort = () => reject(abortError(signal));
    signal.addEventListener('abort', onAbort);
    if (signal.aborted) onAbort();
  });
  try {
    return await Promise.race([aborted, work]);
  } finally {
    signal.removeEventListener('abort', onAbort);
  }
}

export function abortError({ reason }: AbortSignal): Error {
  return reason instanceof Error ? reason : new HtmlRenderError('HTML browser rendering was cancelled');
}
