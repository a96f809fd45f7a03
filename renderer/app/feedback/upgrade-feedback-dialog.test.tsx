// @vitest-environment happy-dom
import { act } from 'react';
import { expect, test } from 'vitest';
import { pageUser } from '../../testing/page-user.js';
import { renderPage } from '../../testing/render-page.js';
import { UpgradeFeedbackDialog } from './upgrade-feedback-dialog.js';
import { canSubmitUpgradeFeedback } from './use-upgrade-feedback.js';

// With the logs an empty description will do; without them it needs two characters after trimming.
// '🫖 ' has one left, and '🫖🫖' counts as two although its length is 4.
test.each([
  ['idle', '', true, true],
  ['idle', '  ', false, false],
  ['idle', '🫖 ', false, false],
  ['error', '🫖🫖', false, true],
  ['submitting', 'It stopped', true, false],
] as const)('%s with “%s” and logs %s can be sent: %s', (status, description, includeClientLogs, expected) => {
  expect(canSubmitUpgradeFeedback(status, description, includeClientLogs)).toBe(expected);
});

test('a report is sent once, survives a failure, and holds the dialog while it is on its way', async () => {
  const { container, bridge } = renderPage(<UpgradeFeedbackDialog failureText="No backup could be made." />);
  const user = pageUser(container);
  const text = () => container.querySelector('textarea')?.value;
  const status = () => container.querySelector('[role=status]')?.textContent;
  const sent = () =>
    bridge.calls.filter(({ method }) => method === 'submitBugFeedback').map((call) => call.arguments[0]);
  let settle = { resolve(_answer: { reportId: string }) {}, reject(_error: Error) {} };
  bridge.answer('submitBugFeedback', () => new Promise((resolve, reject) => (settle = { resolve, reject })));

  await user.press('Report this problem');
  expect(document.activeElement?.tagName).toBe('TEXTAREA');
  await user.write('What happened', ' It stopped twice ');
  await user.press('Send report');
  // The first report is still on its way, so neither this nor Escape or Cancel may send again or
  // close the dialog. The single entry in sent() shows it.
  await user.submit();
  await user.key('Escape');
  await user.press('Cancel');
  expect(sent()).toEqual([{ description: 'It stopped twice', includeClientLogs: true, locale: 'en-US' }]);
  expect(status()).toBe('');

  await act(async () => settle.reject(new Error('offline')));
  // The spaces are still there, though the report went out trimmed.
  expect(text()).toBe(' It stopped twice ');
  expect(status()).toContain('cannot be sent right now');
  await user.press('Send report');
  // The second try has its own promise, so settle now belongs to that one.
  await act(async () => settle.resolve({ reportId: 'report-1' }));
  expect(text()).toBe('');
  expect(status()).toContain('Sent.');

  // The host takes no report without a description.
  await user.press('Send report');
  // The box was emptied by the success, so failureText goes out as the description.
  expect(sent().at(-1)).toMatchObject({ description: 'No backup could be made.' });
});
