// @vitest-environment happy-dom
import { act } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FakeAmbrelDesktop } from '../../testing/fake-ambrel-desktop.js';
import { bootRenderer } from './boot-renderer.js';
import { rendererWindow } from './renderer-window.js';

// Only `settings` and `upgrade` are kinds of their own; any other name falls back to `main` but
// stays in `name` and `profileId`. So `preview` opens as the main window under its own name, while
// a missing or empty name gives `main` and `App`. Other parameters, such as `settingsTarget`,
// leave no trace.
test.each([
  ['', { kind: 'main', name: 'main', profileId: 'App' }],
  ['?window=&platform=linux', { kind: 'main', name: 'main', profileId: 'App', platform: 'linux' }],
  ['?window=preview', { kind: 'main', name: 'preview', profileId: 'preview' }],
  ['?window=settings&settingsTarget=music-package', { kind: 'settings', name: 'settings', profileId: 'settings' }],
  ['?window=upgrade', { kind: 'upgrade', name: 'upgrade', profileId: 'upgrade' }],
])('the address %j names the window', (search, expected) => {
  expect(rendererWindow(search)).toEqual(expected);
});

const themeKey = 'ambrel-desktop-theme';
let systemIsDark = false;
let systemChanges: () => void = () => {};
const root = document.documentElement;

beforeEach(() => {
  // React warns about updates inside `act` unless this flag is set.
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
  vi.stubGlobal('matchMedia', () => ({
    // A getter, so that a query sees the value of the moment and not that of its creation.
    get matches() {
      return systemIsDark;
    },
    addEventListener: (_type: string, listener: () => void) => {
      systemChanges = listener;
    },
    removeEventListener() {},
  }));
  // Mounting throws without this element.
  document.body.innerHTML = '<div id="root"></div>';
  localStorage.clear();
});
afterEach(() => {
  vi.unstubAllGlobals();
  history.replaceState(null, '', '/');
});

test('the window has its appearance before it is drawn and follows every change that counts', async () => {
  // An unknown stored value counts as `system`, and the system is light at this point.
  localStorage.setItem(themeKey, 'nonsense');
  history.replaceState(null, '', '/?platform=linux&locale=en-US&window=upgrade');
  const desktop = new FakeAmbrelDesktop();
  const removeBridge = desktop.install();
  await act(async () => bootRenderer());
  expect(root.dataset).toMatchObject({ theme: 'light', platform: 'linux' });
  // The upgrade window has no runtime to tell its language to.
  expect(desktop.commands).toEqual([]);

  const changeSystem = (dark: boolean) => {
    systemIsDark = dark;
    systemChanges();
  };
  const chooseElsewhere = (choice: string) => {
    localStorage.setItem(themeKey, choice);
    // Browsers send this event to other windows only, so the test sends it itself. The storage
    // must be written first, because the listener reads the choice from there and ignores the
    // value in the event.
    window.dispatchEvent(new StorageEvent('storage', { key: themeKey, newValue: choice }));
  };
  changeSystem(true);
  expect(root.dataset.theme).toBe('dark');
  chooseElsewhere('light');
  expect(root.dataset.theme).toBe('light');
  expect(root.style.colorScheme).toBe('light');
  changeSystem(false);
  // The system really turns dark again here, but the stored `light` outweighs it.
  changeSystem(true);
  expect(root.dataset.theme).toBe('light');
  removeBridge();
});
