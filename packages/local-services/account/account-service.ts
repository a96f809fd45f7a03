/*
 * Maps the HTTP routes for signing in and for reading the account onto SignIns and Account, which
 * hold all the state. The authorize route sends a code to the application by redirect, the token
 * route trades it for tokens, and the account route answers whoever shows the access token. Both
 * lists of routes need the same SignIns, or a code from one would be unknown to the other.
 */
import {
  isRecord,
  type ServiceAnswer,
  type ServiceRequest,
  type ServiceRoute,
  textMember,
} from '../http/service-route.js';
import type { Account } from './account.js';
import type { SignIns } from './sign-ins.js';

/** Signing in, which here needs no form: whoever asks is the one guest. */
export function webRoutes(signIns: SignIns): ServiceRoute[] {
  return [
    {
      service: 'authorize',
      method: 'GET',
      path: '/desktop/authorize',
      answer: ({ url }) => authorize(url.searchParams, signIns),
      // A scripted body without a status becomes the fields of the redirect, so it passes the same
      // check of the address as a real answer.
      play: ({ url }, { status, body }) =>
        status === undefined && isRecord(body) ? redirect(url.searchParams, body) : undefined,
    },
    webPage('/', 'Ambrel', 'These are the Ambrel services of this machine. They are for trying the application.'),
    webPage('/member', 'Membership', 'Power points cost nothing here. Restart the services to fill the balance up.'),
  ];
}

export function accountRoutes(account: Account, signIns: SignIns): ServiceRoute[] {
  return [
    {
      service: 'token',
      method: 'POST',
      path: '/v1/desktop/oauth/token',
      // An answer that gets lost has replaced the token all the same.
      actsFirst: true,
      answer: (request) => grant(request, signIns),
    },
    {
      service: 'revoke',
      method: 'POST',
      path: '/v1/desktop/oauth/revoke',
      // Takes a refresh token, under which the access token is kept, so both end together. An
      // unknown token gets the same answer.
      answer: ({ body }) => {
        signIns.end(textMember(body, 'token') ?? '');
        return {};
      },
    },
    {
      service: 'account',
      method: 'GET',
      path: '/v1/desktop/me',
      // Asking counts as using the access token: the refresh token that was traded for it cannot
      // bring it a second time afterwards.
      answer: ({ headers }) =>
        signIns.admits(headers.authorization)
          ? { body: account.describe() }
          : refusal(401, 'invalid_token', 'The access token is invalid or has expired'),
    },
  ];
}

function authorize(query: URLSearchParams, signIns: SignIns): ServiceAnswer {
  const clientId = query.get('client_id');
  const challenge = query.get('code_challenge');
  // Only S256 will do, because redeemCode hashes the verifier with SHA-256 before it compares.
  if (
    query.get('response_type') !== 'code' ||
    !clientId ||
    !challenge ||
    query.get('code_challenge_method') !== 'S256'
  ) {
    return redirect(query, { error: 'invalid_request' });
  }
  return redirect(query, {
    code: signIns.authorize({ clientId, challenge, redirectUri: query.get('redirect_uri') ?? '' }),
  });
}

/** Back to the application, which waits on this machine. A code must not go anywhere else. */
function redirect(query: URLSearchParams, fields: Record<string, unknown>): ServiceAnswer {
  const target = query.get('redirect_uri') ?? '';
  // The slash must follow the port directly, which keeps out a host hidden behind an @. The
  // pattern lets a port such as 99999 through, and canParse refuses that before the URL
  // constructor could throw.
  if (!/^http:\/\/127\.0\.0\.1:\d+\//.test(target) || !URL.canParse(target)) {
    return { status: 400, body: 'redirect_uri must be an address on 127.0.0.1' };
  }
  const location = new URL(target);
  // The fields come after the state and may replace it, as a script does to answer with a wrong
  // one. Parameters that the address already has stay, unless they bear the same name.
  for (const [name, value] of Object.entries({ state: query.get('state') ?? '', ...fields })) {
    location.searchParams.set(name, String(value));
  }
  return { status: 302, headers: { location: location.href } };
}

function grant({ body }: ServiceRequest, signIns: SignIns): ServiceAnswer {
  // A missing field becomes empty text, so the lookups below fail as they do for a wrong value.
  const field = (name: string) => textMember(body, name) ?? '';
  const tokens =
    field('grant_type') === 'refresh_token'
      ? signIns.refresh(field('refresh_token'))
      : signIns.redeemCode(field('code'), field('code_verifier'), {
          clientId: field('client_id'),
          redirectUri: field('redirect_uri'),
        });
  // Both ways give undefined for any failure, so the client does not learn which check it was.
  return tokens ? { body: tokens } : refusal(400, 'invalid_grant', 'The code or token is invalid, used up or expired');
}

const refusal = (status: number, error: string, error_description: string): ServiceAnswer => ({
  status,
  body: { error, error_description },
});

function webPage(path: string, title: string, text: string): ServiceRoute {
  // Built once with the routes, and the same for each request.
  const page = `<!doctype html><meta charset="utf-8"><title>${title}</title><h1>${title}</h1><p>${text}</p>`;
  const headers = { 'content-type': 'text/html; charset=utf-8' };
  return { service: 'web-page', method: 'GET', path, answer: () => ({ headers, body: page }) };
}
