/*
 * Checks how one credential request serves many callers, how a refused token leads to a renewed
 * one, and what the agent loop sees of it. Ports made here stand in for the host, and each message
 * the client posts lands in `questions`. Some tests answer by hand, by the place of the question,
 * to fix the order of events; others call answerAlways, which swaps in a client whose port answers
 * by itself. The helpers share `questions` and `client`, which are set anew before each test.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { classifyAgentError } from '../../shared/failures/classify-agent-error.js';
import { isAmbrelAuthenticationFailure, RuntimeAuthTokenClient } from './runtime-auth-token-client.js';

interface Question {
  requestId: string;
  purpose: string;
  forceRefresh?: true;
}

/**
 * An answer without both addresses is no credential to the client, so each usable one carries
 * them.
 */
const bases = { apiBaseUrl: 'http://api', openApiBaseUrl: 'http://open-api' };
const credential = (accessToken: string, seconds = 3_600) => ({
  accessToken,
  expiresAt: Date.now() + seconds * 1_000,
  ...bases,
});

let questions: Question[];
let client: RuntimeAuthTokenClient;

/** Answers the question at that place; the host has one for each that was posted. */
function answer(place: number, members: object): boolean {
  const { requestId } = questions[place] ?? {};
  return client.accept({ kind: 'runtime.host.auth-token.result', requestId, ok: true, ...members });
}

/** Lets the host answer by itself from now on, with the token of the moment and a new one whenever somebody insists. */
function answerAlways(accessToken: string) {
  const host = { accessToken, renewals: 0, accountId: 'ada' };
  const port = {
    postMessage(message: object) {
      const { requestId, forceRefresh } = message as Question;
      questions.push(message as Question);
      if (forceRefresh) host.accessToken = `renewed-${++host.renewals}`;
      const { accountId } = host;
      const answered = { kind: 'runtime.host.auth-token.result', requestId, ok: true, accountId };
      const given = credential(host.accessToken);
      // The answer comes after postMessage has returned, when the client has noted the request as
      // under way and others can join it. Its content was fixed at the time of the question, so a
      // later change to `host` does not touch it.
      queueMicrotask(() => client.accept({ ...answered, ...given }));
    },
    on: () => {},
  };
  const accounts: string[] = [];
  client = new RuntimeAuthTokenClient({ port, onAccount: (accountId) => void accounts.push(accountId) });
  return { host, accounts };
}

/** Resolves when everything that is ready to run has run. */
const settled = () => new Promise((resolve) => setImmediate(resolve));

beforeEach(() => {
  questions = [];
  const port = { postMessage: (message: object) => void questions.push(message as Question), on: () => {} };
  // The client waits at least 25 ms, so 30 stays 30 and is the number in the timeout message.
  client = new RuntimeAuthTokenClient({ port, requestTimeoutMs: 30 });
});

describe('a credential', () => {
  it('is asked for once, however many want it for whatever purpose', async () => {
    // The first call posts before it returns, so the two after it find its request under way. Only
    // its purpose reaches the host.
    const wanted = [client.getAmbrelCliCredential(), client.getLLMGatewayCredential(), client.getAmbrelApiCredential()];
    expect(questions).toEqual([
      { kind: 'runtime.host.auth-token', requestId: expect.stringMatching(/^[\da-f-]{36}$/), purpose: 'ambrel-cli' },
    ]);
    expect(answer(0, credential('one'))).toBe(true);
    expect((await Promise.all(wanted)).map(({ accessToken }) => accessToken)).toEqual(['one', 'one', 'one']);
  });

  it('is that of whoever is signed in at the moment, and says who that is', async () => {
    const { host, accounts } = answerAlways('of Ada');
    await client.getAmbrelCliCredential();
    Object.assign(host, { accessToken: 'of Ben', accountId: 'ben' });
    expect(await client.getAmbrelCliCredential()).toMatchObject({ accessToken: 'of Ben', accountId: 'ben' });
    expect(accounts).toEqual(['ada', 'ben']);
  });

  it('is renewed once for all who insist, after the request that was under way', async () => {
    const ordinary = client.getAmbrelCliCredential();
    // All three wait for the ordinary request first. When it settles, the first to go on posts the
    // forced one; the other two look again, find that one under way and share it. Four calls make
    // two questions.
    const renewed = [1, 2, 3].map(() => client.getAmbrelCliCredential({ forceRefresh: true }));
    answer(0, credential('old'));
    expect((await ordinary).accessToken).toBe('old');
    await settled();
    expect(questions.map(({ forceRefresh }) => forceRefresh)).toEqual([undefined, true]);
    answer(1, credential('new'));
    for (const one of await Promise.all(renewed)) expect(one.accessToken).toBe('new');
  });

  it('still comes for the others when one stops waiting', async () => {
    const impatient = new AbortController();
    const left = client.getAmbrelCliCredential({ signal: impatient.signal });
    const waiting = client.getAmbrelCliCredential();
    // Rejects only this caller's promise, with the very reason given here; the request itself goes
    // on.
    impatient.abort(new Error('No longer needed'));
    await expect(left).rejects.toThrow('No longer needed');
    answer(0, credential('one'));
    expect((await waiting).accessToken).toBe('one');
    await expect(client.getAmbrelCliCredential({ signal: impatient.signal })).rejects.toThrow('No longer needed');
    expect(questions).toHaveLength(1);
  });

  // The last column is what classifyAgentError makes of the error. In the fourth row the host
  // claims success, but NaN is not a finite expiry; no error text came along, so the message is
  // CredentialError's own.
  it.each([
    [{ ok: false, error: 'Ambrel sign-in has expired' }, 'Ambrel sign-in has expired', 'auth_required'],
    [{ ok: false, error: 'fetch failed' }, 'fetch failed', 'network_unavailable'],
    [{ ok: false, error: 'Ambrel cannot be reached' }, 'Ambrel cannot be reached', 'network_unavailable'],
    [{ ...credential('one'), expiresAt: Number.NaN }, 'Ambrel authentication is required', 'auth_required'],
    [{ ...credential(''), error: 'No token' }, 'No token', 'unknown'],
  ])('that does not come fails with what the host said', async (members, message, category) => {
    const missing = client.getAmbrelCliCredential();
    answer(0, members);
    const error = await missing.catch((reason: unknown) => reason);
    expect(error).toMatchObject({ message });
    expect(classifyAgentError(error)).toBe(category);
  });

  it('that comes too late is dropped', async () => {
    await expect(client.getAmbrelCliCredential()).rejects.toThrow(
      'Ambrel credential request did not respond within 30ms',
    );
    // The timeout has taken the question away, so nobody gets this token. True says only that the
    // message was of the client's kind.
    expect(answer(0, credential('late'))).toBe(true);
    // The timed-out request no longer counts as under way, so a second question goes out. The
    // catch is for the rejection that close() causes below.
    client.getAmbrelCliCredential().catch(() => {});
    expect(questions).toHaveLength(2);
    client.close();
  });

  it('is not waited for once the client is closed', async () => {
    // The second call joins the first one's request. When that fails it would normally force a
    // renewal of its own; after close() it passes the failure on, which leaves one question.
    const refused = [client.getAmbrelCliCredential(), client.getCredentialAfterRejection('ambrel-cli', 'old')];
    client.close();
    for (const one of refused) {
      await expect(one).rejects.toThrow('Agent Runtime closed the Ambrel credential request');
    }
    expect(questions).toHaveLength(1);
    expect(client.accept({ kind: 'runtime.host.html-render.result', ok: true })).toBe(false);
  });
});

describe('after a refusal', () => {
  it('all who were refused get the same new credential', async () => {
    const { host } = answerAlways('old');
    const operation = vi.fn(async ({ accessToken }: { accessToken: string }) => {
      if (accessToken === 'old') throw new Error('Request failed with 401 Unauthorized');
      return accessToken;
    });
    // All three start with 'old' and are refused. Each asks again without force, still gets 'old',
    // and only then insists; the first to insist renews and the other two join it.
    const results = [1, 2, 3].map(() => client.runWithCredential('ambrel-api', operation));
    expect(await Promise.all(results)).toEqual(Array(3).fill('renewed-1'));
    // The refusal of a request that was slower finds the new credential.
    expect((await client.getCredentialAfterRejection('ambrel-api', 'old')).accessToken).toBe('renewed-1');
    expect(host.renewals).toBe(1);
  });

  it('the failure of the request under way does not end the search', async () => {
    client.getAmbrelCliCredential().catch(() => {});
    const renewed = client.getCredentialAfterRejection('ambrel-cli', 'old');
    // With no current credential to compare, the client goes on to a forced request, which is the
    // second question.
    answer(0, { ok: false, error: 'fetch failed' });
    await settled();
    answer(1, credential('new'));
    expect((await renewed).accessToken).toBe('new');
  });

  it.each([
    [403, 2],
    [500, 1],
  ])('a response with status %i is asked for %i times', async (status, times) => {
    answerAlways('old');
    // A new Response for each call, because the client cancels the body of a refused one before
    // the second attempt.
    const operation = vi.fn(async () => new Response('Sorry', { status }));
    expect((await client.runWithCredential('ambrel-api', operation)).status).toBe(status);
    expect(operation).toHaveBeenCalledTimes(times);
  });

  // The number must stand alone: 4010 contains 401 and 400012 contains 40001, yet neither counts.
  // Nor does a plain object with status 401.
  it.each([
    [new Error('Request failed with 401 Unauthorized'), true],
    ['{"code": "40001"}', true],
    ['Token is expired', true],
    ['API key is incorrect', true],
    ['unauthorised', true],
    [new Error('status 4010'), false],
    ['code: 400012', false],
    [{ status: 401, message: 'unauthorized' }, false],
    [undefined, false],
  ])('%j is recognised as one: %s', (value, expected) => {
    expect(isAmbrelAuthenticationFailure(value)).toBe(expected);
  });
});

describe('the agent loop', () => {
  it('reads the shared credential and never sees a refresh token', async () => {
    answerAlways('one');
    const store = client.createPiOAuthCredentialStore();
    const tokens = { access: 'one', refresh: 'pchgyg-vnwo-uprtj', expires: expect.any(Number) };
    expect(await store.read('ambrel')).toEqual({ type: 'oauth', ...tokens });
    expect(await store.read('other')).toBeUndefined();
    expect(await store.list()).toEqual([{ providerId: 'ambrel', type: 'oauth' }]);
    // The host still gives 'one', the token named as refused, so the client insists and gets
    // 'renewed-1'. The refresh value passed in is not read.
    const renewed = await client.piOAuthConfig().refreshToken({ access: 'one', refresh: '', expires: 0 });
    expect(renewed).toMatchObject({ access: 'renewed-1', refresh: tokens.refresh });
  });

  it('updates one credential after the other, also after a failure', async () => {
    answerAlways('one');
    const store = client.createPiOAuthCredentialStore();
    const steps: string[] = [];
    const update = (name: string, fails = false) =>
      store.modify('ambrel', async () => {
        steps.push(`${name} begins`);
        await settled();
        steps.push(`${name} ends`);
        if (fails) throw new Error(name);
        return undefined;
      });
    // Both are queued before either has run. The failure reaches the caller of the first, while
    // the queue goes on from a copy that swallows it.
    const first = update('first', true);
    const second = update('second');
    await expect(first).rejects.toThrow('first');
    expect(await second).toMatchObject({ access: 'one' });
    expect(steps).toEqual(['first begins', 'first ends', 'second begins', 'second ends']);
  });
});
