/*
 * Drives the broker through its public methods against a scriptable account service that records
 * the requests it gets. Within one fixture each call of start gives a fresh broker on the same
 * credential file and service, so a second start stands for a restart of the application. What
 * counts is judged from outside: the snapshots published, the file on disk, and the refresh and
 * revoke requests that arrived. Races are made by holding back an answer, letting something else
 * happen, then releasing it, so the order of these steps is the substance of many tests.
 */
import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import type { ScriptedAnswer } from '../../packages/local-services/index.js';
import { AmbrelAuthenticationError } from './ambrel-account-requests.js';
import { type AuthFixture, authFixture, memorySecrets, noSecrets } from './testing/auth-fixture.js';

const statuses = (snapshots: readonly { status: string }[]) => snapshots.map(({ status }) => status);
/**
 * The token address serves both the redeeming of a code and the renewal of a token, so only the
 * grant type tells a renewal from a sign-in.
 */
const refreshRequests = async ({ services }: AuthFixture) =>
  (await services.requests('token')).filter(
    ({ body }) => (body as { grant_type: string }).grant_type === 'refresh_token',
  );
const revokedTokens = async ({ services }: AuthFixture) =>
  (await services.requests('revoke')).map(({ body }) => (body as { token: string }).token);

/** Holds back what the service has answered already, as a slow network would. */
function lateAnswers() {
  // One resolver for each answer that waits; calling it lets that answer through. An entry appears
  // only after the service has answered, so a length of 1 proves that the service has already
  // acted on the request.
  const held: (() => void)[] = [];
  let address: string | undefined;
  return {
    held,
    holdBack: (addressEnd?: string) => {
      address = addressEnd;
    },
    fetchImpl: async (url: string | URL, options?: RequestInit) => {
      // Compared when the request is sent, not when its answer arrives. Calling
      // holdBack(undefined) later therefore lets new requests pass but leaves those already held
      // waiting.
      const isLate = address !== undefined && String(url).endsWith(address);
      const response = await fetch(url, options);
      if (isLate) await new Promise<void>((resolve) => held.push(resolve));
      return response;
    },
  };
}

describe('signing in', () => {
  it('lasts over a restart, and shows no token anywhere', async () => {
    const fixture = await authFixture();
    const { broker, snapshots } = fixture.start();
    expect(await broker.initialize()).toEqual({ status: 'signed_out' });
    // The first call marks the sign-in as under way before it waits for anything, so the second
    // finds it and returns at once with "authorizing" instead of opening another page.
    const [snapshot, second] = await Promise.all([broker.signIn(), broker.signIn()]);
    expect(snapshot).toMatchObject({
      status: 'signed_in',
      account: { id: 'local-account', powerBalanceAmount: 1_000 },
    });
    expect(second).toEqual({ status: 'authorizing' });
    expect(await fixture.services.requests('authorize')).toHaveLength(1);
    expect(statuses(snapshots)).toEqual(['authorizing', 'signed_in']);

    const file = readFileSync(fixture.credentialPath, 'utf8');
    // The ciphertext is decoded as well, because a token that was merely base64-encoded would not
    // be found in the raw file.
    const readable = file + Buffer.from(JSON.parse(file).ciphertext, 'base64') + JSON.stringify(snapshots);
    expect(readable).not.toMatch(/local-(access|refresh)-/);
    // The mask drops the file type bits; what remains must be reading and writing for the owner
    // alone.
    expect(statSync(fixture.credentialPath).mode & 0o777).toBe(0o600);

    const next = fixture.start();
    // Equality with the whole earlier snapshot also shows that no error code is left over from the
    // renewal at the start.
    expect(await next.broker.initialize()).toEqual(snapshot);
    expect(statuses(next.snapshots)).toEqual(['refreshing', 'signed_in']);
  });

  it('lasts also when the application ends while its tokens are renewed', async () => {
    const fixture = await authFixture();
    const { fetchImpl, held, holdBack } = lateAnswers();
    const { broker } = fixture.start({ fetchImpl });
    await broker.signIn();
    await broker.settled();
    // Set only after the sign-in, which needs the same address for its own tokens and would
    // otherwise hang here.
    holdBack('/oauth/token');
    void broker.getAccessCredential({ forceRefresh: true });
    await vi.waitFor(() => expect(held).toHaveLength(1));
    // Asked for while the answer is still held, so it has to cover both the renewal and the
    // writing of the new token. If it resolved too early, the next start could read a refresh
    // token that is already used up.
    const settled = broker.settled();
    held[0]!();
    await settled;
    expect(await fixture.start().broker.initialize()).toMatchObject({ status: 'signed_in' });
  });

  it('lasts for this start where the system has no key store', async () => {
    const fixture = await authFixture();
    const { broker } = fixture.start({ secrets: noSecrets });
    await broker.signIn();
    // A renewal brings a new refresh token to keep, so it is a second occasion on which a file
    // could be written by mistake.
    await broker.getAccessCredential({ forceRefresh: true });
    expect(existsSync(fixture.credentialPath)).toBe(false);
    expect(await fixture.start({ secrets: noSecrets }).broker.initialize()).toEqual({
      status: 'signed_out',
      lastsUntilClosed: true,
    });
  });

  it('lasts for this start where its file cannot be written', async () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const fixture = await authFixture();
    // A plain file now stands where the directory of the credential file belongs, so writing the
    // credentials fails while the sign-in itself can go on.
    writeFileSync(dirname(fixture.credentialPath), 'in the way');
    const { broker } = fixture.start();
    expect(await broker.signIn()).toMatchObject({ status: 'signed_in' });
    expect(warn).toHaveBeenCalledOnce();
    expect(await fixture.start().broker.initialize()).toMatchObject({ status: 'signed_out' });
  });

  it('waits on when some other program or page calls in place of the service', async () => {
    const fixture = await authFixture();
    const statuses: number[] = [];
    const openUrl = async (address: string) => {
      const callback = new URL(address).searchParams.get('redirect_uri')!;
      // None of these carries the right state, not even the one that reports a refusal. Each must
      // get a 404 and leave the wait running, or any local page could end or take over the
      // sign-in.
      for (const answer of ['', '?code=x', '?code=x&state=wrong', '?error=access_denied']) {
        statuses.push((await fetch(callback + answer)).status);
      }
      // Plays the browser: fetch follows the redirect of the service to the callback, this time
      // with the proper state.
      await fetch(address);
    };
    expect(await fixture.start({ openUrl }).broker.signIn()).toMatchObject({ status: 'signed_in' });
    expect(statuses).toEqual([404, 404, 404, 404]);
  });

  const scope = 'desktop:profile:read desktop:openapi';
  const tokens = { access_token: 'a', refresh_token: 'b', expires_in: 60 };
  // Each row pairs the message the user gets with the one answer that causes it, going through the
  // steps in order: authorization, tokens, account. A scripted answer is used up by one request,
  // so the next sign-in in the test succeeds without a reset.
  it.each<[string, ScriptedAnswer]>([
    ['Ambrel authorization was cancelled', { service: 'authorize', body: { error: 'access_denied' } }],
    ['Ambrel authorization failed: server_error', { service: 'authorize', body: { error: 'server_error' } }],
    ['Authorization callback is invalid', { service: 'authorize', body: { code: '' } }],
    [
      'The client is unknown',
      { service: 'token', status: 400, body: { error: 'x', error_description: 'The client is unknown' } },
    ],
    ['Ambrel token request failed（HTTP 502）', { service: 'token', status: 502, body: 'Bad gateway' }],
    [
      'Ambrel token response is invalid',
      { service: 'token', status: 200, body: { ...tokens, refresh_token: undefined } },
    ],
    [
      'Ambrel authorization scopes changed; sign in again',
      { service: 'token', status: 200, body: { ...tokens, scope } },
    ],
    ['Could not read the Ambrel account', { service: 'account', status: 500, body: {} }],
    ['Ambrel account response is invalid', { service: 'account', status: 200, body: { id: 'a', market: 'cn' } }],
  ])('fails with "%s" and leaves the earlier sign-in alone', async (message, answer) => {
    const fixture = await authFixture();
    const { broker } = fixture.start();
    await fixture.services.script(answer);
    // An Error object compares the whole message; a plain string, as used further down, would also
    // accept a longer message that contains it.
    await expect(broker.signIn()).rejects.toThrow(new Error(message));
    expect(broker.getSnapshot()).toEqual({ status: 'signed_out', error: message });
    await expect(broker.getAccessToken()).rejects.toThrow('Ambrel sign-in has expired');

    await broker.signIn();
    const earlier = await broker.getAccessCredential();
    // The same failure again, now with a session to lose. The broker ends the earlier session only
    // after the new account has been fetched and accepted, so a failure in any of these steps must
    // leave the old credential and the stored file usable.
    await fixture.services.script(answer);
    await expect(broker.signIn()).rejects.toThrow(message);
    expect(await broker.getAccessCredential()).toEqual(earlier);
    expect(await fixture.start().broker.initialize()).toMatchObject({ status: 'signed_in' });
  });
});

describe('the stored sign-in', () => {
  async function signedInBefore() {
    const fixture = await authFixture();
    await fixture.start().broker.signIn();
    return fixture;
  }

  it('holds without network, and is fresh again once there is one', async () => {
    const fixture = await signedInBefore();
    let isOnline = false;
    // Rejects as fetch itself does without a connection. The flag is read at each request, so the
    // same broker comes online later without a restart.
    const fetchImpl = (...request: Parameters<typeof fetch>) =>
      isOnline ? fetch(...request) : Promise.reject(new TypeError('fetch failed'));
    const { broker } = fixture.start({ fetchImpl });
    expect(await broker.initialize()).toMatchObject({
      status: 'signed_in',
      account: { id: 'local-account' },
      errorCode: 'network_unavailable',
    });
    isOnline = true;
    expect(await broker.refreshAccount()).not.toHaveProperty('errorCode');
  });

  it('lets the user go on after a moment while the service is silent, and is fresh when it answers', async () => {
    const fixture = await signedInBefore();
    // Only setTimeout is faked, as the broker's patience at the start depends on it.
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    const { fetchImpl, held, holdBack } = lateAnswers();
    holdBack('/oauth/token');
    const { broker, snapshots } = fixture.start({ fetchImpl });
    const started = broker.initialize();
    // "refreshing" is published in the same synchronous stretch that sets the patience timer. Once
    // it is seen, the timer exists; advancing the clock earlier would miss it.
    await vi.waitFor(() => expect(statuses(snapshots)).toEqual(['refreshing']));
    // More than the 1,500 ms for which the start is willing to wait.
    vi.advanceTimersByTime(2_000);
    expect(await started).toMatchObject({ status: 'signed_in', errorCode: 'network_unavailable' });
    vi.useRealTimers();
    await vi.waitFor(() => expect(held).toHaveLength(1));
    // The renewal was not given up when patience ran out. Its late answer leads to a read of the
    // account, which publishes a snapshot without the error code.
    held[0]!();
    await vi.waitFor(() => expect(broker.getSnapshot()).not.toHaveProperty('errorCode'));
  });

  it('keeps the projects open, over restarts too, when the answer that replaced its token got lost', async () => {
    const fixture = await signedInBefore();
    const refuse = () => fixture.services.script({ service: 'token', status: 400, body: { error: 'invalid_grant' } });
    // The connection breaks in place of an answer, so the broker cannot tell whether its refresh
    // token has been replaced. A refusal after that may just mean that the replacement got lost,
    // which is treated more gently than a plain refusal.
    await fixture.services.script({ service: 'token', fault: 'disconnect' });
    const { broker } = fixture.start();
    expect(await broker.initialize()).toMatchObject({ errorCode: 'network_unavailable' });
    const lost = { status: 'reauth_required', account: { id: 'local-account' }, keepsProjectsOpen: true };
    await refuse();
    await expect(broker.refreshAccount()).rejects.toThrow();
    expect(broker.getSnapshot()).toMatchObject(lost);

    // The new broker has seen only this refusal, yet must judge it as the one before did. What it
    // knows of the lost answer can come only from the stored credentials, which is why they are
    // kept in this case.
    await refuse();
    // Opens nothing, so the sign-in stays waiting like one whose page the user has closed.
    const openUrl = vi.fn(async (_: string) => {});
    const next = fixture.start({ openUrl });
    expect(await next.broker.initialize()).toMatchObject(lost);
    // The expectation is attached at once because the next signIn aborts this one; a rejection
    // without a handler would fail the run.
    const abandoned = expect(next.broker.signIn()).rejects.toThrow('cancelled');
    await vi.waitFor(() => expect(openUrl).toHaveBeenCalled());
    // The account and the open projects stay in the snapshot during the wait; only the status
    // changes.
    expect(next.broker.getSnapshot()).toMatchObject({ ...lost, status: 'authorizing' });
    // Whoever has closed the page in the browser asks again.
    openUrl.mockImplementation(async (url) => void (await fetch(url)));
    // With projects open, a second request replaces the waiting one instead of returning its
    // snapshot. The strict comparison also shows that keepsProjectsOpen is gone afterwards.
    expect(await next.broker.signIn()).toEqual({ status: 'signed_in', account: expect.anything() });
    await abandoned;
  });

  it('pauses agents before it ends', async () => {
    const fixture = await signedInBefore();
    const seen: string[] = [];
    // Records the status at the moment of the pause. Agents must be stopped while the account is
    // still there, so "signed_in" has to come before "reauth_required" in the list below.
    const started = fixture.start({ pauseAgents: async () => void seen.push(started.broker.getSnapshot().status) });
    await started.broker.initialize();
    await fixture.services.script({ service: 'token', status: 400, body: { error: 'invalid_grant' } });
    await expect(started.broker.getAccessCredential({ forceRefresh: true })).rejects.toThrow();
    expect([...seen, started.broker.getSnapshot().status]).toEqual(['signed_in', 'reauth_required']);
  });

  it('ends when the service no longer accepts it', async () => {
    const fixture = await signedInBefore();
    await fixture.services.script({ service: 'token', status: 400, body: { error: 'invalid_grant' } });
    const { broker } = fixture.start();
    expect(await broker.initialize()).toMatchObject({
      status: 'reauth_required',
      account: { id: 'local-account' },
      errorCode: 'session_expired',
    });
    // No answer went missing before this refusal, so the credentials are worthless and are
    // deleted. The start after it finds nothing and reports a plain sign-out without an error.
    expect(existsSync(fixture.credentialPath)).toBe(false);
    expect(await fixture.start().broker.initialize()).toEqual({ status: 'signed_out' });
  });

  it('survives that its token is replaced just before everything else fails', async () => {
    const fixture = await signedInBefore();
    // The renewal succeeds and only the account read after it fails. The replaced token must be
    // stored before that read, or the second start would send one that is used up.
    await fixture.services.script({ service: 'account', status: 500, body: {} });
    expect(await fixture.start().broker.initialize()).toMatchObject({ errorCode: 'network_unavailable' });
    expect(await fixture.start().broker.initialize()).toMatchObject({ status: 'signed_in' });
    expect(await refreshRequests(fixture)).toHaveLength(2);
  });
});

describe('access tokens', () => {
  it('are asked for once by everybody who needs a new one', async () => {
    const fixture = await authFixture();
    const { broker } = fixture.start();
    await broker.signIn();
    const first = await broker.getAccessCredential();
    // The tokens last 3,600,000 ms, so this leaves 100 seconds of slack for a slow run.
    expect(first.expiresAt).toBeGreaterThan(Date.now() + 3_500_000);
    // All three begin in the same turn, before any answer can arrive, so the later ones must join
    // the renewal under way. A second renewal with the same refresh token could be refused and end
    // the sign-in.
    const answers = await Promise.all([
      broker.getAccessCredential({ forceRefresh: true }),
      broker.getAccessCredential({ forceRefresh: true }),
      broker.refreshAccount().then(() => broker.getAccessCredential()),
    ]);
    expect(new Set(answers.map(({ accessToken }) => accessToken)).size).toBe(1);
    expect(answers[0].accessToken).not.toBe(first.accessToken);
    expect(await refreshRequests(fixture)).toHaveLength(1);
    expect(await fixture.start().broker.initialize()).toMatchObject({ status: 'signed_in' });
  });

  it('of an earlier sign-in do not replace those of a new one', async () => {
    const fixture = await authFixture();
    const { fetchImpl, held, holdBack } = lateAnswers();
    const { broker } = fixture.start({ fetchImpl });
    await broker.signIn();
    holdBack('/oauth/token');
    // Turning the rejection into a value keeps it handled while the test goes on, and allows it to
    // be compared later.
    const late = broker.getAccessCredential({ forceRefresh: true }).catch((error: Error) => error);
    await vi.waitFor(() => expect(held).toHaveLength(1));
    // Lets the token request of the new sign-in pass while the old renewal stays held.
    holdBack(undefined);
    await broker.signIn();
    const credential = await broker.getAccessCredential();
    held[0]!();
    expect(await late).toEqual(new Error('Ambrel sign-in has expired'));
    // Checked after the late answer has been dealt with: neither the credential in memory nor, as
    // the next start shows, the stored one has been overwritten by it.
    expect(await broker.getAccessCredential()).toEqual(credential);
    expect(await fixture.start().broker.initialize()).toMatchObject({ status: 'signed_in' });
  });

  it('are replaced in their last minute', async () => {
    const fixture = await authFixture();
    let now = 0;
    const { broker } = fixture.start({ now: () => now });
    await broker.signIn();
    // Expiry is at 3,600,000, so 60,001 ms remain and the token is kept. One millisecond later
    // exactly 60,000 remain, which already counts as the last minute.
    now = 3_539_999;
    const { accessToken, expiresAt } = await broker.getAccessCredential();
    expect(expiresAt).toBe(3_600_000);
    now += 1;
    expect(await broker.getAccessToken()).not.toBe(accessToken);
  });

  it('are replaced once for all operations that were refused with the same one', async () => {
    const fixture = await authFixture();
    const { broker } = fixture.start();
    await broker.signIn();
    const refused = await broker.getAccessToken();
    const operation = vi.fn(async (token: string) => {
      if (token === refused) throw new AmbrelAuthenticationError('Not this one');
      return token;
    });
    const run = () => broker.runWithAccessCredential(operation);
    const results = await Promise.all([run(), run()]);
    // Compares the first result with the current token and the second with the first, so both
    // operations ended with the same new token.
    expect(results).toEqual([await broker.getAccessToken(), results[0]]);
    expect(await refreshRequests(fixture)).toHaveLength(1);

    const failing = vi.fn(() => Promise.reject(new AmbrelAuthenticationError('No')));
    await expect(broker.runWithAccessCredential(failing)).rejects.toThrow('No');
    // One run with the present token and one with a new token; after that the error goes to the
    // caller, so a lasting refusal cannot loop.
    expect(failing).toHaveBeenCalledTimes(2);
  });
});

describe('signing out', () => {
  const signedOut = { status: 'signed_out', signOutReason: 'user_initiated' };

  async function expectNothingLeft(fixture: AuthFixture, { broker, snapshots }: ReturnType<AuthFixture['start']>) {
    expect(broker.getSnapshot()).toEqual(signedOut);
    expect(snapshots.at(-1)).toEqual(signedOut);
    expect(existsSync(fixture.credentialPath)).toBe(false);
    await expect(broker.getAccessToken()).rejects.toThrow('Ambrel sign-in has expired');
  }

  it('forgets and revokes the token, even if the service does not care', async () => {
    const fixture = await authFixture();
    const started = fixture.start();
    await started.broker.signOut();
    // Without a session there is no refresh token, hence no request to revoke one.
    expect(await revokedTokens(fixture)).toEqual([]);
    await started.broker.signIn();
    // The service records the request but breaks off. Signing out must still succeed, since the
    // user cannot do anything about it.
    await fixture.services.script({ service: 'revoke', fault: 'disconnect' });
    expect(await started.broker.signOut()).toEqual(signedOut);
    expect(await revokedTokens(fixture)).toEqual([expect.stringMatching(/^local-refresh-/)]);
    await expectNothingLeft(fixture, started);
  });

  type Broker = ReturnType<AuthFixture['start']>['broker'];
  const renewToken = (broker: Broker) => broker.getAccessCredential({ forceRefresh: true });
  const signIn = (broker: Broker) => broker.signIn();
  // The number is how many tokens must be revoked in the end. Signing out revokes the one the
  // session holds. A second is due where tokens arrive for a session already ended, or belong to a
  // sign-in that was aborted. In "the account of a new token" the replacement is already the
  // session's own, so 1 is enough.
  it.each<[string, string, (broker: Broker) => Promise<unknown>, number]>([
    ['a new token', '/oauth/token', renewToken, 2],
    ['the account of a new token', '/me', renewToken, 1],
    ['the account', '/me', (broker) => broker.refreshAccount(), 1],
    ['the tokens of another sign-in', '/oauth/token', signIn, 2],
    ['the account of another sign-in', '/me', signIn, 2],
  ])('is not undone by an answer that comes later: %s', async (_, address, begin, revocations) => {
    const fixture = await authFixture();
    const { fetchImpl, held, holdBack } = lateAnswers();
    const started = fixture.start({ fetchImpl });
    await started.broker.signIn();
    holdBack(address);
    const late = begin(started.broker).catch((error: Error) => error);
    // Signing out before this point could overtake the request itself, and the case of a late
    // answer would not be tested.
    await vi.waitFor(() => expect(held).toHaveLength(1));

    await started.broker.signOut();
    held[0]!();
    await late;
    await expectNothingLeft(fixture, started);
    // Tokens that came late are given back too.
    expect(await revokedTokens(fixture)).toHaveLength(revocations);
  });

  it('ends the wait for the browser', async () => {
    const fixture = await authFixture();
    const started = fixture.start({ openUrl: async () => {} });
    const signIn = started.broker.signIn();
    // Both start together so that the rejection has a handler before the sign-out causes it. The
    // first snapshot is "authorizing", which shows that there is a wait to end.
    await Promise.all([
      expect(signIn).rejects.toThrow('Ambrel authorization was cancelled'),
      vi.waitFor(() => expect(started.snapshots).toHaveLength(1)).then(() => started.broker.signOut()),
    ]);
    await expectNothingLeft(fixture, started);
  });

  it('counts while the key store is still being unlocked for the stored sign-in', async () => {
    const fixture = await authFixture();
    await fixture.start().broker.signIn();
    // Replaced by the real resolver as soon as the broker asks for the key store, which is why the
    // test waits for that call before using it.
    let unlock = (_: boolean) => {};
    const isAvailable = vi.fn(() => new Promise<boolean>((resolve) => (unlock = resolve)));
    const started = fixture.start({ secrets: { ...memorySecrets(), isAvailable } });
    const initialized = started.broker.initialize();
    await vi.waitFor(() => expect(isAvailable).toHaveBeenCalled());
    // The stored sign-in has not been opened yet, so there is no session to end. The sign-out
    // clears the file, and the initialization that continues after the unlocking must not bring
    // the account back.
    await started.broker.signOut();
    unlock(true);
    await initialized;
    await expectNothingLeft(fixture, started);
  });
});

describe('the balance', () => {
  it('is lowered by what the runtime observes and raised only by a later look at the account', async () => {
    const fixture = await authFixture();
    const { broker } = fixture.start();
    await broker.signIn();
    const balance = () => broker.getSnapshot().account?.powerBalanceAmount;
    // The delay keeps this look under way while the usage below is observed. Its answer of 1,000
    // dates from before that usage and must not raise the balance again.
    await fixture.services.script({ service: 'account', delayMs: 50 });
    const overtaken = broker.refreshAccount();
    broker.observeUsagePowerBalance(5);
    // Higher than the 5 seen before, so it is ignored: observations may arrive out of order, and
    // only the lowest holds.
    broker.observeUsagePowerBalance(8);
    expect(balance()).toBe(5);
    await overtaken;
    expect(balance()).toBe(5);
    await broker.refreshAccount();
    expect(balance()).toBe(1_000);
    for (const amount of [-1, Number.NaN]) {
      expect(() => broker.observeUsagePowerBalance(amount)).toThrow('Observed power balance is invalid');
    }
  });

  it('is looked at again and again while somebody is signed in', async () => {
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
    try {
      const fixture = await authFixture();
      const isUserThere = vi.fn(() => true);
      const { broker } = fixture.start({ isUserThere });
      const onError = vi.fn();
      expect(() => broker.startPeriodicAccountRefresh(onError, 999)).toThrow('Account refresh interval is invalid');
      broker.startPeriodicAccountRefresh(onError);
      // A tick while signed out must be skipped. An attempt would fail for want of a session and
      // reach onError, which is checked further down.
      vi.advanceTimersByTime(3_000);
      await broker.signIn();
      await fixture.services.setAccount({ powerBalanceAmount: 7 });
      vi.advanceTimersByTime(3_000);
      await vi.waitFor(() => expect(broker.getSnapshot().account?.powerBalanceAmount).toBe(7));
      expect(onError).not.toHaveBeenCalled();
      const looks = async () => (await fixture.services.requests('account')).length;
      // Advances the clock and expects exactly one more request. The count is taken anew each time
      // because the closing refreshAccount may add a request of its own; it also sees to it that
      // the look is over before the next begins.
      const look = async (afterMs: number) => {
        const before = await looks();
        vi.advanceTimersByTime(afterMs);
        await vi.waitFor(async () => expect(await looks()).toBe(before + 1));
        await broker.refreshAccount().catch(() => {}); // after it, or together with it
      };
      // The log hears when it begins and ends to fail.
      await fixture.services.script({ service: 'account', status: 500, body: {}, times: 1_000 });
      await look(3_000);
      await look(3_000);
      // Two looks have failed but only the change from working to failing is reported; the return
      // to working then adds a single call with undefined.
      expect(onError).toHaveBeenCalledOnce();
      await fixture.services.reset();
      await look(3_000);
      await vi.waitFor(() => expect(onError.mock.calls).toEqual([[expect.any(Error)], [undefined]]));

      isUserThere.mockReturnValue(false);
      const before = await looks();
      // The last look set the waiting time back to 0. Nineteen ticks of 3,000 ms make 57,000,
      // still under the 60,000 that apply without a user; the twentieth reaches it and looks.
      vi.advanceTimersByTime(57_000);
      expect(await looks()).toBe(before);
      await look(3_000);
      broker.dispose();
      expect(vi.getTimerCount()).toBe(0);
    } finally {
      vi.useRealTimers();
    }
  });
});
