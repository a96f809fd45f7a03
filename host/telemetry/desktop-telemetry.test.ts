/*
 * Checks telemetry from the start function down to the state file and the requests that go out. A
 * shared fixture starts the service repeatedly on one temporary folder, which stands for restarts
 * of the application, and collects the log entries. By default it has no account and no network,
 * and each test replaces only what it needs. The tests cover which events are accepted, batching,
 * waiting and expiry, bad answers, damaged files and the filter for repeated values.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { authFixture } from '../account/testing/auth-fixture.js';
import { createDistinctTelemetryValueTracker } from './distinct-telemetry-value-tracker.js';
import { type DesktopTelemetryInput, startDesktopTelemetry } from './start-desktop-telemetry.js';

const hour = 60 * 60 * 1_000;

// One test moves the clock by days, and those after it must see the real time again.
afterEach(() => void vi.useRealTimers());

/** The application with one data folder, started as often as the test wants. */
function fixture(changes: Partial<DesktopTelemetryInput> = {}) {
  const applicationDataRoot = temporaryFolder();
  const warnings: unknown[] = [];
  // Both ways of logging end in one list: a plain warning as its name, an entry with a source as a
  // pair of name and details.
  const log: DesktopTelemetryInput['log'] = {
    warn: (event) => void warnings.push(event),
    writeFrom: ({ event, details }) => void warnings.push([event, details]),
  };
  function start() {
    // The changes are spread last and replace whole values: a test that passes a config must give
    // all of it.
    const service = startDesktopTelemetry({
      config: { apiBaseUrl: 'https://api.invalid/', market: 'global' },
      applicationDataRoot,
      appVersion: '1.2.3',
      applicationSessionId: 'session',
      getAuthBroker: () => undefined,
      log,
      fetchImpl: () => Promise.reject(new Error('No network')),
      ...changes,
    });
    if (!service) throw new Error('Telemetry did not start');
    // Each start registers its own disposal, so a test that starts several services leaves no
    // interval behind.
    onTestFinished(() => service.dispose());
    return service;
  }
  return {
    applicationDataRoot,
    queuePath: join(applicationDataRoot, 'state', 'desktop-telemetry.json'),
    warnings,
    start,
  };
}

test('only listed events with listed properties are taken', () => {
  const service = fixture().start();
  // These sit exactly on the limits: 200 characters and 1,000,000,000. An event may also leave out
  // its properties.
  const taken: [string, Record<string, unknown>][] = [
    ['app.launch', { packaged: true }],
    ['runtime.command.complete', { command_type: 'x'.repeat(200), duration_ms: 1_000_000_000 }],
    ['settings.open', {}],
  ];
  // Among these are values one step past each limit, a name in the wrong case, and "toString",
  // which a lookup in a plain object would have found.
  const refused: [string, Record<string, unknown>][] = [
    ['app.launch', { packaged: null }],
    ['app.launch', { packaged: true, path: '/home/user' }],
    ['App.Launch', {}],
    ['toString', {}],
    ['runtime.command.complete', { command_type: 'x'.repeat(201) }],
    ['runtime.command.complete', { duration_ms: 1_000_000_001 }],
    ['runtime.command.complete', { duration_ms: Number.NaN }],
    ['settings.open', { source: ['settings_window'] }],
  ];
  for (const [name, properties] of taken) expect(service.track(name, properties), name).toBe(true);
  for (const [name, properties] of refused) expect(service.track(name, properties), name).toBe(false);
  // A refused event leaves nothing in the queue.
  expect(service.pendingCount()).toBe(taken.length);
});

test('events go out in small batches, with the account and without, and only once', async () => {
  const { services, start: signInApplication } = await authFixture();
  const { broker } = signInApplication();
  const { warnings, start } = fixture({
    config: { apiBaseUrl: services.addresses.apiBaseUrl, market: 'global', buildNumber: '7' },
    getAuthBroker: () => broker,
    fetchImpl: fetch,
  });
  const service = start();
  // Sent before signing in, so this batch of one must go out without an Authorization header.
  service.track('app.launch', { packaged: false });
  await service.flush();
  await broker.signIn();
  // The 25th event starts an upload, which picks its 25 events at once. The last five only join it
  // and stay queued.
  for (let count = 0; count < 30; count += 1) service.track('settings.open', { source: `${count}` });
  await service.flush(); // joins the one that the 25th event has begun
  expect(service.pendingCount()).toBe(5);
  await service.flush();
  expect(service.pendingCount()).toBe(0);
  expect(warnings).toEqual([]);

  const requests = await services.requests('telemetry');
  const batches = requests.map(({ body }) => body as unknown[]);
  // One event from before the sign-in, then the 30 later ones as 25 and 5.
  expect(batches.map(({ length }) => length)).toEqual([1, 25, 5]);
  expect(requests.map(({ headers }) => Boolean(headers.authorization))).toEqual([false, true, true]);
  expect(batches[0]?.[0]).toEqual({
    event_type: 2,
    launch_time: expect.any(Number),
    time: expect.any(Number),
    ver: '1',
    eid: 'app.launch',
    did: requests[0]?.headers.did,
    platform: 'Desktop',
    app_version: '1.2.3',
    ext: {
      packaged: false,
      client_event_id: expect.any(String),
      desktop_session_id: 'session',
      market: 'global',
      os: process.platform,
      arch: process.arch,
      build_number: '7',
    },
  });
});

test('without a network events wait over a restart for three days, and the log hears of it once', async () => {
  // Only the date is faked. Timers and promises go on as usual, so awaiting a flush still works.
  vi.useFakeTimers({ toFake: ['Date'] });
  const { queuePath, warnings, start } = fixture();
  const first = start();
  first.track('app.launch', { packaged: true });
  // After this the first event is 48 hours old, still within the limit of 72.
  vi.setSystemTime(Date.now() + 48 * hour);
  first.track('app.close', { session_duration_ms: 5 });
  await first.flush();
  // The second attempt fails as well but must not add another warning.
  await first.flush();
  expect(warnings).toEqual([['telemetry.batch-deferred', { count: 2, error: 'No network' }]]);
  first.dispose();

  const stored = JSON.parse(readFileSync(queuePath, 'utf8'));
  // Copied from a valid event with a fresh id, so that only the unlisted path property can rule it
  // out.
  const foreign = { ...stored.events[0], id: randomUUID(), properties: { packaged: true, path: '/home/user' } };
  writeFileSync(queuePath, JSON.stringify({ ...stored, events: [...stored.events, foreign, 'damaged'] }));
  // The file holds four entries: the two real events are read, the foreign one and the bare string
  // are not.
  expect(start().pendingCount()).toBe(2);
  // The first event is now 48 + 25 = 73 hours old and expires, while the second has reached only
  // 25.
  vi.setSystemTime(Date.now() + 25 * hour);
  expect(start().pendingCount()).toBe(1);
});

test('an answer that is no success keeps the events', async () => {
  // Both have status 200, so only the body can make them fail. The second is not JSON and gets the
  // code "invalid". Each response is used once, since its body can be read only once.
  const answers = [new Response('{"success":false,"code":"BUSY"}'), new Response('<html>')];
  for (const [answer, error] of [
    [answers[0], 'analytics response 200/BUSY'],
    [answers[1], 'analytics response 200/invalid'],
  ] as const) {
    const { warnings, start } = fixture({ fetchImpl: async () => answer! });
    const service = start();
    service.track('settings.open');
    await service.flush();
    expect(service.pendingCount()).toBe(1);
    expect(warnings).toEqual([['telemetry.batch-deferred', { count: 1, error }]]);
  }
});

test('a queue or installation that is damaged begins anew, and a folder that cannot be written ends in no telemetry', () => {
  const { applicationDataRoot, queuePath, start } = fixture();
  // The folder must exist before the damaged files can be put there, as no service has been
  // started yet.
  mkdirSync(join(applicationDataRoot, 'state'));
  writeFileSync(queuePath, '{');
  const identityPath = join(applicationDataRoot, 'state', 'desktop-installation.json');
  writeFileSync(identityPath, '{"did":"no id"}');
  expect(start().pendingCount()).toBe(0);
  const { did } = JSON.parse(readFileSync(identityPath, 'utf8'));
  start();
  // The first start replaced the damaged identity, and the second has to find that id again and
  // not make another.
  expect(JSON.parse(readFileSync(identityPath, 'utf8')).did).toBe(did);

  const warnings: unknown[] = [];
  // The data folder is given as a path that is really a file, so no state folder can be made below
  // it. Resolving the installation id then throws, and the start function logs this and returns
  // nothing.
  const input = {
    applicationDataRoot: queuePath,
    log: { warn: (event: string) => void warnings.push(event), writeFrom() {} },
  };
  expect(() => fixture(input).start()).toThrow('Telemetry did not start');
  expect(warnings).toEqual(['telemetry.start-failed']);
});

test('a value counts when it differs from the last one', () => {
  const values: string[] = [];
  const report = createDistinctTelemetryValueTracker((value: string) => void values.push(value));
  for (const status of ['signed_in', 'signed_in', 'refreshing', 'signed_in']) report(status);
  // Only neighbours are compared: the repeated "signed_in" is dropped, but it counts again after
  // "refreshing".
  expect(values).toEqual(['signed_in', 'refreshing', 'signed_in']);
});
