// @vitest-environment happy-dom
import { act, useEffect } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import type { AuthSnapshot } from '../../../shared/contracts/authentication.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { earlyAuthSnapshot } from '../../app/bridge/early-auth-snapshot.js';
import { LocaleProvider } from '../../app/locale/locale-provider.js';
import { FakeAmbrelDesktop, sampleAuth } from '../../testing/fake-ambrel-desktop.js';
import { renderPage } from '../../testing/render-page.js';
import { AuthGate } from './auth-gate.js';

// Runs after a failed test too: with fake timers left on, the real `setTimeout` that `settle`
// waits for would never fire in the tests that follow.
afterEach(() => void vi.useRealTimers());

/**
 * The child is plain text, so a page that reads exactly `the window` proves that the gate is open.
 * `settle` lets one timer pass inside `act`, by which time the first snapshot has been read and
 * drawn. `text` and `button` are functions because each drawing can change what they find.
 */
function renderGate(desktop: FakeAmbrelDesktop) {
  const page = renderPage(<AuthGate>the window</AuthGate>, { bridge: desktop });
  const settle = () => act(async () => void (await new Promise((resolve) => setTimeout(resolve))));
  return {
    ...page,
    settle,
    text: () => page.container.textContent,
    button: () => page.container.querySelector('button'),
  };
}

const signedOut: AuthSnapshot = { status: 'signed_out' };
/**
 * The heading and the error are compared as parts, the button's text as a whole. The last row has
 * the status `signed_in` but no account, and that alone does not open the gate.
 */
const cards: [auth: AuthSnapshot, heading: string, button: string, error?: string][] = [
  [signedOut, 'Continue with your Ambrel account', 'Sign in to Ambrel'],
  [{ ...signedOut, signOutReason: 'user_initiated' }, 'You’re safely signed out', 'Sign in again'],
  [{ status: 'reauth_required', errorCode: 'session_expired' }, 'Continue with', 'Sign in again', 'sign-in expired'],
  [{ ...signedOut, error: 'ECONNREFUSED 10.0.0.7' }, 'Continue with', 'Sign in to Ambrel', 'Unable to sign in'],
  [{ status: 'signed_in' }, 'Continue with', 'Sign in to Ambrel'],
];

test.each(cards)('%o shows the sign-in card', async (auth, heading, button, error) => {
  const page = renderGate(new FakeAmbrelDesktop({ auth }));
  await page.settle();
  expect(page.container.querySelector('h1')?.textContent).toContain(heading);
  expect(page.button()?.textContent).toBe(button);
  expect(page.container.querySelector('[role=alert]')?.textContent ?? '').toContain(error ?? '');
  // What the host reports may hold addresses and system codes; the card shows a translated
  // sentence in its place.
  expect(page.text()).not.toContain('ECONNREFUSED');
});

// The report is offered for either of two reasons: the snapshot carries an error, or
// `offersFeedback` is set. Being signed out without an error is not enough.
test('who cannot sign in can report that, and the settings always take a report', async () => {
  const offered = async (auth: AuthSnapshot, inSettings = false) => {
    const gate = <AuthGate offersFeedback={inSettings}>the window</AuthGate>;
    const page = renderPage(gate, { bridge: new FakeAmbrelDesktop({ auth }) });
    await act(async () => void (await new Promise((resolve) => setTimeout(resolve))));
    const text = page.container.textContent;
    page.unmount();
    return text.includes('Report a problem');
  };
  expect(await offered(signedOut)).toBe(false);
  expect(await offered({ ...signedOut, error: 'ECONNREFUSED' })).toBe(true);
  expect(await offered(signedOut, true)).toBe(true);
});

test('the card says before a sign-in that it will not be kept', async () => {
  const desktop = new FakeAmbrelDesktop({ auth: { ...signedOut, lastsUntilClosed: true } });
  // Never settles, so the card stays in the state `authorizing` after the click.
  desktop.answer('signIn', () => new Promise(() => {}));
  const page = renderGate(desktop);
  await page.settle();
  const note = 'This system has no key store, so you will sign in again at each start.';
  expect(page.text()).toContain(note);
  act(() => page.button()?.click());
  // Pressing the button replaces the whole snapshot, so this holds only because the gate copies
  // `lastsUntilClosed` into the new one.
  expect(page.text()).toContain(note);
  act(() => desktop.pushAuth(signedOut));
  expect(page.text()).not.toContain(note);
});

test('the window shows while an account is known, also without a connection, and goes when it signs out', async () => {
  const desktop = new FakeAmbrelDesktop({ auth: { status: 'refreshing' } });
  const page = renderGate(desktop);
  // The same words have two causes: here no snapshot has been read yet, and after `settle` there
  // is one with the status `refreshing`.
  expect(page.text()).toBe('Restoring your session…');
  await page.settle();
  expect(page.text()).toBe('Restoring your session…');
  // An error code alone does not close the window, as long as the account and `signed_in` are
  // there.
  act(() => desktop.pushAuth({ ...sampleAuth, errorCode: 'network_unavailable' }));
  expect(page.text()).toBe('the window');
  act(() => desktop.pushAuth({ ...signedOut, signOutReason: 'user_initiated' }));
  expect(page.text()).not.toContain('the window');
});

/**
 * Sends a command from an effect, so that the test can see when the content first asks for
 * something.
 */
function Content() {
  useEffect(() => void ambrelDesktop()?.invoke({ type: 'bootstrap' }), []);
  return 'the window';
}

test('with an early answer the window shows at once, and asks for its content after it has told its language', async () => {
  const desktop = new FakeAmbrelDesktop({ auth: sampleAuth });
  // The bridge is there just long enough for the early question. Afterwards `getAuthSnapshot`
  // never answers, so only the early answer can open the window in the first drawing.
  const removeBridge = desktop.install();
  await earlyAuthSnapshot.ask();
  removeBridge();
  desktop.answer('getAuthSnapshot', () => new Promise(() => {}));
  const gate = (
    <LocaleProvider>
      <AuthGate>
        <Content />
      </AuthGate>
    </LocaleProvider>
  );
  expect(renderPage(gate, { bridge: desktop }).container.textContent).toBe('the window');
  // React runs the effects of children before those of their parents, so an ordinary effect in the
  // provider would send the language after `bootstrap`.
  expect(desktop.commands.map(({ type }) => type)).toEqual(['app.locale.set', 'bootstrap']);
  // The answer has aged by the next time.
  expect(renderPage(gate, { bridge: desktop }).container.textContent).toBe('Restoring your session…');
});

test('a failed first read is repeated, and an old one does not undo a push', async () => {
  const desktop = new FakeAmbrelDesktop();
  // Holds the `resolve` of each read, so that the test decides when an answer arrives.
  const answers: ((auth: AuthSnapshot) => void)[] = [];
  desktop.answer('getAuthSnapshot', () => new Promise((resolve) => answers.push(resolve)));
  const page = renderGate(desktop);
  // The push overtakes the first read, which is still open. The answer that comes after it is
  // older and must not sign the user out again.
  act(() => desktop.pushAuth(sampleAuth));
  await act(async () => answers[0]?.(signedOut));
  expect(page.text()).toBe('the window');
  page.unmount();

  let reads = 0;
  const failing = new FakeAmbrelDesktop();
  failing.answer('getAuthSnapshot', async () => {
    reads += 1;
    if (reads === 1) throw new Error('not ready');
    return sampleAuth;
  });
  // Switched on before the gate is drawn, so that the timer for the repeated read is a fake one as
  // well. The second read has to come within 500 ms.
  vi.useFakeTimers();
  const second = renderGate(failing);
  await act(() => vi.advanceTimersByTimeAsync(500));
  expect(second.text()).toBe('the window');
});

test('who has closed the page in the browser can give up and begin anew', async () => {
  const desktop = new FakeAmbrelDesktop({ auth: signedOut });
  let abandon = (_reason: Error) => {};
  desktop.answer('signIn', () => new Promise((_, reject) => (abandon = reject)));
  const page = renderGate(desktop);
  await page.settle();
  act(() => page.button()?.click());
  // A click made by script is not the second half of a double click, so the cancel button accepts
  // it.
  await act(async () => page.container.querySelector<HTMLElement>('.auth-gate__cancel')?.click());
  // The rejection makes the gate read the snapshot once more. Only a sign-out reason or a status
  // other than `signed_out` found there keeps the error message away.
  await act(async () => abandon(new Error('Ambrel authorization was cancelled')));
  expect(desktop.calls.map(({ method }) => method)).toContain('signOut');
  expect(page.container.querySelector('[role=alert]')).toBeNull();
  expect(page.button()?.disabled).toBe(false);
});

test('a sign-in that was given up says nothing any more once another one has succeeded', async () => {
  const desktop = new FakeAmbrelDesktop({ auth: signedOut });
  let abandon = (_reason: Error) => {};
  desktop.answer('signIn', () => new Promise((_, reject) => (abandon = reject)));
  const page = renderGate(desktop);
  await page.settle();
  act(() => page.button()?.click());
  // Set after the click, so that the read following the rejection finds an account. The gate then
  // takes over that snapshot and drops the failure.
  desktop.answer('getAuthSnapshot', async () => sampleAuth);
  await act(async () => abandon(new Error('Ambrel authorization was cancelled')));
  expect(page.text()).toBe('the window');
});

// With an account and `keepsProjectsOpen` the status no longer matters, so neither
// `reauth_required` nor `authorizing` takes the window away.
test('the window stays while a lost sign-in is renewed', async () => {
  const lost = { ...sampleAuth, status: 'reauth_required', keepsProjectsOpen: true } as const;
  const desktop = new FakeAmbrelDesktop({ auth: lost });
  const page = renderGate(desktop);
  await page.settle();
  expect(page.text()).toBe('the window');
  act(() => desktop.pushAuth({ ...lost, status: 'authorizing' }));
  expect(page.text()).toBe('the window');
});

test('pressing the button signs in once; a failure is logged and can be tried again', async () => {
  const desktop = new FakeAmbrelDesktop({ auth: signedOut });
  // Filled anew by each call of `signIn`, so after the second click it settles the second attempt.
  let finish: { resolve(auth: AuthSnapshot): void; reject(error: Error): void } | undefined;
  desktop.answer('signIn', () => new Promise((resolve, reject) => (finish = { resolve, reject })));
  const page = renderGate(desktop);
  await page.settle();
  act(() => page.button()?.click());
  expect(page.button()?.disabled).toBe(true);
  expect(page.button()?.textContent).toBe('Complete authorization in your browser…');
  // The desktop still says signed out and gives no reason, so this counts as a real failure and is
  // logged.
  await act(async () => finish?.reject(new Error('abandoned')));
  expect(page.container.querySelector('[role=alert]')?.textContent).toContain('Unable to sign in right now');
  expect(desktop.calls.findLast(({ method }) => method === 'reportClientLog')?.arguments).toEqual([
    { level: 'error', event: 'renderer.auth.sign-in-failed', details: { name: 'Error', message: 'abandoned' } },
  ]);

  act(() => page.button()?.click());
  await act(async () => finish?.resolve(sampleAuth));
  expect(page.text()).toBe('the window');
});
