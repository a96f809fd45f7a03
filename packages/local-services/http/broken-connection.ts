import { once } from 'node:events';

/** Thrown where an answer ends before its end. */
export class BrokenConnection extends Error {
  override name = 'BrokenConnection';
}

/** Breaks the connection off, or keeps it open in silence until the client leaves. */
export async function breakOff(fault: 'hang' | 'disconnect', gone: AbortSignal): Promise<never> {
  if (fault === 'hang' && !gone.aborted) await once(gone, 'abort');
  throw new BrokenConnection(fault);
}
