// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { AgentFailureRef } from '../../../shared/contracts/agent-execution.js';
import type { RuntimeFailure } from '../../../shared/contracts/runtime-messages.js';
import { FakeAmbrelDesktop } from '../../testing/fake-ambrel-desktop.js';
import type { MessageKey } from '../locale/message-catalog.js';
import { type Translate, translate } from '../locale/translate.js';
import { agentErrorCopy } from './agent-error-copy.js';
import { installRendererErrorLogging, reportClientError } from './report-client-error.js';
import { type ErrorMessageOptions, userErrorMessage } from './use-error-message.js';

const t: Translate = (key, values) => translate('en-US', key, values);
/**
 * The detail key exists only when a code is given. That matters for 'unknown': without a detail
 * reportedFailure picks the caller's fallback, with one it goes on to the agentErrorCopy wording.
 */
const failure = (category: AgentFailureRef['category'], code?: string): RuntimeFailure => ({
  diagnostic: `failed: ${category}`,
  error: { category, source: 'system', ...(code && { detail: { code } }) },
});

let desktop: FakeAmbrelDesktop;
let removeBridge: () => void;
// A new fake for each test keeps logged() from seeing calls of the test before.
beforeEach(() => {
  desktop = new FakeAmbrelDesktop();
  removeBridge = desktop.install();
});
// The logging test has already called removeBridge by itself, so a second call must do no harm.
afterEach(() => removeBridge());
/**
 * Entries come in the order of the calls, which lets a test take them apart by position.
 */
const logged = () =>
  desktop.calls.filter((call) => call.method === 'reportClientLog').map((call) => call.arguments[0] as object);

/**
 * The rows follow the order of choice in reportedFailure: a text from categoryMessages wins, then
 * the fallback for 'unknown' without a detail, then the copy for the failure. The crash row is
 * 'unknown' too, but its code keeps the fallback out.
 */
const messages: [name: string, error: unknown, fallback: MessageKey, options: ErrorMessageOptions, text: string][] = [
  [
    'its category, not the fallback',
    failure('network_unavailable'),
    'settings.error.capabilities',
    {},
    'We couldn’t reach the model service.',
  ],
  ['the fallback when nobody knows', failure('unknown'), 'app.error.signOut', {}, 'Signing out failed'],
  ['the fallback for no error at all', undefined, 'app.error.signOut', {}, 'Signing out failed'],
  [
    'its detail',
    failure('quota_exhausted', 'ambrel_balance_insufficient'),
    'app.error.signOut',
    {},
    'The current account does not have enough power points for this task.',
  ],
  [
    'what a crash means for the user',
    failure('unknown', 'agent_runtime_exited'),
    'runtime.error.operationFailed',
    {},
    'The application’s background process stopped unexpectedly and is starting again. What was finished is kept.',
  ],
  [
    'the text that the caller has for the category',
    failure('timeout'),
    'app.error.signOut',
    { categoryMessages: { timeout: 'musicPackage.error.timeout' } },
    'The music package download timed out. It is a large file; check your connection and try again.',
  ],
];

test.each(messages)('a failure shows %s', (_name, error, fallbackKey, options, text) => {
  // report: false is spread last, so no row can turn logging on, and the empty log below proves
  // that the option is heeded.
  expect(userErrorMessage({ error, translate: t, fallbackKey, options: { ...options, report: false } })).toBe(text);
  expect(logged()).toEqual([]);
});

test('stored failures are worded when shown', () => {
  // The values go along only with a code. Two models are joined by a line break to show that the
  // list reaches the message as it is.
  const copy = (category: AgentFailureRef['category'], source: AgentFailureRef['source'], code?: string) =>
    agentErrorCopy({ category, source, ...(code && { detail: { code, values: { models: 'A\nB' } } }) }, t);
  expect(copy('cancelled', 'assistant')).toEqual({
    category: 'cancelled',
    title: 'Operation stopped',
    message: 'This run stopped and will not continue.',
  });
  // The category is the same in these two, so the source alone decides the title.
  expect(copy('unknown', 'tool').title).toBe('Tool attempt failed');
  expect(copy('unknown', 'assistant').title).toBe('This did not finish');
  expect(copy('runtime_conflict', 'system', 'agent_node_run_active')).toEqual({
    category: 'runtime_conflict',
    title: 'Runtime state conflict',
    message: 'This Node already has a task running or waiting for confirmation.',
    guidance: 'Continue, confirm, or stop the current Node task, then try again.',
  });
  // Without the m flag, $ matches only at the very end, so nothing may follow the last model.
  expect(copy('not_found', 'system', 'conversation_model_not_found').message).toMatch(/Supported models:\nA\nB$/);
  // A code without wording of its own falls back to the title of its category.
  expect(copy('timeout', 'system', 'no_such_code').title).toBe('The task reached its time limit');
  const worded = { category: 'timeout', title: 'Worded', message: 'before' } as const;
  // toBe asks for the same object: copy that already has its words is handed back, not worded
  // again from its category.
  expect(agentErrorCopy(worded, t)).toBe(worded);
});

test('failures are logged by kind, and logging never fails', () => {
  // The returned text is of no interest here. logEvent replaces the default event name, and
  // commandType lands beside the category in the details.
  userErrorMessage({
    error: failure('rate_limited', 'ambrel_rate_limited'),
    translate: t,
    fallbackKey: 'runtime.error.operationFailed',
    options: { logEvent: 'renderer.runtime-command-failed', diagnosticDetails: { commandType: 'bootstrap' } },
  });
  reportClientError('a', 'thrown text');
  // The code is added by hand, as on Node's system errors. Of the cause only name and message are
  // logged.
  reportClientError('b', Object.assign(new Error('outer', { cause: new Error('inner') }), { code: 'ENOENT' }));
  const [runtimeFailure, text, error] = logged();
  expect(runtimeFailure).toEqual({
    level: 'error',
    event: 'renderer.runtime-command-failed',
    details: {
      category: 'rate_limited',
      commandType: 'bootstrap',
      error: { diagnostic: 'failed: rate_limited', category: 'rate_limited', detailCode: 'ambrel_rate_limited' },
    },
  });
  // toMatchObject from here on, as an Error also logs its stack, which differs from machine to
  // machine.
  expect(text).toMatchObject({ details: { error: { value: 'thrown text' } } });
  expect(error).toMatchObject({
    details: { error: { name: 'Error', message: 'outer', code: 'ENOENT', cause: { name: 'Error', message: 'inner' } } },
  });

  // Two ways for logging to fail follow: a channel that throws, then no bridge. There is no
  // expect, because an exception that got out would fail the test.
  desktop.answer('reportClientLog', () => {
    throw new Error('the channel is closed');
  });
  reportClientError('c', undefined);
  removeBridge();
  reportClientError('d', undefined);
});

test('uncaught errors reach the log with the name of the window', () => {
  // Nothing takes these listeners off the window again, so a test added below would still have
  // them.
  installRendererErrorLogging('settings');
  window.dispatchEvent(new ErrorEvent('error', { message: 'boom', lineno: 3, error: new TypeError('boom') }));
  // An array in toMatchObject must match in length as well, so the error is logged exactly once.
  // Its line comes from lineno.
  expect(logged()).toMatchObject([
    {
      event: 'renderer.uncaught-error',
      details: { windowKind: 'settings', message: 'boom', line: 3, error: { name: 'TypeError', message: 'boom' } },
    },
  ]);
});
