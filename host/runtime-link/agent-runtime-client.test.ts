/*
 * Drives AgentRuntimeClient against a forked fake runtime. The steps of a request tell that
 * process what to post, answer or refuse, and its manners, handed over in the environment, decide
 * how it starts and ends. Most tests build their client with `linked`, which records events, log
 * entries and forks, and then check the order and the number of what was recorded.
 */
import { fileURLToPath } from 'node:url';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { type ForkBackgroundProcess, forkBackgroundProcess } from '../../packages/desktop-shell/index.js';
import type { RuntimeCommand } from '../../shared/contracts/runtime-commands.js';
import type { RuntimeQuery } from '../../shared/contracts/runtime-queries.js';
import { RuntimeFailureError } from '../asset-access/runtime-failure-error.js';
import { AgentRuntimeClient, type AgentRuntimeClientDependencies } from './agent-runtime-client.js';
import { RuntimeProcessSupervisor } from './runtime-process-supervisor.js';
import type { FakeRuntimeManners, FakeRuntimeStep } from './testing/fake-runtime.js';

const runtimeEntry = fileURLToPath(new URL('./testing/fake-runtime.ts', import.meta.url));

/** A request that tells the fake runtime what to do. */
const command = (...steps: FakeRuntimeStep[]) => ({ type: 'vevavi.autoLayout', steps }) as unknown as RuntimeCommand;
const query = (...steps: FakeRuntimeStep[]) => ({ type: 'vevavi.transfer.export', steps }) as unknown as RuntimeQuery;

/**
 * `manners` reach the fake runtime as JSON in FAKE_RUNTIME. `changes` are spread last, so they
 * replace any default here, the supervisor with its backoff of 1 ms included.
 */
function linked(manners: FakeRuntimeManners = {}, changes: Partial<AgentRuntimeClientDependencies> = {}) {
  const events: unknown[] = [];
  const log = vi.fn();
  const fork = vi.fn<ForkBackgroundProcess>((options) =>
    forkBackgroundProcess({ ...options, environment: { FAKE_RUNTIME: JSON.stringify(manners) } }),
  );
  const client = new AgentRuntimeClient({
    databasePath: '/data/workspace.sqlite',
    repoRoot: '/app',
    artifactRoot: '/data/artifacts',
    agentDataRoot: '/data/agent',
    scratchRoot: '/scratch',
    managedProjectsRoot: '/data/projects',
    hostExecutablePath: '/bin/host',
    migrationRunId: 'run',
    migrationSourceWorkspaceVersion: 4,
    migrationTargetWorkspaceVersion: 11,
    runtimeVersion: '0.1.24',
    market: 'cn',
    locale: 'zh-CN',
    skillMediaBaseUrl: 'https://media.invalid/desktop',
    membershipPageUrl: 'https://ambrel.test/member',
    apiBaseUrl: 'https://api.invalid',
    openApiBaseUrl: 'https://openapi.invalid',
    runtimeEntry,
    fork,
    writeLog: log,
    eventSink: (event) => void events.push(event),
    getAuthBroker: () => undefined,
    htmlRenderBroker: { render: () => new Promise(() => {}) },
    prepareSnapshot: async (snapshot) => snapshot,
    prepareSnapshotDelta: async (delta) => delta,
    supervisor: new RuntimeProcessSupervisor({ backoffMs: [1] }),
    ...changes,
  });
  // Runs after a failed expectation too, so no process outlives its test.
  onTestFinished(() => client.stop());
  return { client, events, log, fork };
}

describe('the process', () => {
  test('starts with the first requests, once, and knows what it needs', async () => {
    const { client, fork, log } = linked();
    expect(fork).not.toHaveBeenCalled();
    // Both requests are made before either can be answered, so they have to share one start; a
    // start for each would show as two forks.
    const [launch, second] = await Promise.all([
      client.query(query('answer-arguments')),
      client.invoke(command({ print: ' hello \n' }, { answer: 2 })),
    ]);
    expect(fork).toHaveBeenCalledOnce();
    expect(second).toBe(2);
    // What the process was launched with, as it reports it itself. Numbers arrive as text: the
    // workspace versions 4 and 11 are '4' and '11' here. The id is made by the host, so only its
    // form can be checked.
    expect(launch).toEqual([
      '/data/workspace.sqlite',
      '/app',
      '/data/artifacts',
      '/data/agent',
      '/scratch',
      '/data/projects',
      '/bin/host',
      'run',
      '4',
      '11',
      '2',
      expect.stringMatching(/^[0-9a-f-]{36}$/),
      '0.1.24',
      'cn',
      'zh-CN',
      'https://media.invalid/desktop',
      'https://ambrel.test/member',
    ]);
    // Printed output is not tied to the answers and may be logged after them, hence the wait. The
    // spaces and the line break around the word are gone by then.
    await vi.waitFor(() => expect(log).toHaveBeenCalledWith('info', 'utility.stdout', { message: 'hello' }));
  });

  test('fails every request when it crashes, and starts again for the next one', async () => {
    const { client, fork, log } = linked();
    // The first two have no steps and stay unanswered; the third makes the process exit with code
    // 3, which has to fail all of them.
    const requests = [client.query(query()), client.query(query()), client.query(query({ exit: 3 }))];
    for (const request of requests) {
      const error = { message: 'Agent Runtime exited (3)', code: 'agent_runtime_exited' };
      await expect(request).rejects.toMatchObject(error);
    }
    // One exit counts as one crash, however many requests it fails.
    expect(log).toHaveBeenCalledWith('error', 'utility.process-exited', {
      code: 3,
      supervisor: expect.objectContaining({ consecutiveCrashes: 1, stopped: false }),
    });
    expect(await client.query(query({ answer: 'back' }))).toBe('back');
    expect(fork).toHaveBeenCalledTimes(2);
  });

  test('is refused when it does not fit, and what it says reaches nobody', async () => {
    const { client, events, fork } = linked({
      announcement: { runtimeVersion: '0.1.23' },
      afterwards: { type: 'agent.activity' },
    });
    // The protocol numbers in the message agree. What does not fit is the runtime version: 0.1.23
    // is announced, and the host was built with 0.1.24.
    const mismatch = 'Agent Runtime protocol mismatch: Host v2, Runtime v2';
    await expect(client.start()).rejects.toThrow(mismatch);
    await expect(client.query(query())).rejects.toThrow(mismatch);
    // A refused process is not kept, so the second request forks another one and is refused in the
    // same way.
    expect(fork).toHaveBeenCalledTimes(2);
    expect(events).toEqual([]);
  });

  test.each<[FakeRuntimeManners, string]>([
    [{ announcement: 'none' }, 'Agent Runtime protocol handshake timed out'],
    [{ exitAtStart: 1 }, 'Agent Runtime exited (1)'],
  ])('fails its start with %o', async (manners, message) => {
    // The silent runtime has to run into the limit, so that is only 300 ms. The one that exits
    // gets 20 seconds, so that its exit and not the limit ends the start.
    const { client } = linked(manners, { handshakeTimeoutMs: manners.announcement ? 300 : 20_000 });
    await expect(client.query(query())).rejects.toThrow(message);
  });

  test('that cannot be forked counts as crashed', async () => {
    // Made here and not in `linked`, so that its count can be read afterwards.
    const supervisor = new RuntimeProcessSupervisor();
    const fork = () => {
      throw new Error('no more processes');
    };
    await expect(linked({}, { fork, supervisor }).client.start()).rejects.toThrow('no more processes');
    // The fork throws before there is a process whose exit could be reported, so the client has to
    // count this crash itself.
    expect(supervisor.snapshot().consecutiveCrashes).toBe(1);
  });
});

describe('events and answers', () => {
  const snapshot = (name: string) => ({ type: 'snapshot.changed', snapshot: { name } });
  const activity = { type: 'agent.activity', sessionId: 's', runId: 'r', activity: {} };

  test('events arrive in order, and before the answer that follows them', async () => {
    // Holds the preparation of the snapshot open until the test calls it.
    let prepared = () => {};
    const preparation = new Promise<void>((resolve) => {
      prepared = resolve;
    });
    const { client, events } = linked(
      {},
      {
        prepareSnapshot: async (value) => {
          await preparation;
          return { ...value, prepared: true };
        },
      },
    );
    const answered = vi.fn();
    const request = client.invoke(command({ post: snapshot('a') }, { post: activity }, { answer: 1 })).then(answered);
    // The second answer proves that the first one has arrived, too.
    await client.queryForSnapshotPreparation(query({ answer: 2 }));
    // The snapshot still waits for its preparation, and both the activity and the first answer
    // queue behind it.
    expect(events).toEqual([]);
    expect(answered).not.toHaveBeenCalled();

    prepared();
    await request;
    // The activity needs no preparation and still comes second.
    expect(events).toEqual([{ type: 'snapshot.changed', snapshot: { name: 'a', prepared: true } }, activity]);
  });

  test('a snapshot that a page has asked for arrives before the events that follow it', async () => {
    const arrived: unknown[] = [];
    const { client } = linked({}, { eventSink: ({ type }) => void arrived.push(type) });
    // The steps post one snapshot before the answer and an activity after it. The answer is a
    // snapshot itself, so it takes its own place between the two events.
    const ask = { type: 'bootstrap', steps: [{ post: snapshot('a') }, { answer: 'whole' }, { post: activity }] };
    arrived.push(await client.invoke(ask as never));
    // An ordinary answer waits for the events before it, so the activity must have arrived once
    // this resolves.
    await client.query(query({ answer: 1 }));
    expect(arrived).toEqual(['snapshot.changed', 'whole', 'agent.activity']);
  });

  test('a preparation may ask the runtime while others wait for it', async () => {
    const { client, events } = linked(
      {},
      {
        // With `query` the answer would wait for the very event that is being prepared here, and
        // neither would ever finish.
        prepareSnapshot: async () =>
          ({ asked: await client.queryForSnapshotPreparation(query({ answer: 'file' })) }) as never,
      },
    );
    await client.invoke(command({ post: snapshot('a') }, { answer: 1 }));
    expect(events).toEqual([{ type: 'snapshot.changed', snapshot: { asked: 'file' } }]);
    // The answer to a bootstrap goes through the same preparation: the runtime sends an empty
    // object, and the caller gets the prepared one.
    expect(await client.invoke({ type: 'bootstrap', steps: [{ answer: {} }] } as never)).toEqual({ asked: 'file' });
  });

  test('an event that cannot be prepared or delivered is dropped, and the next one arrives', async () => {
    // Keeps the expected message out of the test output and records it for the check below.
    const printed = vi.spyOn(console, 'error').mockImplementation(() => {});
    const delivered: string[] = [];
    const { client, log } = linked(
      {},
      {
        prepareSnapshot: () => Promise.reject(new Error('no grant')),
        prepareSnapshotDelta: () => Promise.reject(new Error('no file')),
        eventSink: ({ type }) => {
          if (type === 'agent.activity') throw new Error('no window');
          delivered.push(type);
        },
      },
    );
    const delta = { type: 'snapshot.delta', delta: { domain: 'vevavi.document' } };
    const balance = { type: 'account.power-balance.observed' };
    // Of the four events the first two fail in their preparation and the third in the sink; only
    // the balance gets through. The command still resolves, after all four have been dealt with.
    await client.invoke(
      command({ post: snapshot('a') }, { post: delta }, { post: activity }, { post: balance }, { answer: 1 }),
    );
    expect(delivered).toEqual(['account.power-balance.observed']);
    expect(printed).toHaveBeenCalledWith('[Asset grants] no grant');
    // The failed snapshot is missing here because it is reported on the console instead.
    expect(log.mock.calls).toEqual([
      ['error', 'snapshot.delta-preparation-failed', { message: 'no file', domain: 'vevavi.document' }],
      ['error', 'runtime.event-delivery-failed', { message: 'no window', type: 'agent.activity' }],
    ]);
    printed.mockRestore();
  });

  test('a refusal arrives as an error that carries what the runtime said of it', async () => {
    const { client } = linked();
    const detail = { code: 'project_missing' };
    const failure = { diagnostic: 'No such project', error: { category: 'unknown', source: 'system', detail } };
    // Turns the rejection into a value, so that the error itself can be examined.
    const refused = (step: FakeRuntimeStep) => client.query(query(step)).catch((reason) => reason);
    const error = await refused({ refuse: { failure, error: 'x' } });
    expect(error).toBeInstanceOf(RuntimeFailureError);
    // The structured failure wins over the plain text 'x': its diagnostic becomes the message, and
    // the code comes from its detail.
    expect(error).toMatchObject({ message: 'No such project', code: 'project_missing', failure });
    expect(await refused({ refuse: { error: 'just words' } })).toEqual(new Error('just words'));
    expect(await refused({ refuse: {} })).toEqual(new Error('Agent Runtime request failed'));
    // An answer to an unknown request is ignored, and so is a second answer to the same request: 1
    // settles it and 2 changes nothing.
    const stray = { post: { requestId: 'nobody', ok: true } };
    expect(await client.query(query(stray, { answer: 1 }, { answer: 2 }))).toBe(1);
  });
});

describe('requests of the runtime', () => {
  // Takes a single digit, which completes the last group: 1 gives an id that ends in 001.
  const id = (digit: number) => `00000000-0000-4000-8000-00000000000${digit}`;
  const tokenRequest = (digit: number, more = {}) => ({
    post: { kind: 'runtime.host.auth-token', requestId: id(digit), purpose: 'llm-gateway', ...more },
  });
  const render = {
    kind: 'runtime.host.html-render',
    requestId: id(1),
    verificationId: 'a'.repeat(64),
    contentHash: 'b'.repeat(64),
    html: new Uint8Array(100).fill(32),
  };
  /** What the host has answered so far, once there are that many answers. */
  const answers = (client: AgentRuntimeClient, count: number) =>
    vi.waitFor(async () => {
      // Asks the process itself what it has heard. The host answers in its own time, so the
      // question is repeated until the count fits.
      const heard = (await client.query(query('answer-heard'))) as unknown as { kind: string }[];
      // The process hears requests of the client as well; only results are answers of the host.
      const results = heard.filter(({ kind }) => kind.endsWith('.result'));
      expect(results).toHaveLength(count);
      return results;
    });

  test('get a token with the addresses at which it is good', async () => {
    // Shared by all three brokers, so the outcome depends on the order of the calls: a token, an
    // error of 500 characters, an error without words.
    const getAccessCredential = vi
      .fn()
      .mockResolvedValueOnce({ accessToken: 'token', expiresAt: 5 })
      .mockRejectedValueOnce(new Error('x'.repeat(500)))
      .mockRejectedValueOnce(new Error(''));
    // Each request takes one broker off the list. The fourth finds it empty and gets undefined, as
    // if no service had started.
    const brokers = [{ getAccessCredential }, { getAccessCredential }, { getAccessCredential }];
    const { client } = linked({}, { getAuthBroker: () => brokers.pop() });
    await client.invoke(command(tokenRequest(1, { forceRefresh: true }), { answer: 1 }));
    await client.invoke(command(tokenRequest(2), tokenRequest(3), tokenRequest(4), { answer: 1 }));
    const common = { kind: 'runtime.host.auth-token.result', ok: false };
    // The answers may come in any order. The long error is cut from 500 to 300 characters, and the
    // empty one is replaced by a sentence that asks for a sign-in.
    expect(await answers(client, 4)).toEqual(
      expect.arrayContaining([
        {
          ...common,
          requestId: id(1),
          ok: true,
          accessToken: 'token',
          expiresAt: 5,
          apiBaseUrl: 'https://api.invalid',
          openApiBaseUrl: 'https://openapi.invalid',
        },
        { ...common, requestId: id(2), error: 'x'.repeat(300) },
        { ...common, requestId: id(3), error: 'Ambrel sign-in is required' },
        { ...common, requestId: id(4), error: 'Ambrel authorization service has not started' },
      ]),
    );
    // A request that does not mention `forceRefresh` is passed on as false.
    expect(getAccessCredential.mock.calls).toEqual([
      [{ forceRefresh: true }],
      [{ forceRefresh: false }],
      [{ forceRefresh: false }],
    ]);
  });

  test('may cancel a render, which is answered all the same', async () => {
    const renders = vi.fn(
      ({ signal }: { signal?: AbortSignal }) =>
        new Promise<never>((_resolve, reject) => {
          // The render ends only when it is aborted, and its error names a path. The runtime must
          // be told the fixed sentence below instead.
          signal?.addEventListener('abort', () => reject(new Error('/home/user/secret')));
        }),
    );
    const { client } = linked({}, { htmlRenderBroker: { render: renders } });
    const cancel = { kind: 'runtime.host.cancel', requestId: id(1) };
    // The same render is posted twice under one id, which must lead to one render and one answer.
    await client.invoke(command({ post: render }, { post: render }, { post: cancel }, { answer: 1 }));
    expect(await answers(client, 1)).toEqual([
      {
        kind: 'runtime.host.html-render.result',
        requestId: id(1),
        ok: false,
        error: 'HTML browser rendering was cancelled',
      },
    ]);
    expect(renders).toHaveBeenCalledOnce();
    expect(renders).toHaveBeenCalledWith(expect.objectContaining({ html: render.html, contentHash: 'b'.repeat(64) }));
  });
});

test('a restart lets the runtime end by itself, and whoever asks meanwhile waits for the next one', async () => {
  const { client, log, fork } = linked();
  await client.start();
  // Goes to the old process, which never answers it, so it fails when that process ends. The
  // expectation is attached at once because the rejection comes while the test waits for something
  // else.
  const left = expect(client.query(query())).rejects.toMatchObject({ code: 'agent_runtime_exited' });
  const restarted = client.restart();
  // Asked while the restart is under way: it must wait for the second process instead of failing
  // with the first.
  expect(await client.query(query({ answer: 'back' }))).toBe('back');
  await Promise.all([left, restarted]);
  expect(fork).toHaveBeenCalledTimes(2);
  // An end that was asked for is not reported as a crash.
  expect(log).not.toHaveBeenCalled();
});

describe('stopping', () => {
  const stopping = 'Agent Runtime Host is shutting down';

  test('lets the runtime end by itself, and starts no other', async () => {
    const { client, log, fork } = linked();
    await client.start();
    const waiting = client.query(query());
    // Attached before the stop, during which the request is rejected; otherwise that rejection
    // would have no handler yet.
    const refused = expect(waiting).rejects.toThrow(stopping);
    await client.stopAndWait();
    await refused;
    await expect(client.start()).rejects.toThrow(stopping);
    // Stopping once more resolves too, and the fork count below shows that it starts nothing.
    await client.stopAndWait();
    expect(fork).toHaveBeenCalledOnce();
    expect(log).not.toHaveBeenCalled();
  });

  test('kills a runtime that does not end in time', async () => {
    const { client, fork } = linked({ ignoresShutdown: true });
    await client.start();
    // Listens before the stop begins, so that the exit cannot be missed.
    const ended = new Promise((resolve) => fork.mock.results[0]?.value.on('exit', resolve));
    await expect(client.stopAndWait(50)).rejects.toThrow('Agent Runtime did not shut down safely before the deadline');
    // The rejection alone would not show that the process is gone; its exit does.
    await ended;
  });

  test('ends the wait for a runtime that has not announced itself', async () => {
    const { client, fork } = linked({ announcement: 'none' });
    const request = client.query(query());
    const refused = expect(request).rejects.toThrow(stopping);
    // The stop must meet a process that has been forked but is still silent. Before the fork it
    // would only test the refusal to start.
    await vi.waitFor(() => expect(fork).toHaveBeenCalled());
    await client.stopAndWait();
    await refused;
  });
});
