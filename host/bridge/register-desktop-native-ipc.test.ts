import { expect, test, vi } from 'vitest';
import { type DesktopNativeDependencies, registerDesktopNativeIpc } from './register-desktop-native-ipc.js';
import { connectPage } from './testing/connected-page.js';

/** Collaborators that answer with the call they got. */
function open() {
  const page = connectPage();
  const echo = (name: string) =>
    new Proxy(
      {},
      {
        get:
          (_target, method) =>
          (...args: unknown[]) => [`${name}.${String(method)}`, ...args],
      },
    );
  const openUrl = vi.fn(async () => {});
  const openSettings = vi.fn(async () => {});
  const names = ['assets', 'transfers', 'exports', 'clipboard', 'skills', 'projects', 'nodeFiles', 'covers'];
  registerDesktopNativeIpc({
    ...page.access,
    ...Object.fromEntries(names.map((name) => [name, echo(name)])),
    getActiveSessionId: () => 'shown',
    openUrl,
    openSettings,
    pages: { tools: 'https://tools/', community: 'https://community/', membership: 'https://membership/' },
  } as unknown as DesktopNativeDependencies);
  return { ...page, openUrl, openSettings };
}

test('files move for the session that is shown only', async () => {
  const { desktop } = open();
  const position = { x: 1, y: 2 };
  expect(await desktop.selectAssets('shown', ['card'], 'vevavi', position)).toEqual([
    'assets.selectAssets',
    { sessionId: 'shown', sourceNodeIds: ['card'], destination: 'vevavi', position },
  ]);
  for (const refused of [
    desktop.selectAssets('hidden', [], 'library'),
    desktop.importDroppedAssets('hidden', [], position),
    desktop.exportVevavi('hidden'),
    desktop.importVevavi('hidden'),
  ]) {
    await expect(refused).rejects.toThrow('Requested Session is not the active Session');
  }
});

test('a chosen folder belongs to the page that asked for it', async () => {
  const { desktop, window } = open();
  const { id } = window.page;
  expect(await desktop.selectProjectFolder()).toEqual(['projects.selectProjectFolder', window, id]);
  expect(await desktop.createProject('Foxes', 'choice')).toEqual(['projects.createProject', 'Foxes', 'choice', id]);
  expect(await desktop.importSkillForIntake('any', 'file')).toEqual([
    'skills.importSkillForIntake',
    ...[window, 'any', 'file'],
  ]);
});

test('opens the pages and settings that there are', async () => {
  const { desktop, openUrl, openSettings } = open();
  await desktop.openToolsPage();
  await desktop.openCommunityPage();
  await desktop.openMembershipPage();
  expect(openUrl.mock.calls).toEqual([['https://tools/'], ['https://community/'], ['https://membership/']]);

  await desktop.openSettings();
  await desktop.openSettings('music-package');
  await expect(desktop.openSettings('account' as never)).rejects.toThrow('Invalid Settings target');
  expect(openSettings.mock.calls).toEqual([[undefined], ['music-package']]);
});
