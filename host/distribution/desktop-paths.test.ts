/*
 * Checks where the application puts its folders on each system, and what happens when they are
 * first made. The path tests touch no disk: platform, environment and base folders are all passed
 * in, so the Windows and macOS cases run on any machine. The last two tests work in temporary
 * folders, since they need real errors and real access modes.
 */
import { chmodSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { type DesktopPathInputs, prepareDesktopWebViewDataRoot, resolveDesktopPaths } from './desktop-paths.js';

/**
 * Every test spreads this and replaces what it is about. The empty environment keeps the variables
 * of the machine that runs the tests out of the results.
 */
const unix: DesktopPathInputs = {
  platform: 'linux',
  environment: {},
  applicationDataFolder: '/home/lin/.config',
  homeFolder: '/home/lin',
  temporaryFolder: '/tmp',
  development: false,
  distribution: { storageId: 'app.id' },
};

test('Linux uses the XDG folders, and the usual ones where a setting is blank', () => {
  // The state setting is a single space, which is trimmed to nothing and counts as unset, so the
  // logs fall back to `.local/state` below the home folder. The cache setting is used as given,
  // with the storage id appended.
  expect(resolveDesktopPaths({ ...unix, environment: { XDG_CACHE_HOME: '/cache', XDG_STATE_HOME: ' ' } })).toEqual({
    applicationDataRoot: '/home/lin/.local/share/app.id',
    webViewDataRoot: '/home/lin/.local/share/app.id/state/webview',
    scratchRoot: '/tmp/app.id/scratch',
    cacheRoot: '/cache/app.id/chromium',
    logsRoot: '/home/lin/.local/state/app.id/logs',
    overridden: false,
  });
});

test('development on macOS stays apart from an installed build', () => {
  const applicationDataFolder = '/Users/lin/Library/Application Support';
  // Spreading widens `platform` to a plain string, hence the cast below.
  const inputs = { ...unix, platform: 'darwin', applicationDataFolder, homeFolder: '/Users/lin', development: true };
  expect(resolveDesktopPaths(inputs as DesktopPathInputs)).toMatchObject({
    applicationDataRoot: `${applicationDataFolder}/app.id.development`,
    cacheRoot: '/Users/lin/Library/Caches/app.id.development/chromium',
    logsRoot: '/Users/lin/Library/Logs/app.id.development',
  });
});

test('Windows keeps data, cache and logs among the local application data', () => {
  // The roaming folder is what comes in, and `Local` is found as its sibling: the parent of
  // `Roaming` is `AppData`, which gives `AppData\Local`.
  const windows: DesktopPathInputs = {
    ...unix,
    platform: 'win32',
    applicationDataFolder: 'C:\\Users\\lin\\AppData\\Roaming',
    temporaryFolder: 'C:\\Temp',
  };
  expect(resolveDesktopPaths(windows)).toMatchObject({
    applicationDataRoot: 'C:\\Users\\lin\\AppData\\Local\\app.id',
    cacheRoot: 'C:\\Users\\lin\\AppData\\Local\\app.id\\chromium',
    logsRoot: 'C:\\Users\\lin\\AppData\\Local\\app.id\\logs',
    scratchRoot: 'C:\\Temp\\app.id\\scratch',
  });
  // `LOCALAPPDATA` wins over the folder derived from the roaming one.
  expect(resolveDesktopPaths({ ...windows, environment: { LOCALAPPDATA: 'D:\\Local' } }).applicationDataRoot).toBe(
    'D:\\Local\\app.id',
  );
});

test('one setting moves everything into one folder, development included', () => {
  // The spaces around the path are trimmed. Neither the storage id nor the `.development` suffix
  // is added to a chosen folder, and the XDG setting no longer counts.
  const environment = { AMBREL_USER_DATA_PATH: ' /data/trial ', XDG_STATE_HOME: '/state' };
  expect(resolveDesktopPaths({ ...unix, environment, development: true })).toEqual({
    applicationDataRoot: '/data/trial',
    webViewDataRoot: '/data/trial/state/webview',
    scratchRoot: '/data/trial/scratch',
    cacheRoot: '/data/trial/cache',
    logsRoot: '/data/trial/logs',
    overridden: true,
  });
  // A blank setting must not count as a choice, or the data would land in the working directory.
  expect(resolveDesktopPaths({ ...unix, environment: { AMBREL_USER_DATA_PATH: '  ' } }).overridden).toBe(false);
});

test('a data folder that cannot be made is reported with what to do', () => {
  // A plain file stands where the data folder should be, so making `state/webview` below it fails
  // with ENOTDIR whoever runs the test, which withdrawn permissions would not ensure for root.
  const obstacle = join(temporaryFolder(), 'file');
  writeFileSync(obstacle, '');
  const paths = resolveDesktopPaths({ ...unix, environment: { AMBREL_USER_DATA_PATH: obstacle } });
  expect(() => prepareDesktopWebViewDataRoot(paths)).toThrow(
    "Ambrel cannot write its data. Check the folder's permissions and the free space: ENOTDIR",
  );
});

test.skipIf(process.platform === 'win32')('no other user of the machine can read the data', () => {
  const paths = resolveDesktopPaths({ ...unix, homeFolder: temporaryFolder() });
  // The mask drops the file type bits and keeps the permissions. The second folder is `state`, an
  // intermediate one that the recursive creation makes with the same mode.
  const access = () =>
    [paths.applicationDataRoot, dirname(paths.webViewDataRoot)].map((folder) => statSync(folder).mode & 0o777);
  prepareDesktopWebViewDataRoot(paths);
  expect(access()).toEqual([0o700, 0o700]);
  // Opens the folder as an existing one might be. With `overridden` set it stays at 755, because a
  // folder that somebody chose keeps its mode; without it the next call closes it to 700 again.
  chmodSync(paths.applicationDataRoot, 0o755);
  prepareDesktopWebViewDataRoot({ ...paths, overridden: true });
  expect(access()).toEqual([0o755, 0o700]);
  prepareDesktopWebViewDataRoot(paths);
  expect(access()).toEqual([0o700, 0o700]);
});
