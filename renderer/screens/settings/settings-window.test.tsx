// @vitest-environment happy-dom
import { act } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import type { AppUpdateSnapshot } from '../../../shared/contracts/desktop.js';
import type { ComponentUpdateSnapshot } from '../../../shared/contracts/skills.js';
import { FakeAmbrelDesktop, sampleAuth } from '../../testing/fake-ambrel-desktop.js';
import { pageUser } from '../../testing/page-user.js';
import { renderPage } from '../../testing/render-page.js';
import { sampleCapabilities } from '../../testing/sample-capabilities.js';
import { sampleSnapshot } from '../../testing/sample-snapshot.js';
import { SettingsWindow } from './settings-window.js';

/**
 * Renders the window on a fake bridge and returns what the tests act and look with. The text and
 * the pressed labels are functions, so they read the page as it is at the call and not as it was
 * on opening.
 */
async function openSettings(bridge = new FakeAmbrelDesktop()) {
  const page = renderPage(<SettingsWindow />, { bridge });
  // An empty async act lets promises begun at mounting settle and their renders finish before the
  // first look.
  await act(async () => {});
  const pressed = () =>
    [...page.container.querySelectorAll('[aria-pressed="true"]')].map(({ textContent }) => textContent);
  return { ...pageUser(page.container), pressed, text: () => page.container.textContent, bridge: page.bridge };
}
// Stored choices and a fake clock would otherwise reach into the next test.
afterEach(() => {
  localStorage.clear();
  vi.useRealTimers();
});

test('a chosen language and appearance hold here at once, and are stored for the other windows', async () => {
  // Has to be stored before the window opens, because the appearance is read at mounting.
  localStorage.setItem('ambrel-desktop-theme', 'light');
  const settings = await openSettings();
  expect(settings.pressed()).toEqual(['English', 'Light']);
  expect(document.title).toBe('Settings · Ambrel Vevavi');

  // Pressed before the language changes, as the button is found by its English label.
  await settings.press('Dark');
  await settings.press('中文');
  expect(settings.pressed()).toEqual(['中文', '暗色']);
  expect(document.title).toBe('设置 · Ambrel Vevavi');
  // The page's own attribute and the stored value are separate effects, so both are looked at.
  expect(document.documentElement.dataset.theme).toBe('dark');
  expect(localStorage.getItem('ambrel-desktop-theme')).toBe('dark');
  expect(localStorage.getItem('ambrel-desktop-locale')).toBe('zh-CN');
});

test('names the version and the account, and follows the account', async () => {
  const settings = await openSettings();
  expect(settings.text()).toContain('Current version 1.3.0');
  expect(settings.text()).toContain('lin@example.com');
  // Without the email the phone number is the only thing left to name the account by.
  const account = { ...sampleAuth.account!, email: undefined, phoneNumber: '138 0000 0000' };
  act(() => settings.bridge.pushAuth({ status: 'signed_in', account }));
  expect(settings.text()).toContain('138 0000 0000');
});

test('shows how the music package is installed, whoever asked for it', async () => {
  const settings = await openSettings();
  expect(settings.text()).toContain('Optional download');
  // Speaks for the host: the delta arrives though nobody has pressed the button here.
  const tell = (musicPackage: ComponentUpdateSnapshot['musicPackage']) => {
    const value = { componentUpdates: { checking: false, musicPackage }, featuredSkills: [] };
    act(() => settings.bridge.push({ type: 'snapshot.delta', delta: { domain: 'runtime.components', value } }));
  };
  const megabyte = 1024 ** 2;
  // 5 of 15 megabytes is 33.3 percent, which the page shows as 33%.
  const progress = { phase: 'downloading' as const, downloadedBytes: 5 * megabyte, totalBytes: 15 * megabyte };
  tell({ installed: false, installing: true, progress });
  expect(settings.text()).toContain('Downloaded 5 MB / 15 MB (33%)');
  expect((settings.button('Downloading…') as HTMLButtonElement).disabled).toBe(true);
  // The time need not be a real one, since the status text just asks whether there is any.
  tell({ installed: true, version: '2.0.0', updated: true, checkedAt: 'now' });
  expect(settings.text()).toContain('Updated to v2.0.0');
  // Pressed by its id, the one by which other places reach this button; an installed package sends
  // the same command as a first download.
  await act(async () => document.getElementById('settings-music-package')?.click());
  expect(settings.bridge.commands.at(-1)).toEqual({ type: 'music.package.install' });
});

test('tells what a check of the components has found, and what went wrong', async () => {
  const settings = await openSettings();
  // Takes the application's own update line away, whose button bears the same labels as the one
  // tested here.
  act(() => settings.bridge.pushAppUpdate({ state: 'disabled', currentVersion: '1.3.0' }));
  const tell = (componentUpdates: Partial<ComponentUpdateSnapshot>) => {
    const value = {
      componentUpdates: { checking: false, musicPackage: { installed: false }, ...componentUpdates },
      featuredSkills: [],
    };
    act(() => settings.bridge.push({ type: 'snapshot.delta', delta: { domain: 'runtime.components', value } }));
  };
  const current = { version: '1.2.0', updated: false };
  tell({ checking: true });
  expect((settings.button('Checking…') as HTMLButtonElement).disabled).toBe(true);
  tell({ checkedAt: 'now', skillPackage: current, cli: current });
  expect(settings.text()).toContain('Everything is up to date');
  // One component updated and one failed: neither may hide the other, so the summary must tell
  // both.
  tell({ checkedAt: 'now', skillPackage: { version: '1.3.0', updated: true }, cli: { error: 'no network' } });
  expect(settings.text()).toContain('Skill Package updated to 1.3.0 · CLI check failed');
  // A CLI that is missing altogether is not a failed one and gets a text of its own.
  tell({ checkedAt: 'now', skillPackage: current });
  expect(settings.text()).toContain('Skill Package 1.2.0 is up to date · CLI comes with the application');
  // The error's message says nothing to a user, so the fallback text is expected in its place.
  settings.bridge.answer('invoke', () => Promise.reject(new Error('?')));
  await settings.press('Check for updates');
  expect(settings.text()).toContain('The update check failed');
  // The failure is put into words when shown, so the English sentence must go with the language.
  await settings.press('中文');
  expect(settings.text()).not.toContain('The update check failed');
});

test('lists the skills and tools of the open project, and follows a running command', async () => {
  // Set before the window opens, so that the timers it starts run on the fake clock.
  vi.useFakeTimers();
  const settings = await openSettings();
  // A run id marks a command as still running, which is what keeps the readings going.
  const capabilities = { ...sampleCapabilities, shell: { ...sampleCapabilities.shell, activeRunId: 'run-1' } };
  settings.bridge.answer('getWorkspaceCapabilities', async (sessionId) => ({ ...capabilities, sessionId }));
  await settings.press('Skills');
  expect(settings.text()).toContain('House voiceLocal custom');
  await settings.press('Tools');
  expect([...document.querySelectorAll('.capabilities h3')].map(({ textContent }) => textContent)).toEqual([
    'Agent tools',
    'Vevavi tools',
    'Web interaction',
  ]);
  expect(settings.text()).toContain('Built-in grep tool');
  expect(settings.text()).toContain('Put a track of the music package on a card');

  const readings = () => settings.bridge.calls.filter(({ method }) => method === 'getWorkspaceCapabilities').length;
  // Counted from here, so that the number of readings made on opening doesn't matter.
  const before = readings();
  await act(() => vi.advanceTimersByTimeAsync(800));
  expect(readings()).toBe(before + 1);
  settings.bridge.answer('getWorkspaceCapabilities', async (sessionId) => ({ ...sampleCapabilities, sessionId }));
  // This interval brings the reading that no longer has the run. The 8,000 ms after it would have
  // room for ten more, yet the count stays at two above the start.
  await act(() => vi.advanceTimersByTimeAsync(800));
  await act(() => vi.advanceTimersByTimeAsync(8_000));
  expect(readings()).toBe(before + 2);

  // The time of the check is the reload key of the capabilities, so its arrival alone must bring
  // one more reading.
  const componentUpdates = { checking: false, checkedAt: 'now', musicPackage: { installed: false } };
  const value = { componentUpdates, featuredSkills: [] };
  await act(async () =>
    settings.bridge.push({ type: 'snapshot.delta', delta: { domain: 'runtime.components', value } }),
  );
  expect(readings()).toBe(before + 3);
});

test('the button that somebody asks for gets the focus, from whatever section', async () => {
  const settings = await openSettings();
  await settings.press('Tools');
  // Makes sure that another section is in view, where the wanted button does not exist yet.
  expect(settings.text()).toContain('Loading capabilities…');
  await act(async () => {
    settings.bridge.pushSettingsTarget('music-package');
    // The section with the button has to be rendered before it can take the focus, so a frame is
    // allowed to pass.
    await new Promise(requestAnimationFrame);
  });
  expect(document.activeElement?.textContent).toBe('Download music package');
});

test('without a project there are no skills and tools to show', async () => {
  // The rest of the snapshot stays, so the window can tell a missing project from one that is
  // still loading.
  const bridge = new FakeAmbrelDesktop({ snapshot: { ...sampleSnapshot(), activeSessionId: undefined } });
  const settings = await openSettings(bridge);
  await settings.press('Skills');
  expect(settings.text()).toContain('Create a Project to review its Skills and Tools.');
});

test('a report that did not arrive stays for another try, whatever else is looked at meanwhile', async () => {
  const settings = await openSettings();
  const sent = () =>
    settings.bridge.calls.filter(({ method }) => method === 'submitBugFeedback').map((call) => call.arguments[0]);
  settings.bridge.answer('submitBugFeedback', () => Promise.reject(new Error('No network')));
  await settings.press('Feedback');
  const sendButton = () => settings.button('Send feedback') as HTMLButtonElement;
  // Trimmed, this is one character, and two are the least that can be sent.
  await settings.write('What happened', ' x ');
  expect(sendButton().disabled).toBe(true);
  await settings.write('What happened', ' The canvas stays empty ');
  await settings.press('Send feedback');
  expect(settings.text()).toContain('cannot be sent right now');

  settings.bridge.answer('submitBugFeedback', async () => ({ reportId: 'report' }));
  // Going to another section takes the form away, so the second try, made without writing
  // anything, can only come from the kept draft.
  await settings.press('General');
  await settings.press('Feedback');
  await settings.press('Send feedback');
  expect(settings.text()).toContain('Sent. Thank you');
  // After a success the fields are blank again, and a blank report can't be sent.
  expect(sendButton().disabled).toBe(true);
  const report = { description: 'The canvas stays empty', includeClientLogs: true, locale: 'en-US' };
  // Both tries must carry the same report, with the outer spaces gone.
  expect(sent()).toEqual([report, report]);
});

test('an update is offered step by step, and only where the system can install one', async () => {
  const settings = await openSettings();
  // Builds a fresh snapshot at each call, so the version 1.4.0 of one step does not linger in the
  // next.
  const tell = (update: Partial<AppUpdateSnapshot>) =>
    act(() => settings.bridge.pushAppUpdate({ state: 'idle', currentVersion: '1.3.0', ...update }));
  const asked = () => settings.bridge.calls.at(-1)?.method;
  tell({ state: 'downloading', availableVersion: '1.4.0' });
  expect(settings.text()).toContain('Preparing version 1.4.0');
  expect((settings.button('Preparing…') as HTMLButtonElement).disabled).toBe(true);
  tell({ state: 'ready', required: true });
  expect(settings.text()).toContain('Restart to install the required update');
  // With an address to download from, the failure offers two buttons, and both are pressed in
  // turn.
  tell({ state: 'error', failureCode: 'download_failed', downloadUrl: 'https://ambrel.invalid/a.dmg' });
  await settings.press('Download manually');
  expect(asked()).toBe('openAppUpdateDownload');
  await settings.press('Check for updates');
  // Looks through all calls and not just the last, as a check is followed by telemetry.
  expect(settings.bridge.calls.map(({ method }) => method)).toContain('checkForAppUpdate');
  // The whole line goes, title included, and not merely its button.
  tell({ state: 'disabled' });
  expect(settings.text()).not.toContain('Ambrel update');
});
