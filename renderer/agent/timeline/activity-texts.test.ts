/*
 * Checks the words that the timeline shows for activities: durations, the state of a tool, the
 * line for a whole run, failures and the names of steps. Nearly every case starts from one running
 * tool record and changes a few of its fields, then compares the exact en-US text. The crash cases
 * go through every supported locale instead and compare with translated keys, because there the
 * stored sentence itself depends on the language.
 */
import { expect, test } from 'vitest';
import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import { supportedLocales } from '../../../shared/copy/locale.js';
import {
  type PersistedConversationCopyKey,
  persistedConversationCopy,
} from '../../../shared/copy/persisted-conversation-copy.js';
import { recoveryActivityId } from '../../../shared/replica/agent-activity.js';
import { agentErrorCopy } from '../../app/errors/agent-error-copy.js';
import { type Translate, translate } from '../../app/locale/translate.js';
import { activityFailure, runStatusText, systemActivityText, toolStatusText } from './activity-texts.js';
import { agentErrorAction } from './agent-error-notice.js';
import { formatElapsed, formatStepElapsed, powerDeltaText } from './elapsed-time.js';
import { stepName, stepSubject } from './step-name.js';

/**
 * A running ambrel_cli call with fixed times, so that two records differ in age only where a case
 * changes updatedAt.
 */
const tool = (change: Partial<AgentActivity> = {}): AgentActivity => ({
  id: 'a',
  kind: 'tool',
  status: 'running',
  toolName: 'ambrel_cli',
  createdAt: '2030-01-01T00:00:00.000Z',
  updatedAt: '2030-01-01T00:00:00.000Z',
  ...change,
});

// Negative time counts as none. A step shows at least 0.1s and keeps tenths below one second, cut
// and not rounded: 0.96 becomes 0.9s. From one hour on the seconds are left out, so 3661 is 1h 1m.
test.each([
  [-3, '0s', '0.1s'],
  [0.04, '0s', '0.1s'],
  [0.96, '0s', '0.9s'],
  [59.9, '59s', '59s'],
  [60, '1m', '1m'],
  [61, '1m 1s', '1m 1s'],
  [3600, '1h', '1h'],
  [3661, '1h 1m', '1h 1m'],
])('%s seconds are %s of a run and %s of a step', (seconds, ofRun, ofStep) => {
  expect([formatElapsed(seconds, 'en-US'), formatStepElapsed(seconds, 'en-US')]).toEqual([ofRun, ofStep]);
});

// " In-Progress " must be trimmed, lower-cased and joined with an underscore before it is found.
// "constructor" exists on every plain object, so a lookup that is not limited to own keys would
// find it. Output that is null or no JSON falls back to Running, and so does the same report from
// another tool.
test.each([
  [{ phase: 'queued_approval' }, 'Waiting on the previous confirmation'],
  [{ phase: 'waiting_approval' }, 'Waiting for confirmation'],
  [{ output: '{"providerStatus":" In-Progress "}' }, 'Generating'],
  [{ output: '{"providerStatus":"submitted"}' }, 'Queued'],
  [{ output: '{"providerStatus":"constructor"}' }, 'Running'],
  [{ output: 'null' }, 'Running'],
  [{ output: 'In-Progress' }, 'Running'],
  [{ toolName: 'browser', output: '{"providerStatus":"queued"}' }, 'Running'],
  [{ status: 'denied' }, 'Not run'],
  [{ status: 'failed' }, 'Failed'],
] as const)('a tool with %o is shown as "%s"', (change, text) => {
  const input = { activity: tool(change), awaitingApproval: false, recovered: false, locale: 'en-US' } as const;
  expect(toolStatusText(input)).toBe(text);
});

/**
 * Nine seconds newer than the default record.
 */
const later = { updatedAt: '2030-01-01T00:00:09.000Z' };
// In the second case the completed tool is newer, yet the running one is named. In the last case
// the failed tool stands last in the list, but the system record has the later updatedAt and
// decides the text.
test.each([
  [[], 'The Agent is making sense of the task'],
  [[tool(), tool({ ...later, status: 'completed' })], 'Now: Generate'],
  [[tool({ kind: 'assistant', thinkingStatus: 'running' })], 'The Agent is thinking'],
  [[tool({ kind: 'assistant' })], 'The Agent is composing a reply'],
  [[tool({ kind: 'system', content: ' Reading ' })], 'Reading'],
  [
    [tool({ kind: 'system', lifecycle: { kind: 'autoRetry.started', attempt: 2, maxAttempts: 3 } })],
    'Model request interrupted. Retrying… (2/3)',
  ],
  [[tool({ status: 'failed' })], '“Generate” failed. The Agent is adjusting its approach.'],
  [[tool({ status: 'completed', toolName: undefined })], 'tool finished. The Agent is planning the next step.'],
  [
    [tool({ ...later, kind: 'system', status: 'completed' }), tool({ status: 'failed' })],
    'The Agent is continuing the task',
  ],
] satisfies [AgentActivity[], string][])('the run with %o says "%s"', (activities, text) => {
  expect(runStatusText(activities, 'running', 'en-US')).toBe(text);
  // A queued run says the same whatever its activities hold.
  expect(runStatusText(activities, 'queued', 'en-US')).toBe('The task is paused and can be resumed');
});

test.each(supportedLocales)('what a crash has left says in %s what happened and what to do', (locale) => {
  const t: Translate = (key, values) => translate(locale, key, values);
  // The record carries no error, so its meaning has to be found from the id and the stored
  // sentence, and that in each language in which it may have been written.
  const left = (status: AgentActivity['status'], key: PersistedConversationCopyKey) =>
    tool({ id: recoveryActivityId('run'), kind: 'system', status, content: persistedConversationCopy(locale, key) });
  const waiting = left('completed', 'recovery.piWaitingAfterRestart');
  expect(systemActivityText(waiting, t)).toBe(t('agent.run.interrupted'));
  // Two different stored sentences lead to the same advice about an interrupted run.
  for (const key of ['recovery.toolInterruptedNoCheckpoint', 'recovery.writeNeedsConfirmation'] as const) {
    const { message, guidance } = agentErrorCopy(activityFailure(left('failed', key)), t);
    expect(message).toBe(t('agentError.detail.agent_run_interrupted.message'));
    expect(guidance).toBe(t('agentError.detail.agent_run_interrupted.guidance'));
  }
  // A confirmation that was never answered counts as cancelled, not as something that broke.
  const unanswered = agentErrorCopy(activityFailure(left('failed', 'approval.interrupted')), t);
  expect(unanswered.message).toBe(t('agentError.cancelled.message'));
});

test('a failure is known from its record, or else from what the tool said', () => {
  const error = { category: 'timeout', source: 'tool' } as const;
  // toBe asks for the very same object: a recorded error wins over the output, though ENOENT alone
  // would give not_found.
  expect(activityFailure(tool({ status: 'failed', error, output: 'ENOENT' }))).toBe(error);
  expect(activityFailure(tool({ status: 'failed', output: 'ENOENT: no such file' })).category).toBe('not_found');
  // A program may say anything of its own accounts.
  const printed = activityFailure(tool({ toolName: 'bash', status: 'failed', output: 'insufficient balance, 401' }));
  // The words "insufficient balance" and "401" in shell output must not turn into a quota or
  // sign-in failure.
  expect(printed).toEqual({ category: 'unknown', source: 'tool', detail: { code: 'command_failed' } });
  // A tool's quota failure offers points only when it comes with a detail; the bare category is
  // not enough.
  expect(agentErrorAction({ category: 'quota_exhausted', source: 'tool' })).toBeUndefined();
  const balance = { code: 'ambrel_balance_insufficient' };
  expect(agentErrorAction({ category: 'quota_exhausted', source: 'tool', detail: balance })).toBe('top_up');
  const expired = { category: 'permission_denied', source: 'tool', detail: { code: 'ambrel_plan_expired' } } as const;
  // A timeout without a detail has no action.
  expect([agentErrorAction(expired), agentErrorAction(error)]).toEqual(['view_plans', undefined]);
  // The amount spent is shown as negative, grouped for the locale and rounded to two decimals.
  expect(powerDeltaText(1234.567, 'en-US')).toBe('-1,234.57 points');
});

// The first input breaks off in the middle of its JSON, as it does while streaming, and the title
// is still read with its escapes resolved. A path is cut to its file name. In a script, setup such
// as set, cd, mkdir and bare assignments is passed over, so ffmpeg is the subject; "A=1 make"
// stays whole, and a lone "mkdir b" is shown since nothing else is left. An unknown tool keeps its
// raw name.
test.each([
  [
    { toolName: 'vevavi_create_node', input: '{"title":"Soup for \\"60\\"","text":"…' },
    'Create a node',
    'Soup for "60"',
  ],
  [{ toolName: 'read', input: '{"path":"/home/a/notes/Tea.md"}' }, 'Read', 'Tea.md'],
  [{ toolName: 'bash', input: '{"command":"grep nothing /dev/null"}' }, 'Run a command', 'grep nothing /dev/null'],
  [
    {
      toolName: 'bash',
      input: JSON.stringify({ command: 'set -e\n# Ready\ncd a && mkdir -p b; N="1 2"\nffmpeg -i $N\nls' }),
    },
    'Run a command',
    'ffmpeg -i $N',
  ],
  [{ toolName: 'bash', input: '{"command":"cd a; A=1 make"}' }, 'Run a command', 'A=1 make'],
  [{ toolName: 'bash', input: '{"command":"mkdir b"}' }, 'Run a command', 'mkdir b'],
  [{ toolName: 'of_tomorrow', input: '{"nodeIds":["a"]}' }, 'of_tomorrow', undefined],
])('names the step %o in the words of the user', (activity, name, subject) => {
  const t: Translate = (key, values) => translate('en-US', key, values);
  expect([stepName(activity, t), stepSubject(activity)]).toEqual([name, subject]);
});
