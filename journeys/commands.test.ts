/*
 * Lets a scripted model call commands and watches the real disk and the real processes for their
 * effect. The first half shows the border between the project, where commands may write, and the
 * rest of the home folder, which needs the user's consent. The second half crashes the runtime
 * during a command and sends the agent on.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { applicationProcesses } from '../host/start-up/testing/application-processes.js';
import { openApplication } from './open-application.js';
import { User } from './user.js';

const call = (name: string, args: object) => ({
  service: 'chat' as const,
  chat: { parts: [{ toolCall: { name, arguments: args } }] },
});
const answer = (text: string) => ({ service: 'chat' as const, chat: { parts: [{ text }] } });

test('the agent runs commands in the project, more than that only as allowed, and none outlives a crash', async () => {
  const application = await openApplication();
  const { services, home } = application;
  const user = new User(application);
  await user.press('auth.signIn');
  const project = await user.createProject('Spring tea');
  const [canvas] = readdirSync(join(project, 'Vevavies'));
  const desktop = join(home, 'Desktop');
  mkdirSync(desktop);
  writeFileSync(join(desktop, 'brief.txt'), 'Green tea only');

  // The idea is written only if `ls` fails. Its card therefore proves two things: the desktop is
  // closed to a plain command, and the project is open to it.
  await services.script(
    call('bash', { command: `ls ${desktop} || echo 'Written by a command' > 'Vevavies/${canvas}/Idea.md'` }),
    call('shell_exec', {
      command: `cp ${desktop}/brief.txt ${desktop}/copy.txt`,
      reason: 'Copy the brief',
      hostReadPaths: [`${desktop}/brief.txt`],
      hostWritePaths: [`${desktop}/copy.txt`],
    }),
    answer('Both are done'),
  );
  await user.say('Write down an idea, and copy the brief');
  await user.cards('Written by a command').waitFor();
  await user.button('agent.approval.allowOnce').waitFor();
  // Nothing has been copied while the question is still open.
  expect(readdirSync(desktop)).toEqual(['brief.txt']);
  await user.press('agent.approval.allowOnce');
  await user.page.getByText('Both are done').waitFor();
  expect(readFileSync(join(desktop, 'copy.txt'), 'utf8')).toBe('Green tea only');

  const started = join(project, 'started');
  // The file tells when the command runs. `exec` turns the shell into `sleep` itself, and the
  // limit of 100 is above the 90, so the command does not time out first.
  await services.script(call('bash', { command: 'touch started; exec sleep 90', timeout: 100 }), answer('I see'));
  await user.say('Now something slow');
  await expect.poll(() => existsSync(started)).toBe(true);
  // Without this check the empty list after the crash could also mean that no process was ever
  // found.
  expect(applicationProcesses(home, 'sleep')).not.toEqual([]);
  await application.kill('runtime');
  await expect.poll(() => applicationProcesses(home, 'sleep')).toEqual([]);
  await user.press('agent.run.continue');
  await user.page.getByText('I see').waitFor();
  const request = JSON.stringify((await services.requests('chat')).at(-1)?.body);
  // The model hears that the command was interrupted, so that it does not blindly repeat it.
  expect(request).toContain('check that before running it again');
});
