/*
 * Calls desktop methods as a page would and checks what arrives at the collaborators behind the
 * registered channels. The page from connectPage is joined to registerDesktopNativeIpc, whose
 * collaborators are proxies that answer with the called method's name and its arguments, so one
 * comparison shows both the routing and the order of arguments. A test can replace a single
 * collaborator to see how a failure travels back to the page.
 */
import { expect, test, vi } from 'vitest';
import type { RuntimeFailure } from '../../shared/contracts/runtime-messages.js';
import { presentAgentError } from '../../shared/failures/present-agent-error.js';
import { RuntimeFailureError } from '../asset-access/runtime-failure-error.js';
import type { ProjectActions } from '../projects/project-actions.js';
import { type DesktopNativeDependencies, registerDesktopNativeIpc } from './register-desktop-native-ipc.js';
import { connectPage } from './testing/connected-page.js';

/** Collaborators that answer with the call they got. */
function open(changes: Partial<DesktopNativeDependencies> = {}) {
  const page = connectPage();
  // Reading a property gives a function, so `assets.selectAssets(x)` answers
  // `['assets.selectAssets', x]` without a stub for that method. Do not await such a proxy itself:
  // its `then` would be one of these functions too, and the await would not end.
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
    ...changes,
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
  // The proxies would answer for any session, so these rejections show that the check comes before
  // the collaborator is called.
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
  // The page passes neither window nor id. The host takes both from the sender, here the window
  // with page id 7.
  expect(await desktop.selectProjectFolder()).toEqual(['projects.selectProjectFolder', window, id]);
  expect(await desktop.createProject('Foxes', 'choice')).toEqual(['projects.createProject', 'Foxes', 'choice', id]);
  // The session 'any' is not the shown one and still goes through, as this handler leaves the
  // session to the collaborator.
  expect(await desktop.importSkillForIntake('any', 'file')).toEqual([
    'skills.importSkillForIntake',
    ...[window, 'any', 'file'],
  ]);
});

test('a page learns the exact reason of a failure, with what it needs to word it', async () => {
  const detail = { code: 'project_folder_holds_projects', values: { projects: 'Coffee, Tea' } };
  const failure = { diagnostic: 'Other Projects lie in this folder', error: { category: 'runtime_conflict', detail } };
  // The detail lies inside the failure of this error. The channel copies its code and values to a
  // PageFailure, and presentAgentError has to find them there again.
  const deleteProject = () => Promise.reject(new RuntimeFailureError(failure as RuntimeFailure));
  const { desktop } = open({ projects: { deleteProject } as unknown as ProjectActions });
  const error = await desktop.deleteProject('work', true).catch((reason: unknown) => reason);
  expect(presentAgentError(error, 'system')).toEqual({ category: 'runtime_conflict', source: 'system', detail });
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
  // A missing target is passed on as one undefined argument, hence `[undefined]` and not an empty
  // list. 'account' throws before the call and leaves no third entry.
  expect(openSettings.mock.calls).toEqual([[undefined], ['music-package']]);
});
