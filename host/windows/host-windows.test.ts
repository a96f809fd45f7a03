/*
 * Checks the rules for the host's windows without starting an application: which addresses count
 * as our page, which links go to the browser, and which menus, window looks and texts come out.
 * Platform, locale and development mode are plain arguments here, so one run covers the menus and
 * window buttons of several systems. Only the link test has state, a spied console and a scripted
 * opener, and it puts the console back at its end.
 */
import { pathToFileURL } from 'node:url';
import { expect, test, vi } from 'vitest';
import { applicationMenu } from './application-menu.js';
import { desktopHostCopy, desktopUpgradeFailureCopy } from './desktop-host-copy.js';
import { desktopWindowLook } from './desktop-window-options.js';
import { isOutsideLink, OutsideLinks } from './outside-links.js';
import { isTrustedPageUrl } from './trusted-page.js';

test('only our page program is trusted', () => {
  // The folder has a space on purpose: the file URL writes it as `%20`, and the two match only
  // once that is turned back into a path.
  const file = '/opt/My App/dist/index.html';
  const page = { file, address: 'https://application.invalid/dist/index.html' };
  const trusted = (url: string, developmentServerUrl?: string) =>
    isTrustedPageUrl(url, { ...page, ...(developmentServerUrl ? { developmentServerUrl } : {}) });

  expect(trusted(`${page.address}?window=settings#top`)).toBe(true);
  expect(trusted(`${pathToFileURL(file)}?locale=en-US`)).toBe(true);
  for (const other of [
    'nonsense',
    'about:blank',
    'https://application.invalid/dist/other.html',
    'https://application.invalid/opt/My%20App/dist/index.html',
    'https://elsewhere.invalid/dist/index.html',
    'file://server/opt/My%20App/dist/index.html',
    'file:///opt/other/index.html',
  ]) {
    expect(trusted(other), other).toBe(false);
  }

  // With a development server only the origin counts: another path passes, another port does not,
  // and the packaged address is refused too.
  const server = 'http://127.0.0.1:5173';
  expect(trusted(`${server}/any?window=main`, server)).toBe(true);
  expect(trusted('http://127.0.0.1:5174/', server)).toBe(false);
  expect(trusted(page.address, server)).toBe(false);
});

test.each([
  ['https://shop.example/a?b#c', true, true],
  ['http://127.0.0.1:3000/pricing', false, true],
  ['http://127.0.0.1.shop.example/', false, false],
  ['http://shop.example/', false, false],
  ['https://application.invalid/dist/index.html', false, false],
  ['file:///etc/passwd', false, false],
  ['javascript:alert(1)', false, false],
  ['shop.example', false, false],
])("%s belongs in the user's browser: %s, in development %s", (url, packaged, development) => {
  // The third row starts with the loopback address but is another host, so it fails even in
  // development: the host name is compared whole.
  expect([isOutsideLink(url, false), isOutsideLink(url, true)]).toEqual([packaged, development]);
});

test('a link that is clicked twice opens once, and the next one after it', async () => {
  const print = vi.spyOn(console, 'error').mockReturnValue();
  // The first opening fails, so the second link also shows that a failure does not leave the
  // opener locked.
  const openUrl = vi.fn().mockRejectedValueOnce(new Error('No browser')).mockResolvedValue(undefined);
  const links = new OutsideLinks(openUrl, { development: false });
  // Both calls start before either ends; the second finds the first under way and is dropped, not
  // queued.
  await Promise.all([links.open('https://shop.example/1'), links.open('https://shop.example/1')]);
  await links.open('https://shop.example/2');
  expect(openUrl.mock.calls).toEqual([['https://shop.example/1'], ['https://shop.example/2']]);
  expect(print).toHaveBeenCalledOnce();
  print.mockRestore();
});

test('the settings are in the menu where each system has them', () => {
  const open = () => {};
  const menu = (platform: NodeJS.Platform) =>
    applicationMenu({ platform, locale: 'en-US', productName: 'Ambrel', openSettings: open });
  const settings = { label: 'Settings…', accelerator: 'CommandOrControl+,', click: open };
  const standard = [{ role: 'edit-menu' }, { role: 'view-menu' }, { role: 'window-menu' }];
  expect(menu('win32')).toEqual([
    { label: 'File', entries: [settings, { separator: true }, { role: 'quit' }] },
    ...standard,
  ]);
  const [first, ...others] = menu('darwin');
  expect(first).toMatchObject({ label: 'Ambrel', entries: expect.arrayContaining([settings, { role: 'services' }]) });
  expect(others).toEqual(standard);
});

test('each system gets its own window buttons, and the upgrade window none', () => {
  expect(desktopWindowLook('settings', 'darwin').titleBar).toMatchObject({ buttonPosition: { x: 18, y: 17 } });
  expect(desktopWindowLook('main', 'win32').titleBar).toMatchObject({ overlay: { height: 36 } });
  expect(desktopWindowLook('upgrade', 'darwin')).toMatchObject({
    closable: false,
    titleBar: { hidden: true, controls: false },
  });
});

test('texts of the host have their values filled in', () => {
  expect(desktopHostCopy('en-US', 'dialog.artifact.saveMany', { count: 3 })).toBe('Save 3 Ambrel Artifacts');
  expect(desktopHostCopy('zh-CN', 'dialog.artifact.saveMany')).toBe('保存 {{count}} 个文件');
  expect(desktopUpgradeFailureCopy('en-US', 'backup_failed')).toMatch(/^Ambrel couldn’t create a safe backup/);
});
