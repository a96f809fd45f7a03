import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { AppLocale } from '../../shared/copy/locale.js';
import type { DistributionConfig } from '../distribution/distribution-config.js';
import { desktopOAuthScopes } from './ambrel-account-requests.js';

/** What the sign-in service exchanges for tokens. */
export interface AuthorizationCode {
  code: string;
  verifier: string;
  redirectUri: string;
}

export interface BrowserAuthorizationOptions {
  config: Pick<DistributionConfig, 'webBaseUrl' | 'clientId'>;
  /** The language of the interface, in which the browser says how it went. */
  locale: AppLocale;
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
      code: await receiveCode(server, state, url, options),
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
  url: string,
  { locale, openUrl, signal }: BrowserAuthorizationOptions,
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
        response
          .writeHead(200, { ...callbackPageHeaders, Connection: 'close' })
          .end(callbackPage(locale, answer.has('code') ? 'complete' : 'incomplete'));
        try {
          resolve(codeOf(answer));
        } catch (reason) {
          reject(reason);
        }
      });
      openUrl(url).catch(reject);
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

/** Code and state would otherwise stay in the address bar and the history. */
const script = "history.replaceState(null, '', '/oauth/callback')";
const scriptDigest = createHash('sha256').update(script).digest('base64');

const callbackPageHeaders = {
  'Content-Type': 'text/html; charset=utf-8',
  'Cache-Control': 'no-store',
  'Content-Security-Policy': [
    "default-src 'none'",
    "style-src 'unsafe-inline'",
    `script-src 'sha256-${scriptDigest}'`,
    "base-uri 'none'",
    "form-action 'none'",
  ].join('; '),
};

const outcomes = {
  'en-US': {
    complete: ['Authorization complete', 'You can close this window and return to Ambrel Desktop.'],
    incomplete: ['Authorization was not completed', 'Return to Ambrel Desktop to try again.'],
  },
  'zh-CN': {
    complete: ['授权完成', '你可以关闭此窗口，返回 Ambrel 桌面端。'],
    incomplete: ['授权未完成', '请返回 Ambrel 桌面端重试。'],
  },
} as const satisfies Record<AppLocale, unknown>;

/** What the browser shows once the user is done there. */
function callbackPage(locale: AppLocale, outcome: 'complete' | 'incomplete'): string {
  const [title, text] = outcomes[locale][outcome];
  return `<!doctype html>
<html lang="${locale}">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${title}</title>
<style>
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: #f4f4f6; color: #1d1d22; font: 16px/1.5 system-ui, sans-serif }
  main { max-width: 24rem; margin: 1rem; padding: 2.5rem; border-radius: 1rem; background: #fff; box-shadow: 0 8px 32px #0001; text-align: center }
  h1 { margin: 0 0 .5rem; font-size: 1.25rem }
  p { margin: 0; color: #5c5c66 }
</style>
<main><h1>${title}</h1><p>${text}</p></main>
<script>${script}</script>
</html>
`;
}

/** RFC 7636: only whoever made the verifier can redeem a code that was asked for with its challenge. */
function createPkce(): { verifier: string; challenge: string } {
  const verifier = randomText();
  return { verifier, challenge: createHash('sha256').update(verifier).digest('base64url') };
}

/** Comes back with the answer, which shows that it answers our question. */
function createOAuthState(): string {
  return randomText();
}

/** 43 characters, all of them plain in an address. */
const randomText = () => randomBytes(32).toString('base64url');
