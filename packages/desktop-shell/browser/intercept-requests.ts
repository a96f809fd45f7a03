import { BrowserGoneError, type DebuggingSession } from './debugging-pipe.js';
import type { Events } from './protocol.js';

export interface InterceptedRequest {
  url: string;
  method: string;
  headers: Record<string, string>;
  frameId: string; // of a page's main frame: the page's target id
  document: boolean;
  failure?: string; // the request was passed on and failed for this reason
}

/** An answer of our own; or the request goes its ordinary way; or it fails. */
export type RequestVerdict = Response | 'pass' | 'refuse';

/**
 * Asks `decide` about every request of every page, frame and worker of the browser. Each waits for its answer, also the first
 * one of a new window: that leaves the time to prepare the window.
 */
export async function interceptRequests(
  session: DebuggingSession,
  decide: (request: InterceptedRequest) => Promise<RequestVerdict>,
): Promise<void> {
  session.on('Fetch.requestPaused', (paused) => {
    settle(session, paused, decide).catch((error: Error) => {
      // The page gave the request up, or it is gone with the browser.
      if (error instanceof BrowserGoneError || error.message.includes('InterceptionId')) return;
      console.error(`[desktop-shell] ${paused.request.url} was not answered: ${error.message}`);
    });
  });
  await session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
}

async function settle(
  session: DebuggingSession,
  { requestId, request, frameId, resourceType, ...response }: Events['Fetch.requestPaused'],
  decide: (request: InterceptedRequest) => Promise<RequestVerdict>,
): Promise<void> {
  const document = resourceType === 'Document';
  // Documents that are passed on pause again at their response, so that a failure becomes known.
  if (response.responseStatusCode !== undefined)
    return void (await session.send('Fetch.continueRequest', { requestId }));

  let verdict: RequestVerdict;
  let body: Uint8Array | undefined;
  try {
    verdict = await decide({
      url: request.url,
      method: request.method,
      headers: request.headers,
      frameId,
      document,
      ...(response.responseErrorReason ? { failure: response.responseErrorReason } : {}),
    });
    if (verdict instanceof Response) body = new Uint8Array(await verdict.arrayBuffer());
  } catch (error) {
    await session.send('Fetch.failRequest', { requestId, errorReason: 'Failed' });
    throw error;
  }

  if (verdict === 'pass') {
    await session.send('Fetch.continueRequest', { requestId, interceptResponse: document });
  } else if (verdict === 'refuse') {
    await session.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
  } else {
    await session.sendLarge('Fetch.fulfillRequest', {
      requestId,
      responseCode: verdict.status,
      responseHeaders: [...verdict.headers].map(([name, value]) => ({ name, value })),
      ...(body?.length ? { body } : {}),
    });
  }
}
