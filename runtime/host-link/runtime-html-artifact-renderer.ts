import {
  type HtmlRenderResult,
  isRuntimeHostRequest,
  isRuntimeHostResponse,
} from '../../shared/contracts/runtime-messages.js';
import { HostQuestions } from './host-questions.js';
import type { HostAnswerClient, ParentPort } from './parent-port.js';

const longestErrorText = 300;

/** Lets the host's browser draw HTML artifacts, since this process has none. */
export class RuntimeHtmlArtifactRenderer implements HostAnswerClient {
  readonly #port: ParentPort;
  readonly #questions: HostQuestions<HtmlRenderResult>;

  constructor({ port }: { port: ParentPort }) {
    this.#port = port;
    this.#questions = new HostQuestions(port);
  }

  /** The identities are SHA-256 in hex, `contentHash` that of the bytes. */
  async renderHtml(
    input: { verificationId: string; contentHash: string; html: Uint8Array; asOnCard?: true },
    signal?: AbortSignal,
  ): Promise<HtmlRenderResult> {
    signal?.throwIfAborted();
    const { html } = input;
    const question = { kind: 'runtime.host.html-render', ...input } as const;
    // The host answers nothing else, and the caller would wait for ever.
    if (!isRuntimeHostRequest({ ...question, requestId: crypto.randomUUID() })) {
      throw new Error('HTML browser rendering takes 80 bytes to 48 MiB of HTML and two SHA-256 identities');
    }
    // A copy, because the caller's bytes may change before the message has left.
    const { requestId, answer } = this.#questions.ask({ ...question, html: new Uint8Array(html) });
    const cancel = () => {
      const caller = this.#questions.take(requestId);
      if (!caller) return;
      this.#port.postMessage({ kind: 'runtime.host.cancel', requestId });
      caller.reject(
        signal?.reason instanceof Error ? signal.reason : new Error('HTML browser rendering was cancelled'),
      );
    };
    signal?.addEventListener('abort', cancel, { once: true });
    return answer.finally(() => signal?.removeEventListener('abort', cancel));
  }

  accept(message: unknown): boolean {
    if (!isRuntimeHostResponse(message) || message.kind !== 'runtime.host.html-render.result') return false;
    const caller = this.#questions.take(message.requestId);
    if (message.ok && message.result) caller?.resolve(message.result);
    else caller?.reject(new Error(safeHostError('error' in message ? message.error : undefined)));
    return true;
  }

  close(): void {
    this.#questions.failAll('Agent Runtime closed the HTML browser rendering request');
  }
}

/** The text reaches the model and the page, so it is one short line. */
function safeHostError(error: unknown): string {
  const line = typeof error === 'string' ? error.replace(/[\0-\x1f\x7f]+/g, ' ').trim() : '';
  return line.slice(0, longestErrorText) || 'HTML browser rendering failed';
}
