// @vitest-environment happy-dom
import { act } from 'react';
import { afterEach, expect, test } from 'vitest';
import type { ComponentUpdateSnapshot } from '../../../shared/contracts/skills.js';
import { sampleAuth } from '../../testing/fake-ambrel-desktop.js';
import { pageUser } from '../../testing/page-user.js';
import { renderPage } from '../../testing/render-page.js';
import { SettingsWindow } from './settings-window.js';

let close = () => {};
async function openSettings() {
  const page = renderPage(<SettingsWindow />);
  await act(async () => {});
  close = page.unmount;
  const pressed = () =>
    [...page.container.querySelectorAll('[aria-pressed="true"]')].map(({ textContent }) => textContent);
  return { ...pageUser(page.container), pressed, text: () => page.container.textContent, bridge: page.bridge };
}
afterEach(() => {
  close();
  localStorage.clear();
});

test('a chosen language and appearance hold here at once, and are stored for the other windows', async () => {
  localStorage.setItem('ambrel-desktop-theme', 'light');
  const settings = await openSettings();
  expect(settings.pressed()).toEqual(['English', 'Light']);
  expect(document.title).toBe('Settings · Ambrel Vevavi');

  await settings.press('Dark');
  await settings.press('中文');
  expect(settings.pressed()).toEqual(['中文', '暗色']);
  expect(document.title).toBe('设置 · Ambrel Vevavi');
  expect(document.documentElement.dataset.theme).toBe('dark');
  expect(localStorage.getItem('ambrel-desktop-theme')).toBe('dark');
  expect(localStorage.getItem('ambrel-desktop-locale')).toBe('zh-CN');
});

test('names the version and the account, and follows the account', async () => {
  const settings = await openSettings();
  expect(settings.text()).toContain('Current version 1.3.0');
  expect(settings.text()).toContain('lin@example.com');
  const account = { ...sampleAuth.account!, email: undefined, phoneNumber: '138 0000 0000' };
  act(() => settings.bridge.pushAuth({ status: 'signed_in', account }));
  expect(settings.text()).toContain('138 0000 0000');
});

test('shows how the music package is installed, whoever asked for it', async () => {
  const settings = await openSettings();
  expect(settings.text()).toContain('Optional download');
  const tell = (musicPackage: ComponentUpdateSnapshot['musicPackage']) => {
    const value = { componentUpdates: { checking: false, musicPackage }, featuredSkills: [] };
    act(() => settings.bridge.push({ type: 'snapshot.delta', delta: { domain: 'runtime.components', value } }));
  };
  const megabyte = 1024 ** 2;
  const progress = { phase: 'downloading' as const, downloadedBytes: 5 * megabyte, totalBytes: 15 * megabyte };
  tell({ installed: false, installing: true, progress });
  expect(settings.text()).toContain('Downloaded 5 MB / 15 MB (33%)');
  expect((settings.button('Downloading…') as HTMLButtonElement).disabled).toBe(true);
  tell({ installed: true, version: '2.0.0', updated: true, checkedAt: 'now' });
  expect(settings.text()).toContain('Updated to v2.0.0');
  await settings.press('Check for updates');
  expect(settings.bridge.commands.at(-1)).toEqual({ type: 'music.package.install' });
});
