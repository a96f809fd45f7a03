/*
 * Answers the runtime's requests through a callback that receives either a result or a short error
 * text. Token requests go to the sign-in broker, render requests to the HTML renderer. A running
 * render keeps its abort controller in a map under its request id, which is how a later cancel
 * request, or the abort of all renders, reaches it.
 */
import { credentialRefusals } from '../../shared/contracts/credential-refusals.js';
import type { RuntimeHostRequest, RuntimeHostResponse } from '../../shared/contracts/runtime-messages.js';
import { messageOf } from '../../shared/values/message-of.js';
import type { AuthBroker } from '../account/auth-broker.js';
import type { HtmlRenderBroker } from '../previews/html-render-broker.js';
import { HtmlRenderError } from '../previews/html-render-error.js';

export interface RuntimeHostServices {
  /** Nothing until sign-in has started. */
  getAuthBroker(): Pick<AuthBroker, 'getAccessCredential'> | undefined;
  htmlRenderBroker: Pick<HtmlRenderBroker, 'render'>;
  apiBaseUrl: string;
  openApiBaseUrl: string;
}

type Answer = (response: RuntimeHostResponse) => void;
type TokenRequest = Extract<RuntimeHostRequest, { kind: 'runtime.host.auth-token' }>;
type RenderRequest = Extract<RuntimeHostRequest, { kind: 'runtime.host.html-render' }>;

const maxErrorLength = 300;

/** What the runtime asks of the host: access tokens, and pictures of HTML pages. */
export class RuntimeHostRequests {
  readonly #services: RuntimeHostServices;
  readonly #renders = new Map<string, AbortController>();

  constructor(services: RuntimeHostServices) {
    this.#services = services;
  }

  /**
   * Returns before the work is done; the answer follows later. A cancel request gets no answer of
   * its own.
   */
  handle(request: RuntimeHostRequest, answer: Answer): void {
    switch (request.kind) {
      case 'runtime.host.cancel':
        // An id that is unknown or already finished is passed over.
        this.#renders.get(request.requestId)?.abort();
        return;
      case 'runtime.host.auth-token':
        void this.#answerToken(request, answer);
        return;
      case 'runtime.host.html-render':
        // A repeated id is ignored while its render runs: a second controller would replace the
        // first, which could then no longer be cancelled.
        if (!this.#renders.has(request.requestId)) void this.#answerRender(request, answer);
    }
  }

  /**
   * Leaves the map alone, since each render removes its own entry when it settles.
   */
  abortAll(): void {
    for (const render of this.#renders.values()) render.abort();
  }

  async #answerToken({ requestId, forceRefresh }: TokenRequest, answer: Answer): Promise<void> {
    const kind = 'runtime.host.auth-token.result';
    const { getAuthBroker, apiBaseUrl, openApiBaseUrl } = this.#services;
    try {
      // Asked for on every request, because sign-in may start between two of them.
      const broker = getAuthBroker();
      if (!broker) throw new Error(credentialRefusals.notStarted);
      // A missing forceRefresh counts as false.
      const credential = await broker.getAccessCredential({ forceRefresh: forceRefresh === true });
      answer({ kind, requestId, ok: true, ...credential, apiBaseUrl, openApiBaseUrl });
    } catch (error) {
      const reason = messageOf(error, credentialRefusals.signInRequired);
      answer({ kind, requestId, ok: false, error: reason.slice(0, maxErrorLength) });
    }
  }

  async #answerRender({ requestId, kind: _, ...page }: RenderRequest, answer: Answer): Promise<void> {
    const kind = 'runtime.host.html-render.result';
    const abort = new AbortController();
    // Runs before the first await, so the next call of handle already finds the id.
    this.#renders.set(requestId, abort);
    try {
      const { signal } = abort;
      const result = await this.#services.htmlRenderBroker.render({ ...page, signal });
      answer({ kind, requestId, ok: true, result });
    } catch (error) {
      answer({ kind, requestId, ok: false, error: renderFailure(error, abort.signal.aborted) });
    } finally {
      this.#renders.delete(requestId);
    }
  }
}

/** The agent reads this text, so only what was written for it may pass; other failures could tell of the host's files. */
function renderFailure(error: unknown, aborted: boolean): string {
  // Timeouts arrive as a DOMException, not as an HtmlRenderError, and their text may pass too.
  const isForAgent =
    error instanceof HtmlRenderError || (error instanceof DOMException && error.name === 'TimeoutError');
  // Comes before the check for cancelling, so a timeout keeps its own text even if the render was
  // also aborted.
  if (isForAgent) return error.message.slice(0, maxErrorLength);
  return aborted ? 'HTML browser rendering was cancelled' : 'HTML browser rendering verification failed';
}
