/*
 * Runs the page's side of the bridge against the host's real channel registrations, joined by a
 * connected page: its `desktop` is what a page calls, its `access` is where handlers are
 * registered. The first two tests register all four groups and compare channels or refusals. The
 * others put a handler of their own on one channel, or push a message, to see exactly what
 * crosses.
 */
import { expect, test, vi } from 'vitest';
import type { AmbrelDesktop, DroppedFile } from '../../shared/contracts/desktop.js';
import { desktopChannels } from './desktop-channels.js';
import { type DesktopAuthDependencies, registerDesktopAuthIpc } from './register-desktop-auth-ipc.js';
import { type DesktopLifecycleDependencies, registerDesktopLifecycleIpc } from './register-desktop-lifecycle-ipc.js';
import { type DesktopNativeDependencies, registerDesktopNativeIpc } from './register-desktop-native-ipc.js';
import { type DesktopRuntimeDependencies, registerDesktopRuntimeIpc } from './register-desktop-runtime-ipc.js';
import { type ConnectedPage, connectPage } from './testing/connected-page.js';

/** Registers all channels with collaborators that nobody may call. */
function registerEverything({ access }: ConnectedPage): void {
  // `application` must exist, even empty, because its version is read during registration and not
  // when a page asks.
  registerDesktopLifecycleIpc({ ...access, application: {} } as DesktopLifecycleDependencies);
  registerDesktopAuthIpc(access as DesktopAuthDependencies);
  registerDesktopRuntimeIpc(access as DesktopRuntimeDependencies);
  registerDesktopNativeIpc(access as DesktopNativeDependencies);
}

const methods = Object.keys(desktopChannels) as (keyof AmbrelDesktop)[];
/**
 * Subscriptions are left out because the host pushes on their channels and registers no handler
 * for them.
 */
const questions = methods.filter((method) => !method.startsWith('subscribe'));

test('whatever a page can ask, the host answers, and nothing else', () => {
  const page = connectPage();
  registerEverything(page);
  expect(page.answered().sort()).toEqual(questions.map((method) => desktopChannels[method]).sort());
});

test('a stranger is refused before anything is looked at', async () => {
  const page = connectPage({ trusted: false });
  registerEverything(page);
  // The second empty array matters to `importDroppedAssets`, which maps over its files before it
  // sends anything and would otherwise fail with a different error.
  const ask = (method: keyof AmbrelDesktop) => (page.desktop[method] as (...values: unknown[]) => unknown)([], []);
  for (const method of questions) {
    // These two are sent without an answer, so the page sees nothing of a refusal. `invoke`
    // reports its refusal as a value, which is checked below.
    if (method === 'reportClientLog' || method === 'trackTelemetryEvent') expect(ask(method)).toBeUndefined();
    else if (method !== 'invoke') await expect(ask(method), method).rejects.toThrow('origin permission denied');
  }
  expect(await page.desktop.invoke({ type: 'bootstrap' })).toEqual({
    ok: false,
    failure: {
      diagnostic: 'Renderer IPC origin permission denied',
      error: { category: 'permission_denied', source: 'system' },
    },
  });
});

test('dropped files travel as their paths, without those that have none', async () => {
  const { desktop, access } = connectPage();
  const heard = vi.fn();
  access.channels.handle(desktopChannels.importDroppedAssets, (_sender, ...args) => heard(...args));
  const file = (path?: string): DroppedFile => ({ name: 'file', size: 1, path }) as DroppedFile;
  const position = { x: 1, y: 2 };
  await desktop.importDroppedAssets('session', [file('/b'), file(), file('/a')], position);
  await desktop.importDroppedAssets('session', [file()], position);
  // Order is kept, and a drop without any path still reaches the host, with an empty list.
  expect(heard.mock.calls).toEqual([
    ['session', ['/b', '/a'], position],
    ['session', [], position],
  ]);
});

test('a project keeps its folder unless the page says otherwise', async () => {
  const { desktop, access } = connectPage();
  access.channels.handle(desktopChannels.deleteProject, (_sender, ...args) => args);
  expect(await desktop.deleteProject('project')).toEqual(['project', false]);
  expect(await desktop.deleteProject('project', true)).toEqual(['project', true]);
});

test('each subscription ends by itself', () => {
  const { desktop, push } = connectPage();
  const listener = vi.fn();
  const end = desktop.subscribeAuth(listener);
  // The same function subscribes twice, so ending must go by subscription and not by listener; the
  // repeated `end()` must not take the second one along.
  desktop.subscribeAuth(listener);
  end();
  end();
  push('desktop:auth.changed', { status: 'signed_out' });
  expect(listener.mock.calls).toEqual([[{ status: 'signed_out' }]]);
});
