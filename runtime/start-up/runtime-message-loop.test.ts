/*
 * Checks the loop that takes requests from a port, hands them to the command or query handler and
 * posts one answer for each. `openLoop` puts a fake port around the real loop: `send` delivers a
 * message as the host would, and `ask` also waits for what is posted next. The cases cover the
 * shape of answers and failures, the wait for readiness, messages that are not for the handlers,
 * and the shutdown with its exit status.
 */
import { expect, it, vi } from 'vitest';
import type { RuntimeQuery } from '../../shared/contracts/runtime-queries.js';
import { createRuntimeMessageLoop, type RuntimeMessageLoopDependencies } from './runtime-message-loop.js';

function openLoop(changes: Partial<RuntimeMessageLoopDependencies> = {}) {
  const posted: unknown[] = [];
  // Does nothing until the loop registers its listener on the port, which then takes its place.
  let receive = (_: unknown) => {};
  let onPost = (_: unknown) => {};
  const exit = vi.fn();
  const stopAndDrain = vi.fn(async () => ({ timedOut: false, unsettledTaskIds: [] as string[] }) as never);
  const loop = createRuntimeMessageLoop({
    port: {
      // As the channel does it.
      postMessage: (message) => {
        // Cloning throws for a function before anything is recorded, so an answer that cannot be
        // sent leaves no trace in `posted` and does not resolve `ask`.
        posted.push(structuredClone(message));
        onPost(posted.at(-1));
      },
      on: (_, listener) => {
        receive = listener;
      },
    },
    launch: { runtimeVersion: '0.1.0', runtimeSessionNonce: 'nonce' },
    lifecycle: { ready: async () => {}, stopAndDrain },
    authTokenClient: { accept: (message) => (message as { kind?: string }).kind === 'token' },
    htmlRenderer: { accept: (message) => (message as { kind?: string }).kind === 'html' },
    handleCommand: async ({ type }) => `did ${type}`,
    handleQuery: async ({ type }) => `found ${type}`,
    exit,
    ...changes,
  });
  loop.start();
  // Drops whatever `start` has posted, so that the cases count answers only. The array is emptied
  // in place because the port and the cases share it.
  posted.length = 0;
  return {
    loop,
    exit,
    stopAndDrain,
    posted,
    send: (message: unknown) => receive(message),
    /** The answer to one request. */
    ask: (request: object) =>
      new Promise((resolve) => {
        // Set before the request is delivered, so that even an immediate answer is caught. It
        // takes the next message whatever its `requestId`, so use `ask` for one request at a time.
        onPost = resolve;
        receive({ requestId: 'request', ...request });
      }),
  };
}

const command = { kind: 'command', command: { type: 'bootstrap' } };
/**
 * The same diagnostic is expected twice, as `error` and inside `failure`.
 */
const failure = (diagnostic: string, category = 'unknown') => ({
  requestId: 'request',
  ok: false,
  error: diagnostic,
  failure: { diagnostic, error: expect.objectContaining({ category, source: 'system' }) },
});

it('answers commands, and takes everything else for a query', async () => {
  const { ask } = openLoop();
  expect(await ask(command)).toEqual({ requestId: 'request', ok: true, data: 'did bootstrap' });
  const query: RuntimeQuery = { type: 'runtime.migration.report' };
  expect(await ask({ kind: 'question', query })).toEqual({
    requestId: 'request',
    ok: true,
    data: 'found runtime.migration.report',
  });
});

// The diagnostic is cut to 1,000 characters, and the token after `Bearer` is replaced. A thrown
// record without a message gets the general text, but its `code` still decides the category.
it.each<[string, unknown, object]>([
  ['an error', new Error('No such canvas'), failure('No such canvas')],
  ['a secret', new Error('Refused: Bearer abc123'), failure('Refused: Bearer [redacted]')],
  ['a long text', new Error('x'.repeat(2_000)), failure('x'.repeat(1_000))],
  ['a record', { code: 'ambrel_auth_required' }, failure('Unknown Agent Runtime error', 'auth_required')],
])('answers a command that throws %s', async (_, thrown, answer) => {
  const { ask } = openLoop({ handleCommand: () => Promise.reject(thrown) });
  expect(await ask(command)).toEqual(answer);
});

// `ask` adds a `requestId` to each of these, so even `{}` is a request that gets an answer;
// without a `kind` it counts as a query.
it.each([
  [{ kind: 'command' }, 'command'],
  [{ kind: 'command', command: 'bootstrap' }, 'command'],
  [{ kind: 'command', command: { type: 7 } }, 'command'],
  [{}, 'query'],
  [{ kind: 'query', query: null }, 'query'],
])('refuses %j', async (request, kind) => {
  expect(await openLoop().ask(request)).toEqual(failure(`The Agent Runtime was sent a ${kind} without a type`));
});

it('says so when an answer cannot be sent', async () => {
  // The handler succeeds here and only the posting fails, so the answer seen is the loop's second
  // attempt, a failure that can be cloned.
  const answer = await openLoop({ handleCommand: async () => () => 'a function' }).ask(command);
  expect(answer).toMatchObject({ ok: false, error: expect.stringContaining('could not be cloned') });
});

it('lets requests wait until it is ready, and then answers them as they finish', async () => {
  let becomeReady = () => {};
  const ready = new Promise<void>((resolve) => (becomeReady = resolve));
  const { send, posted } = openLoop({
    lifecycle: { ready: () => ready, stopAndDrain: vi.fn() },
    // Holds back only `bootstrap`, by 5 ms, so the command sent second can finish first.
    handleCommand: async ({ type }) => {
      if (type === 'bootstrap') await new Promise((resolve) => setTimeout(resolve, 5));
    },
  });
  send({ requestId: 'slow', ...command });
  send({ requestId: 'quick', kind: 'command', command: { type: 'vevavi.undo' } });
  // Gives up one turn, so that a loop that does not wait for `ready` has a chance to post too
  // early.
  await Promise.resolve();
  expect(posted).toEqual([]);
  becomeReady();
  await vi.waitFor(() => expect(posted).toMatchObject([{ requestId: 'quick' }, { requestId: 'slow' }]));
});

it('keeps answers for its own questions, and what is no message, from the handlers', async () => {
  const report = vi.spyOn(console, 'error').mockReturnValue();
  const { send, ask, posted } = openLoop();
  send({ requestId: 'own', kind: 'token' });
  send({ requestId: 'own', kind: 'html' });
  for (const message of [{}, { kind: 'command' }]) send(message);
  // The two reports belong to the messages without a `requestId`, to which no answer could be
  // addressed; the two marked `own` are taken by their clients in silence.
  expect(report).toHaveBeenCalledTimes(2);
  await ask(command);
  // The one entry is the answer to `ask`, so none of the four messages before it was answered.
  expect(posted).toHaveLength(1);
  report.mockRestore();
});

// Status 0 needs both a drain in time and no task left; the last row ends with 1 although nothing
// timed out.
it.each([
  [0, { timedOut: false, unsettledTaskIds: [] }],
  [1, { timedOut: true, unsettledTaskIds: [] }],
  [1, { timedOut: false, unsettledTaskIds: ['run'] }],
])('ends once, with %i for %j', async (status, report) => {
  const { send, loop, exit, stopAndDrain } = openLoop();
  stopAndDrain.mockResolvedValue(report as never);
  send({ kind: 'runtime.control.shutdown' });
  send({ kind: 'runtime.control.shutdown' });
  // A third request to end, made directly. It joins the shutdown that the messages began, so the
  // drain and the exit each happen once.
  await loop.shutdown();
  expect(exit.mock.calls).toEqual([[status]]);
  expect(stopAndDrain.mock.calls).toEqual([[4_500]]);
});
