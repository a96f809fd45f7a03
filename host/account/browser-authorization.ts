import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { DistributionConfig } from '../distribution/distribution-config.js';
import { desktopOAuthScopes } from './ambrel-account-requests.js';
import { callbackPage, callbackPageHeaders } from './authorization-callback-page.js';
import { createOAuthState, createPkce } from './pkce.js';

/** What the sign-in service exchanges for tokens. */
export interface AuthorizationCode {
  code: string;
  verifier: string;
  redirectUri: string;
}

export interface BrowserAuthorizationOptions {
  config: Pick<DistributionConfig, 'webBaseUrl' | 'clientId'>;
  openUrl(url: string): Promise<void>;
  signal: AbortSignal;
}

const authorizationTimeoutMs = 600_000;
const callbackPath = '/oauth/callback';

/** Lets the user sign in in their own browser, which then comes back to a server that lives only for this answer. */
export async function authorizeInSystemBrowser(options: BrowserAuthorizationOptions): Promise<AuthorizationCode> {
  const { verifier, challenge } = createPkce();
  const state = createOAuthState();
  const server = createServer();
  // An application that quits does not wait for a user who has left.
  server.unref();
  try {
    server.listen(0, '127.0.0.1');
    await once(server, 'listening');
    const redirectUri = `http://127.0.0.1:${(server.address() as AddressInfo).port}${callbackPath}`;
    const url = authorizationUrl(options.config, { redirectUri, state, challenge });
    return {
      code: await receiveCode(server, state, () => options.openUrl(url), options.signal),
      verifier,
      redirectUri,
    };
  } finally {
    server.close();
  }
}

function authorizationUrl(
  { webBaseUrl, clientId }: BrowserAuthorizationOptions['config'],
  { redirectUri, state, challenge }: { redirectUri: string; state: string; challenge: string },
): string {
  const url = new URL('/desktop/authorize', webBaseUrl);
  url.search = new URLSearchParams({
    response_type: 'code',
    client_id: clientId,
    redirect_uri: redirectUri,
    scope: desktopOAuthScopes,
    state,
    code_challenge: challenge,
    code_challenge_method: 'S256',
  }).toString();
  return url.href;
}

/** The first outcome counts, whichever it is. */
async function receiveCode(
  server: Server,
  state: string,
  openBrowser: () => Promise<void>,
  signal: AbortSignal,
): Promise<string> {
  signal.throwIfAborted();
  let timer: NodeJS.Timeout | undefined;
  let cancel = () => {};
  try {
    return await new Promise<string>((resolve, reject) => {
      cancel = () => reject(signal.reason);
      signal.addEventListener('abort', cancel);
      timer = setTimeout(
        () => reject(new Error('Ambrel authorization timed out; retry')),
        authorizationTimeoutMs,
      ).unref();
      server.on('error', reject);
      server.on('request', (request, response) => {
        const answer = readCallback(request.method, request.url);
        // Whoever does not know the state is not the sign-in service, and must not end the wait for it.
        if (answer?.get('state') !== state) {
          response.writeHead(404, { Connection: 'close' }).end();
          return;
        }
        response.writeHead(200, { ...callbackPageHeaders, Connection: 'close' }).end(callbackPage(answer.has('code')));
        try {
          resolve(codeOf(answer));
        } catch (reason) {
          reject(reason);
        }
      });
      openBrowser().catch(reject);
    });
  } finally {
    clearTimeout(timer);
    signal.removeEventListener('abort', cancel);
  }
}

/** Any program and any web page may call this server, with whatever it likes. */
function readCallback(method: string | undefined, target = ''): URLSearchParams | undefined {
  if (method !== 'GET' || !URL.canParse(target, 'http://127.0.0.1')) return undefined;
  const { pathname, searchParams } = new URL(target, 'http://127.0.0.1');
  return pathname === callbackPath ? searchParams : undefined;
}

function codeOf(answer: URLSearchParams): string {
  const error = answer.get('error');
  if (error === 'access_denied') throw new Error('Ambrel authorization was cancelled');
  if (error !== null) throw new Error(`Ambrel authorization failed: ${error}`);
  const code = answer.get('code');
  if (!code) throw new Error('Authorization callback is invalid');
  return code;
}
