/*
 * Runs the window manager against a real desktop shell without a display, with small pages and a
 * bridge script written to a temporary folder. One shell, one manager and its main window are made
 * before the first test and shared by those that follow, so the order matters: windows and the
 * locale stay as the test before left them. Only the recorded calls are cleared in between.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { createDesktopShell, type DesktopShell, type PageSender } from '../../packages/desktop-shell/index.js';
import { temporaryFolder } from '../../packages/desktop-shell/testing/temporary-folder.js';
import { resourceOrigins } from '../../shared/contracts/resource-origins.js';
import { DesktopWindowManager } from './desktop-window-manager.js';

/** An application folder as the build leaves it, and a browser without a display. */
const folder = temporaryFolder();
/**
 * Two levels deep, because the manager goes up twice from here to find `dist/index.html`.
 */
const compiledHostDirectory = join(folder, 'out', 'host');
let shell: DesktopShell;
let windows: DesktopWindowManager;

const calls = {
  resetAssetAccess: vi.fn(),
  revokeAssetWindow: vi.fn(),
  onMainWindowDestroyed: vi.fn(),
  onRendererDiagnostic: vi.fn(),
};

beforeAll(async () => {
  mkdirSync(compiledHostDirectory, { recursive: true });
  mkdirSync(join(folder, 'dist'));
  // The link covers the whole page, so a click at any point inside it hits the link.
  const link = '<a style="position: fixed; inset: 0" href="https://shop.example/" target="_blank">Shop</a>';
  writeFileSync(
    join(folder, 'dist', 'index.html'),
    `<!doctype html><title>Page</title><iframe srcdoc="in"></iframe>${link}`,
  );
  writeFileSync(join(folder, 'dist', 'other.html'), '<!doctype html>');
  // The bridge keeps each settings target that is pushed to the page, and gives the page a way to
  // call the host.
  writeFileSync(
    join(compiledHostDirectory, 'desktop-bridge.js'),
    `const targets = [];
     pageBridge.subscribe('desktop:settings.target', (target) => targets.push(target));
     pageBridge.expose('desktop', { targets, ask: () => pageBridge.invoke('ask') });`,
  );
  shell = createDesktopShell({
    packaged: false,
    version: '1',
    applicationRoot: folder,
    resourcesRoot: folder,
    headless: true,
  });
  const origin = resourceOrigins['ambrel-asset'];
  shell.schemes.register([{ scheme: 'ambrel-asset', origin, fetchable: true }]);
  // Refuses every picture with 403, the status that the manager leaves out of its reports.
  shell.schemes.handle('ambrel-asset', async () => new Response('Forbidden', { status: 403 }));
  const profile = join(folder, 'profile');
  const cache = join(folder, 'cache');
  shell.application.setFolders({ profile, session: profile, crashDumps: folder, logs: folder, cache });
  await shell.application.whenReady();
  windows = new DesktopWindowManager({
    shell,
    compiledHostDirectory,
    productName: 'Ambrel',
    defaultLocale: 'en-US',
    ...calls,
  });
  windows.setLocale('en-US');
  // `void` keeps the window from being sent to the page as an answer; a refusal still throws and
  // so rejects the page's call.
  shell.channels.handle('ask', (sender) => void windows.assertTrustedRenderer(sender));
  await windows.createMainWindow();
});

// Also drops the calls made while the first main window was opened, such as that of
// `resetAssetAccess`.
beforeEach(() => void vi.clearAllMocks());

afterAll(async () => {
  const exit = vi.spyOn(process, 'exit').mockReturnValue(undefined as never);
  shell.application.quit();
  await vi.waitFor(() => expect(exit).toHaveBeenCalled(), { timeout: 10_000 });
});

test('trusts the main frame of our windows while it shows our page', async () => {
  const main = windows.mainWindow!;
  const { url } = main.page;
  // The manager puts `process.platform` into the address, so this expects to run on Linux.
  expect(new URL(url).search).toBe('?locale=en-US&platform=linux');
  expect(await main.page.run('desktop.ask()')).toBeUndefined();

  // Shows the same page with the same bridge script, but was not made by the manager. The address
  // alone must not be enough.
  const stranger = shell.windows.create({
    width: 300,
    height: 200,
    title: 'Stranger',
    bridgeScript: join(compiledHostDirectory, 'desktop-bridge.js'),
  });
  await stranger.loadFile(join(folder, 'dist', 'index.html'));
  await expect(stranger.page.run('desktop.ask()')).rejects.toThrow('Renderer IPC origin permission denied');
  stranger.destroy();

  // Each sender has the right page and fails on one point: no frame at all, a frame inside the
  // page, and a main frame that shows another file.
  const senders: PageSender[] = [
    { page: main.page },
    { page: main.page, frame: { main: false, url } },
    { page: main.page, frame: { main: true, url: url.replace('index', 'other') } },
  ];
  for (const sender of senders) {
    expect(() => windows.assertTrustedRenderer(sender)).toThrow('Renderer IPC origin permission denied');
  }
  expect(windows.assertTrustedRenderer({ page: main.page, frame: { main: true, url } })).toBe(main);
});

test('a page that wants to leave stays, and loses its access to files', async () => {
  const { page } = windows.mainWindow!;
  const { url } = page;
  // The manager revokes access while it decides about the navigation, before it refuses it.
  await page.run(`void (location.href = ${JSON.stringify(url.replace('index', 'other'))})`);
  await vi.waitFor(() => expect(calls.revokeAssetWindow).toHaveBeenCalledWith(page.id));
  expect(page.url).toBe(url);
});

test('a link that asks for a window opens in the browser of the user', async () => {
  const openUrl = vi.spyOn(shell.system, 'openUrl').mockResolvedValue();
  // Pressing and releasing make one click. Comparing the whole list of calls also shows that the
  // link was opened only once.
  for (const action of ['down', 'up'] as const) {
    await windows.mainWindow!.page.sendInput({ kind: 'mouse', action, x: 50, y: 50 });
  }
  await vi.waitFor(() => expect(openUrl.mock.calls).toEqual([['https://shop.example/']]));
});

test('the settings open once, and hear what to show', async () => {
  // The first call registers its window before it waits for the page, so the second finds that
  // window and only brings it to the front. The target of the first travels in the address.
  await Promise.all([windows.createSettingsWindow('music-package'), windows.createSettingsWindow()]);
  const { page } = windows.settingsWindow!;
  expect(Object.fromEntries(new URL(page.url).searchParams)).toEqual({
    window: 'settings',
    settingsTarget: 'music-package',
    locale: 'en-US',
    platform: 'linux',
  });
  // The window is open by now, so this target is pushed through the bridge. A single entry shows
  // that the earlier one did not come this way too.
  await windows.createSettingsWindow('music-package');
  await vi.waitFor(async () => expect(await page.run('desktop.targets')).toEqual(['music-package']));

  const title = () => page.run<string>('document.title');
  await vi.waitFor(async () => expect(await title()).toBe('Settings · Ambrel'));
  // Changes the title of the open settings window at once; that of the main window is the product
  // name in either language.
  windows.setLocale('zh-CN');
  await vi.waitFor(async () => expect(await title()).toBe('设置 · Ambrel'));
  expect(await windows.mainWindow!.page.run('document.title')).toBe('Ambrel');
});

test('trouble in a page is reported with its window, but no picture that comes too late', async () => {
  const address = `${resourceOrigins['ambrel-asset']}/preview/token`;
  // The refused picture must leave no trace in the reports, and neither must `console.info` below:
  // only the warning is expected.
  await windows.mainWindow!.page.run(
    `new Promise((resolve) => Object.assign(new Image(), { src: ${JSON.stringify(address)}, onerror: () => resolve() }))`,
  );
  await windows.mainWindow!.page.run('console.info("fine"), console.warn("careful", 1)');
  await vi.waitFor(() =>
    expect(calls.onRendererDiagnostic.mock.calls).toEqual([
      ['warn', 'renderer.console', expect.objectContaining({ windowKind: 'main', message: 'careful 1' })],
    ]),
  );
});

test('a closed main window is none, and what it could see is taken back', async () => {
  const { page } = windows.mainWindow!;
  windows.mainWindow!.destroy();
  expect(windows.mainWindow).toBeUndefined();
  await vi.waitFor(() => expect(calls.onMainWindowDestroyed).toHaveBeenCalledWith(page.id));
  expect(calls.revokeAssetWindow).toHaveBeenCalledWith(page.id);
  // Closing revokes the access of one page; the full reset belongs to the opening of a main
  // window.
  expect(calls.resetAssetAccess).not.toHaveBeenCalled();
  await windows.createMainWindow();
  expect(calls.resetAssetAccess).toHaveBeenCalledOnce();
});

test('a packaged application ignores the development server', () => {
  // Constructing a manager opens no window, so two more can stand beside the shared one. They
  // differ in nothing but the `packaged` flag.
  const manager = (packaged: boolean) =>
    new DesktopWindowManager({
      shell: { ...shell, application: { ...shell.application, packaged } },
      compiledHostDirectory,
      productName: 'Ambrel',
      defaultLocale: 'en-US',
      developmentServerUrl: 'http://127.0.0.1:5173',
      ...calls,
    });
  expect(manager(false).isTrustedRendererUrl('http://127.0.0.1:5173/')).toBe(true);
  expect(manager(true).isTrustedRendererUrl('http://127.0.0.1:5173/')).toBe(false);
});
