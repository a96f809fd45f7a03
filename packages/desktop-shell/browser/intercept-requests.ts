import { BrowserGoneError, type DebuggingSession } from './debugging-pipe.js';
import { LargeAnswers } from './large-answers.js';
import type { Events } from './protocol.js';
import type { Browser } from './start-browser.js';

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

/** What the pipe carries in a millisecond or so. */
const PIPE_LIMIT = 256 * 1024;

/**
 * Asks `decide` about every request of every page, frame and worker of the browser. Each waits for its answer, also the first
 * one of a new window: that leaves the time to prepare the window.
 */
export async function interceptRequests(
  { session, ended }: Pick<Browser, 'session' | 'ended'>,
  decide: (request: InterceptedRequest) => Promise<RequestVerdict>,
): Promise<void> {
  const largeAnswers = new LargeAnswers();
  void ended.then(() => largeAnswers.close());
  session.on('Fetch.requestPaused', (paused) => {
    settle({ session, largeAnswers, decide }, paused).catch((error: Error) => {
      // The page gave the request up, or it is gone with the browser.
      if (error instanceof BrowserGoneError || error.message.includes('InterceptionId')) return;
      console.error(`[desktop-shell] ${paused.request.url} was not answered: ${error.message}`);
    });
  });
  await session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
}

interface Interception {
  session: DebuggingSession;
  largeAnswers: LargeAnswers;
  decide(request: InterceptedRequest): Promise<RequestVerdict>;
}

async function settle(
  { session, largeAnswers, decide }: Interception,
  { requestId, request, frameId, resourceType, ...response }: Events['Fetch.requestPaused'],
): Promise<void> {
  const document = resourceType === 'Document';
  // Documents that are passed on pause again at their response, so that a failure becomes known.
  if (response.responseStatusCode !== undefined)
    return void (await session.send('Fetch.continueRequest', { requestId }));

  let verdict: RequestVerdict;
  let body: Uint8Array | undefined;
  let largeAnswerUrl: string | undefined;
  try {
    verdict = await decide({
      url: request.url,
      method: request.method,
      headers: request.headers,
      frameId,
      document,
      ...(response.responseErrorReason ? { failure: response.responseErrorReason } : {}),
    });
    if (verdict instanceof Response) {
      const isLarge = verdict.body && Number(verdict.headers.get('content-length')) > PIPE_LIMIT;
      if (isLarge) largeAnswerUrl = await largeAnswers.offer(verdict);
      else body = new Uint8Array(await verdict.arrayBuffer());
    }
  } catch (error) {
    await session.send('Fetch.failRequest', { requestId, errorReason: 'Failed' });
    throw error;
  }

  if (verdict === 'pass') {
    await session.send('Fetch.continueRequest', { requestId, interceptResponse: document });
  } else if (verdict === 'refuse') {
    await session.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
  } else if (largeAnswerUrl) {
    // The page still sees the address that it has asked for.
    await session.send('Fetch.continueRequest', { requestId, url: largeAnswerUrl });
  } else {
    await session.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: verdict.status,
      responseHeaders: [...verdict.headers].map(([name, value]) => ({ name, value })),
      ...(body?.length ? { body } : {}),
    });
  }
}
