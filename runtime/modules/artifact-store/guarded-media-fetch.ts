/*
 * Wraps a fetch function so that addresses are checked before they are requested and content is
 * checked before it is handed on. Redirects are followed by hand, because each target has to pass
 * the same check as the first address. The final answer is recognised by its first bytes and
 * rebuilt with the type found there. One with a failed status goes back untouched, for the caller
 * to judge.
 */
import { isIP } from 'node:net';
import { formatOfBytes } from '../../../shared/files/media-formats.js';
import { isPrivateAddress } from '../../infrastructure/network/media-address-policy.js';
import type { FetchFunction, ResolveHost } from '../../infrastructure/network/network-functions.js';

export type GeneratedMediaKind = 'image' | 'video';

export interface MediaNetwork {
  fetch: FetchFunction;
  resolveHost: ResolveHost;
}

const maxRedirects = 5;

/**
 * Fetches media from addresses that a service has answered. Neither they nor the places that they redirect to may be on
 * this machine or in its network, and what comes must be of the kind that was asked for.
 */
export function guardedMediaFetch({ fetch, resolveHost }: MediaNetwork, kind: GeneratedMediaKind): FetchFunction {
  return async (firstUrl, options) => {
    let url = new URL(firstUrl);
    for (let redirects = 0; ; redirects++) {
      await assertSafeArtifactUrl(url, resolveHost);
      // With automatic redirects, the target would be requested before its address could be
      // checked.
      const response = await fetch(url.href, { ...options, redirect: 'manual' });
      if (![301, 302, 303, 307, 308].includes(response.status)) return validateMediaResponse(response, kind);
      await response.body?.cancel().catch(() => {});
      const location = response.headers.get('location');
      if (!location) throw new Error('Ambrel Artifact redirect is missing a target URL');
      // The sixth request may still bring the file, but not a sixth redirect.
      if (redirects === maxRedirects) throw new Error('Ambrel Artifact has too many redirects');
      url = new URL(location, url);
    }
  };
}

export async function assertSafeArtifactUrl(url: URL, resolveHost: ResolveHost): Promise<void> {
  // The default port stands for itself as an empty one.
  if (url.protocol !== 'https:' || url.username || url.password || url.port) {
    throw new Error('Ambrel returned an unsafe Artifact URL');
  }
  // A URL keeps IPv6 addresses in brackets, which isIP does not accept: "[::1]" becomes "::1".
  const host = url.hostname.toLowerCase().replace(/^\[(.*)\]$/, '$1');
  const isAddress = isIP(host) !== 0;
  const isLocalName = /(^|\.)localhost\.?$|\.(local|internal|home\.arpa)\.?$/.test(host);
  if (isAddress ? isPrivateAddress(host) : isLocalName) {
    throw new Error('Ambrel Artifact URL points to a local or private-network host');
  }
  if (isAddress) return;
  const addresses = await resolveHost(host).catch((cause) => {
    throw new Error('Ambrel Artifact official media hostname could not be resolved', { cause });
  });
  // One private address among several is enough to refuse. isDownloadOutage recognises this
  // message and the one above by their words.
  if (addresses.length === 0 || addresses.some(isPrivateAddress)) {
    throw new Error('Ambrel Artifact hostname resolved to an unsafe network address');
  }
}

/** The type that the content has, in place of the one that the server names. */
async function validateMediaResponse(response: Response, kind: GeneratedMediaKind): Promise<Response> {
  const { ok, body, status, statusText } = response;
  if (!ok || !body) return response;
  const reader = body.getReader();
  const begun: Uint8Array[] = [];
  let byteCount = 0;
  // A chunk may be shorter than a file signature, so reading goes on until 16 bytes or the end.
  while (byteCount < 16) {
    const { done, value } = await reader.read();
    if (done) break;
    begun.push(value);
    byteCount += value.length;
  }
  const header = Buffer.concat(begun);
  const type = formatOfBytes(kind, header)?.contentType;
  if (!type) {
    await reader.cancel().catch(() => {});
    throw new Error(`Ambrel Artifact response is not a supported ${kind}`);
  }
  // The bytes already read cannot be read again from the body, so they go first and the rest
  // follows on demand.
  const whole = new ReadableStream<Uint8Array>({
    start: (controller) => controller.enqueue(header),
    async pull(controller) {
      const { done, value } = await reader.read();
      if (done) controller.close();
      else controller.enqueue(value);
    },
    // Passes a cancellation on to the server's stream, so that breaking off really ends the
    // download.
    cancel: (reason) => reader.cancel(reason),
  });
  const headers = new Headers(response.headers);
  headers.set('content-type', type);
  return new Response(whole, { status, statusText, headers });
}
