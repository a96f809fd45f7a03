import { symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { authFixture } from '../account/testing/auth-fixture.js';
import { collectDesktopClientLogs, submitDesktopBugFeedback } from './desktop-bug-feedback.js';

async function fixture() {
  const { services, start } = await authFixture();
  const { broker } = start();
  const folder = temporaryFolder();
  // Two tokens and a quoted file name, each in a form that must not leave the computer as it
  // stands.
  writeFileSync(
    join(folder, 'ambrel.log'),
    'started\nPOST /a Authorization: Bearer abc.def access_token=xyz\n"We part.md" has no copy\n',
  );
  const options = {
    config: { openApiBaseUrl: `${services.addresses.openApiBaseUrl}/`, market: 'global' as const },
    appVersion: '1.2.3',
    applicationRoot: '/opt/ambrel',
    applicationDataRoot: folder,
    logsRoot: folder,
    // Asked for the broker with each report, so the same submit serves before and after the
    // sign-in.
    getAuthBroker: () => broker,
    fetchImpl: fetch,
  };
  const submit = (description: string, includeClientLogs = false) =>
    submitDesktopBugFeedback(options, { description, includeClientLogs, locale: 'en-US' });
  const sent = async () => (await services.requests('bug-feedback')).map(({ headers, body }) => ({ headers, body }));
  return { services, broker, submit, sent };
}

test('reports arrive with and without an account, and the log only if the user wants it', async () => {
  const { broker, submit, sent } = await fixture();
  const { reportId } = await submit('  The canvas stays empty ');
  await broker.signIn();
  await submit('Again', true);

  const [anonymous, known] = await sent();
  expect(anonymous).toMatchObject({
    headers: { did: expect.any(String) },
    body: {
      reportId,
      description: 'The canvas stays empty',
      clientLogs: '',
      client: { version: '1.2.3', buildNumber: '' },
    },
  });
  expect(anonymous?.headers.authorization).toBeUndefined();
  expect(known?.headers.authorization).toMatch(/^Bearer /);
  // Only the tokens are replaced, and the words around them stay readable. Of the file name, the
  // ending is all that is left.
  expect(known?.body).toMatchObject({
    clientLogs: 'started\nPOST /a Authorization: Bearer [REDACTED] access_token=[REDACTED]\n"….md" has no copy\n',
    clientLogsTruncated: false,
  });
});

test('what did not arrive fails', async () => {
  const { services, submit } = await fixture();
  const refusal = 'Bug feedback submission failed with HTTP';
  await services.script({ service: 'bug-feedback', status: 403, body: { success: false } });
  await expect(submit('Report')).rejects.toThrow(`${refusal} 403`);
  // Status 200 alone is not enough: a reply that names another report than the one sent counts as
  // a failure.
  await services.script({ service: 'bug-feedback', body: { success: true, data: { reportId: 'another' } } });
  await expect(submit('Report')).rejects.toThrow(`${refusal} 200`);
  await expect(submit(' ')).rejects.toThrow('must include a description or client logs');
  // The limit counts whole characters. This emoji takes two UTF-16 units, so 4,000 of them have a
  // length of 8,000 and still pass.
  await expect(submit('🙂'.repeat(4_001))).rejects.toThrow('at most 4000 characters');
  await expect(submit('🙂'.repeat(4_000))).resolves.toBeDefined();
});

test('a long log is cut to its end, at a line, and a link is not followed', async () => {
  const places = { program: '/opt/ambrel', data: '/data' };
  const folder = temporaryFolder();
  writeFileSync(join(folder, 'ambrel.log'), 'first\naccess_token=very-long-secret\nlast\n');
  // The last 15 characters would begin with "ng-secret", a piece of the token without the name
  // that marks it as one. Dropping the line that was cut leaves only "last".
  expect(await collectDesktopClientLogs(folder, places, 15)).toEqual({ content: 'last\n', truncated: true });

  const other = temporaryFolder();
  expect(await collectDesktopClientLogs(other, places)).toEqual({ content: '', truncated: false });
  // The target exists and has content, so the empty result comes from the link being passed over.
  symlinkSync(join(folder, 'ambrel.log'), join(other, 'ambrel.log'));
  expect(await collectDesktopClientLogs(other, places)).toEqual({ content: '', truncated: false });
});
