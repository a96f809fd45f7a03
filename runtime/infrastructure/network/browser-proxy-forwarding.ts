import { type IncomingHttpHeaders, type IncomingMessage, type ServerResponse, request as sendRequest } from 'node:http';
import type { Socket } from 'node:net';
import { pipeline } from 'node:stream/promises';
import { connect as connectSecurely } from 'node:tls';
import { normalizedHostname, PrivateNetworkError } from './browser-address-policy.js';
import { type ProxyRoutes, proxyAuthorization, serverName } from './proxy-route.js';

/** What clients read in place of a page. Without it the answer is empty, and programs such as `curl` take that for a success. */
export interface ProxyExplanations {
  /** What is said of addresses that are not public. It tells nothing of the network behind them. */
  refused: string;
  unreachable: string;
}

/** Sends a request on whose target is a whole address, as clients of a proxy write it, and passes back the answer. */
export async function handleHttp(
  request: IncomingMessage,
  response: ServerResponse,
  routes: ProxyRoutes,
  explanations?: ProxyExplanations,
): Promise<void> {
  try {
    const answer = await sendOn(request, response, routes);
    response.writeHead(answer.statusCode ?? 502, endToEndHeaders(answer.headers));
    // Whatever breaks off breaks off for the client, too: an end would pass half an answer for a whole one.
    await pipeline(answer, response);
  } catch (failure) {
    if (response.headersSent) return void response.destroy();
    const isRefused = failure instanceof PrivateNetworkError;
    const text = isRefused ? explanations?.refused : explanations?.unreachable;
    response.writeHead(isRefused ? 403 : 502, { connection: 'close', ...(text && plainText) });
    response.end(text && `${text}\n`);
  }
}

const plainText = { 'content-type': 'text/plain; charset=utf-8' };

async function sendOn(request: IncomingMessage, response: ServerResponse, routes: ProxyRoutes) {
  const url = forwardedUrl(request.url ?? '');
  const isSecure = url.protocol === 'https:';
  const route = await routes.find(url.hostname, Number(url.port || (isSecure ? 443 : 80)), isSecure ? 'https' : 'http');
  const headers = { ...endToEndHeaders(request.headers), host: url.host };
  // The length of such a body is known only to the header that was taken out.
  if (request.headers['transfer-encoding']) Object.assign(headers, { 'transfer-encoding': 'chunked' });
  let path = url.pathname + url.search;
  let connection: Socket;
  if (!isSecure && 'upstream' in route && route.upstream.protocol.startsWith('http')) {
    connection = await routes.connectToProxy(route.upstream);
    path = `http://${route.hostname}:${route.port}${path}`;
    Object.assign(headers, proxyAuthorization(route.upstream));
  } else {
    connection = await routes.connect(route);
    const servername = serverName(normalizedHostname(url.hostname));
    if (isSecure) connection = connectSecurely({ socket: connection, servername, host: url.hostname });
  }
  return new Promise<IncomingMessage>((resolve, reject) => {
    response.once('close', () => connection.destroy());
    const { method } = request;
    const forwarded = sendRequest({ method, path, headers, createConnection: () => connection });
    forwarded.once('response', resolve).once('error', reject);
    request.pipe(forwarded);
  });
}

function forwardedUrl(address: string): URL {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  if (url?.protocol !== 'http:' && url?.protocol !== 'https:') {
    throw new Error('Browser proxy accepts only http/https requests');
  }
  if (url.username || url.password) throw new Error('Browser URL must not embed credentials');
  return url;
}

/** Headers that speak of one connection only, not of the whole way. */
const hopByHopHeaders = new Set([
  'connection',
  'keep-alive',
  'proxy-authenticate',
  'proxy-authorization',
  'proxy-connection',
  'te',
  'trailer',
  'transfer-encoding',
  'upgrade',
]);

const endToEndHeaders = (headers: IncomingHttpHeaders): IncomingHttpHeaders =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => !hopByHopHeaders.has(name)));
