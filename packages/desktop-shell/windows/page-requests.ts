import type { InterceptedRequest, RequestVerdict } from '../browser/intercept-requests.js';
import type { ResourceSchemes } from '../shell-schemes.js';
import type { ApplicationPage } from './application-page.js';
import type { LargeMessages } from './large-messages.js';
import { FILE_PAGES_ORIGIN, PageFiles, pageSecurityPolicy } from './page-files.js';

/** Decides about every request in the application's browser. What the application does not serve itself does not load. */
export class PageRequests {
  readonly files: PageFiles;
  readonly #schemes: ResourceSchemes;
  readonly #largeMessages: LargeMessages;
  readonly #servers = new Set<string>();

  constructor(applicationRoot: string, schemes: ResourceSchemes, largeMessages: LargeMessages) {
    this.files = new PageFiles(applicationRoot, () =>
      pageSecurityPolicy(schemes.origins('show'), schemes.origins('fetch')),
    );
    this.#schemes = schemes;
    this.#largeMessages = largeMessages;
  }

  /** Pages may load everything from the server of an address that the application itself opened. */
  admitServer(address: string): void {
    this.#servers.add(new URL(address).origin);
  }

  async decide(
    request: InterceptedRequest,
    tab: { owner: { page: ApplicationPage }; prepared: Promise<unknown> } | undefined,
  ): Promise<RequestVerdict> {
    if (!tab || !request.document) return (await this.#answer(request)) ?? new Response('Not Found', { status: 404 });

    // The frame that asks is a window's main frame, so this is a navigation.
    await tab.prepared;
    const { page } = tab.owner;
    const isExpected = page.isExpected(request.url);
    if (!isExpected && !page.allowsNavigation(request.url)) return stay();
    const answer = request.failure ? undefined : await this.#answer(request);
    if (answer && answer !== 'refuse') return answer;
    if (!isExpected) return stay();
    page.failDocument(request.failure ?? (answer ? 'BlockedByClient' : 'FileNotFound'), request.url);
    return new Response('', { headers: { 'Content-Type': 'text/html' } }); // in place of the browser's error page
  }

  /** `undefined` when the address is ours and nothing is there. */
  async #answer(request: InterceptedRequest): Promise<RequestVerdict | undefined> {
    if (request.failure) return 'refuse';
    const { protocol, origin } = new URL(request.url);
    const message = this.#largeMessages.answer(request.url);
    if (message) return message;
    if (origin === FILE_PAGES_ORIGIN) return this.files.answer(request.url);
    const resource = await this.#schemes.answer(
      request,
      (page) => page === FILE_PAGES_ORIGIN || this.#servers.has(page),
    );
    if (resource) return resource;
    const isOwn = ['blob:', 'data:', 'devtools:', 'chrome:'].includes(protocol);
    return isOwn || this.#servers.has(origin) ? 'pass' : 'refuse';
  }
}

/** The status that leaves a page as it is. */
function stay(): Response {
  return new Response(null, { status: 204 });
}
