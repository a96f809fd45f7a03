/*
 * Signs in over HTTP as the application would, against services that each test opens for itself.
 * The helpers follow the path of a sign-in: authorize fetches a code, requestTokens trades it or a
 * refresh token for tokens, and readAccount shows whether an access token is admitted. Several
 * tests depend on the order of their requests, because codes, refresh tokens and scripted answers
 * are used up on the way.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { get } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished } from 'vitest';
import { createLocalCertificate } from '../http/local-certificate.js';
import type { LocalServices } from '../index.js';
import { openServices } from '../testing/open-services.js';

const verifier = 'a-verifier-of-at-least-forty-three-characters';
/**
 * Goes along with both requests, since a code is redeemed only by the client and redirect address
 * that it was made for.
 */
const client = { client_id: 'ambrel-desktop-global-macos', redirect_uri: 'http://127.0.0.1:5000/oauth/callback' };

async function authorize({ addresses }: LocalServices, changes: Record<string, string> = {}) {
  const challenge = createHash('sha256').update(verifier).digest('base64url');
  const query = { response_type: 'code', ...client, state: 'my state', code_challenge: challenge };
  // The changes come last, so a test can replace any field of a valid request.
  const fields = new URLSearchParams({ ...query, code_challenge_method: 'S256', ...changes });
  // Nothing listens at the redirect address, so the redirect is read and not followed.
  const response = await fetch(`${addresses.webBaseUrl}/desktop/authorize?${fields}`, { redirect: 'manual' });
  // A refusal has no location. The blank address then gives no fields, and the result is an empty
  // object.
  const { searchParams } = new URL(response.headers.get('location') ?? 'about:blank');
  return { status: response.status, fields: Object.fromEntries(searchParams) };
}

async function requestTokens({ addresses }: LocalServices, form: Record<string, string>) {
  const body = new URLSearchParams({ ...client, ...form });
  const response = await fetch(`${addresses.apiBaseUrl}/v1/desktop/oauth/token`, { method: 'POST', body });
  return { status: response.status, tokens: (await response.json()) as Record<string, string> };
}

async function readAccount({ addresses }: LocalServices, token = '') {
  const headers = { authorization: `Bearer ${token}` };
  const response = await fetch(`${addresses.apiBaseUrl}/v1/desktop/me`, { headers });
  return { status: response.status, account: await response.json() };
}

describe('signing in', () => {
  it('gives tokens once, for the code and the verifier behind it', async () => {
    const { services } = await openServices({ market: 'cn' });
    const grant = { grant_type: 'authorization_code', code_verifier: verifier };
    const first = await authorize(services);
    expect(first).toMatchObject({ status: 302, fields: { state: 'my state' } });
    const { code = '' } = first.fields;

    const { tokens } = await requestTokens(services, { ...grant, code });
    expect(tokens.scope).toBe('desktop:profile:read desktop:openapi desktop:llm');
    const { account } = await readAccount(services, tokens.access_token);
    expect(account).toMatchObject({ market: 'cn', powerBalanceAmount: 1_000, powerTotalAmount: 1_000 });

    // The first redemption has deleted the code, so the right verifier no longer helps.
    const again = await requestTokens(services, { ...grant, code });
    expect(again).toMatchObject({ status: 400, tokens: { error: 'invalid_grant' } });
    const { fields } = await authorize(services);
    // The code is fresh here. What fails is the hash of the verifier, which differs from the
    // challenge kept with the code.
    const stolen = await requestTokens(services, { ...grant, code: fields.code ?? '', code_verifier: 'another' });
    expect(stolen.status).toBe(400);
  });

  it('sends a code nowhere but to this machine', async () => {
    const { services } = await openServices();
    // The second address begins like a permitted one, but what stands before the @ is a user name
    // and password, and its host is example.com.
    for (const redirect_uri of ['https://example.com/', 'http://127.0.0.1:80@example.com/', 'javascript:1']) {
      expect(await authorize(services, { redirect_uri })).toEqual({ status: 400, fields: {} });
    }
  });

  it('ends the earlier tokens with each refresh, but knows those of an earlier run', async () => {
    const folder = mkdtempSync(join(tmpdir(), 'ambrel-sign-ins-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    // Both runs get the same identity. The later one can know a token of the earlier one only if
    // it signs with the same key.
    const identity = { folder, ...createLocalCertificate() };
    const { services } = await openServices({ identity });
    const earlier = await services.signIn();
    const refresh = (refresh_token: string) => requestTokens(services, { grant_type: 'refresh_token', refresh_token });
    const { tokens } = await refresh(earlier.refresh_token);
    // The answer may have got lost.
    expect((await refresh(earlier.refresh_token)).tokens).toEqual(tokens);
    // Refreshing has ended the access token that came with the earlier refresh token.
    expect((await readAccount(services, earlier.access_token)).status).toBe(401);
    // This is the first use of the new tokens. It shows that they have arrived, so from here on
    // the earlier refresh token brings nothing, as the next line expects. Before this request it
    // would still have brought the same tokens.
    expect((await readAccount(services, tokens.access_token)).status).toBe(200);
    expect((await refresh(earlier.refresh_token)).status).toBe(400);

    const { services: restarted } = await openServices({ identity });
    const form = { grant_type: 'refresh_token', refresh_token: tokens.refresh_token ?? '' };
    expect((await requestTokens(restarted, form)).status).toBe(200);
    // None carries a signature of the right length: the first two have no dot and so no signature
    // at all, and the third has one of five characters.
    for (const refresh_token of ['made up', 'local-refresh-anything', 'local-refresh-any.thing']) {
      expect((await requestTokens(restarted, { ...form, refresh_token })).status).toBe(400);
    }
  });

  it('is only for whoever calls this machine by a name of its own, which no web page has', async () => {
    const { services } = await openServices();
    const { port } = new URL(services.addresses.webBaseUrl);
    const ask = async (host: string) => {
      const [response] = await once(get({ host: '127.0.0.1', port, headers: { host } }), 'response');
      // The body is of no interest, but unread it would keep the connection busy.
      response.resume();
      return response.statusCode;
    };
    expect(await ask(`localhost:${port}`)).toBe(200);
    // The second name starts with the address of this machine, so comparing beginnings would not
    // be enough to refuse it.
    for (const host of [`shop.test:${port}`, `127.0.0.1.shop.test:${port}`]) expect(await ask(host)).toBe(421);
  });

  it('can be told to refuse, or to answer with another state', async () => {
    const { services } = await openServices();
    // Scripted answers are used in order, one for each request, and the third request below gets
    // an ordinary code again.
    await services.script(
      { service: 'authorize', body: { error: 'access_denied' } },
      { service: 'authorize', body: { code: 'x', state: 'wrong' } },
    );
    // The script names no state, so the one from the request is filled in. The next script brings
    // its own, which wins.
    expect((await authorize(services)).fields).toEqual({ error: 'access_denied', state: 'my state' });
    expect((await authorize(services)).fields).toEqual({ code: 'x', state: 'wrong' });
    expect((await authorize(services)).fields.code).toBeTruthy();
  });
});
