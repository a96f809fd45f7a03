/*
 * Runs the browser sign-in against its real loopback server, with the test playing the browser.
 * `authorize` starts a sign-in and reads the redirect address and state out of the URL it was told
 * to open; the tests then send answers to that address and look at both the page and the promise.
 * A sign-in stays pending until an answer with the right state, a failure to open the browser, or
 * the time limit ends it.
 */
import { createHash } from 'node:crypto';
import { request } from 'node:http';
import { afterEach, expect, it, vi } from 'vitest';
import type { AppLocale } from '../../shared/copy/locale.js';
import { authorizeInSystemBrowser } from './browser-authorization.js';

const config = { webBaseUrl: 'https://ambrel.invalid/home', clientId: 'client' };
const signal = new AbortController().signal;

/** Begins a sign-in and gives the address that the browser would open. */
async function authorize(locale: AppLocale = 'en-US') {
  const openUrl = vi.fn(async (_url: string) => {});
  const authorization = authorizeInSystemBrowser({ config, locale, openUrl, signal });
  // Without a handler, a rejection that comes before the test awaits the promise would count as
  // unhandled. The original promise still rejects for the test.
  authorization.catch(() => {}); // the test looks at it later
  await vi.waitFor(() => expect(openUrl).toHaveBeenCalled());
  const url = new URL(openUrl.mock.calls[0]![0]);
  return { authorization, url, fields: Object.fromEntries(url.searchParams) as Record<string, string> };
}

/** Asks with a target as it is: `fetch` would tidy it up. */
const visit = (address: string, target: string, method = 'GET') =>
  new Promise<number | undefined>((resolve, reject) => {
    // Only host and port come from the address; the target goes out unparsed, so that even a
    // malformed one reaches the server.
    const { hostname, port } = new URL(address);
    request({ hostname, port, path: target, method }, (response) => {
      // An unread body would keep the connection occupied.
      response.resume();
      resolve(response.statusCode);
    })
      .on('error', reject)
      .end();
  });

afterEach(() => void vi.useRealTimers());

it('asks for a code that only this sign-in can redeem', async () => {
  const { authorization, url, fields } = await authorize();
  // The leading slash of the authorize path replaces `/home` from the configured base instead of
  // being appended to it.
  expect(url.origin + url.pathname).toBe('https://ambrel.invalid/desktop/authorize');
  expect(url.search).toContain('scope=desktop%3Aprofile%3Aread+desktop%3Aopenapi+desktop%3Allm');
  expect(Object.keys(fields)).toEqual([
    'response_type',
    'client_id',
    'redirect_uri',
    'scope',
    'state',
    'code_challenge',
    'code_challenge_method',
  ]);
  const page = await fetch(`${fields.redirect_uri}?code=the-code&state=${fields.state}`);
  const { code, verifier, redirectUri } = await authorization;
  expect({ code, redirectUri }).toEqual({ code: 'the-code', redirectUri: fields.redirect_uri });
  // Repeats what the service does on redemption: hash the verifier and compare it with the
  // challenge sent earlier.
  expect(createHash('sha256').update(verifier).digest('base64url')).toBe(fields.code_challenge);

  // The browser runs the page's script only if the policy names its digest.
  const [, script = ''] = /<script>(.*?)<\/script>/s.exec(await page.text()) ?? [];
  const digest = createHash('sha256').update(script).digest('base64');
  expect(page.headers.get('content-security-policy')).toContain(`script-src 'sha256-${digest}'`);
  // The server closes once the code is in, so a second visit finds nobody listening.
  await expect(fetch(fields.redirect_uri!)).rejects.toThrow();
});

it('goes on waiting whatever else is asked of its server', async () => {
  const { authorization, fields } = await authorize();
  const address = fields.redirect_uri!;
  const answer = `/oauth/callback?code=the-code&state=${fields.state}`;
  expect(await visit(address, '/favicon.ico')).toBe(404);
  // This target cannot be parsed as a URL even with a base. It has to end in a 404, not in an
  // exception inside the request handler.
  expect(await visit(address, '//')).toBe(404);
  // Path and state are right and only the method is wrong. The GET that follows still succeeds, so
  // a refused request does not use up the state.
  expect(await visit(address, answer, 'POST')).toBe(404);
  expect(await visit(address, answer)).toBe(200);
  expect(await authorization).toMatchObject({ code: 'the-code' });
});

it('says in the language of the interface how it went', async () => {
  const { authorization, fields } = await authorize('zh-CN');
  // The state matches, so this answer ends the wait: the browser gets its page first, then the
  // promise rejects.
  const page = await fetch(`${fields.redirect_uri}?error=access_denied&state=${fields.state}`);
  expect(await page.text()).toMatch(/<html lang="zh-CN">[\s\S]*<h1>授权未完成<\/h1>/);
  await expect(authorization).rejects.toThrow('cancelled');
});

it('gives up when the browser does not open, or nobody signs in for ten minutes', async () => {
  const openUrl = () => Promise.reject(new Error('There is no browser'));
  await expect(authorizeInSystemBrowser({ config, locale: 'en-US', openUrl, signal })).rejects.toThrow(
    'There is no browser',
  );

  // Has to come before the sign-in starts, since the time limit is set with whichever `setTimeout`
  // is in place then. The server itself runs on real events.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { authorization } = await authorize();
  vi.advanceTimersByTime(590_000);
  // After 590 of 600 seconds the limit is still pending; the next 10 seconds reach it exactly.
  expect(vi.getTimerCount()).toBe(1);
  vi.advanceTimersByTime(10_000);
  await expect(authorization).rejects.toThrow('Ambrel authorization timed out; retry');
});
