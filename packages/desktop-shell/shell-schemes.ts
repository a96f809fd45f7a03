import type { InterceptedRequest } from './browser/intercept-requests.js';

/** A scheme of the application's own, such as `pictures://album/7`, whose content the application makes on request. */
export interface ResourceScheme {
  scheme: string;
  /**
   * The https address in whose place the scheme stands: pages ask for `<origin>/album/7`. Frames, ranges and page scripts need
   * that, because Chromium lets nobody but itself define schemes. A host below `.invalid` can belong to no one else.
   */
  origin: string;
  fetchable: boolean; // by page scripts; pictures, players and frames may always use it
}

export type ResourceHandler = (request: Request) => Promise<Response>;

export interface ShellSchemes {
  /** Call it before the application is ready. */
  register(schemes: readonly ResourceScheme[]): void;
  /** The handler gets `scheme://host/path`. Open ranges arrive cut to 2 MiB. */
  handle(scheme: string, handler: ResourceHandler): void;
}

/** Players ask for all of a film from where they stand; one answer of that size would hold up the pages' messages. */
const RANGE_LIMIT = 2 * 1024 * 1024;

export class ResourceSchemes implements ShellSchemes {
  readonly #schemes: ResourceScheme[] = [];
  readonly #handlers = new Map<string, ResourceHandler>();

  register(schemes: readonly ResourceScheme[]): void {
    this.#schemes.push(...schemes);
  }

  handle(scheme: string, handler: ResourceHandler): void {
    if (!this.#schemes.some((known) => known.scheme === scheme))
      throw new Error(`The scheme ${scheme} is not registered`);
    this.#handlers.set(scheme, handler);
  }

  /** `undefined` for an address that belongs to no scheme. */
  async answer(request: InterceptedRequest, isPageOrigin: (origin: string) => boolean): Promise<Response | undefined> {
    const scheme = this.#schemes.find(({ origin }) => request.url.startsWith(`${origin}/`));
    if (!scheme) return undefined;
    const handler = this.#handlers.get(scheme.scheme);
    if (!handler) return new Response('Not Found', { status: 404 });

    const response = await handler(resourceRequest(scheme, request));
    const { origin = '' } = lowerCaseNames(request.headers);
    if (!scheme.fetchable || !isPageOrigin(origin)) return response;
    const headers = new Headers(response.headers);
    headers.set('Access-Control-Allow-Origin', origin);
    headers.set('Access-Control-Expose-Headers', '*');
    return new Response(response.body, { status: response.status, headers });
  }

  /** What a page may load, for its security policy. */
  origins(use: 'show' | 'fetch'): string[] {
    return this.#schemes.filter(({ fetchable }) => use === 'show' || fetchable).map(({ origin }) => origin);
  }
}

/** The request as the handler of the scheme sees it. */
export function resourceRequest(scheme: ResourceScheme, { url, method, headers }: InterceptedRequest): Request {
  const { range, ...others } = lowerCaseNames(headers);
  return new Request(resourceUrl(scheme, url), {
    method,
    headers: range ? { ...others, range: limitRange(range) } : others,
  });
}

export function resourceUrl({ scheme, origin }: ResourceScheme, address: string): string {
  return address.startsWith(`${origin}/`) ? `${scheme}:/${address.slice(origin.length)}` : address;
}

export function resourceAddress({ scheme, origin }: ResourceScheme, url: string): string {
  return url.startsWith(`${scheme}://`) ? origin + url.slice(scheme.length + 2) : url;
}

function limitRange(range: string): string {
  const [, first, last] = /^bytes=(\d+)-(\d*)$/.exec(range) ?? [];
  if (first === undefined) return range;
  const limit = Number(first) + RANGE_LIMIT - 1;
  return last && Number(last) <= limit ? range : `bytes=${first}-${limit}`;
}

function lowerCaseNames(headers: Record<string, string>): Record<string, string> {
  return Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]));
}
