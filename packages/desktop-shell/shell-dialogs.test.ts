/*
 * Checks three implementations of `ShellDialogs` without showing a dialog. `QueuedDialogs` takes
 * its answers from a file, `WindowDialogs` wraps a scripted object that records how it was called,
 * and `ZenityDialogs` runs a fake `zenity` whose output and exit code stand for what the user did.
 * The scripted answers are used up in order, so the calls within a test cannot be rearranged.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import type { ShellDialogs } from './shell-dialogs.js';
import type { ShellWindow } from './shell-window.js';
import { QueuedDialogs } from './system/queued-dialogs.js';
import { WindowDialogs } from './system/window-dialogs.js';
import { ZenityDialogs } from './system/zenity-dialogs.js';
import { fakeProgram } from './testing/fake-program.js';
import { temporaryFolder } from './testing/temporary-folder.js';

afterEach(() => vi.unstubAllEnvs());

it('answers headless dialogs from a file, one line each', async () => {
  const file = join(temporaryFolder(), 'answers');
  const dialogs = new QueuedDialogs(file);
  expect(await dialogs.open()).toEqual([]);
  // The empty list in the second line reads as a cancelled dialog, which `save` reports as
  // `undefined`. The fourth call finds no line left and gets the same.
  writeFileSync(file, '["/a","/b"]\n[]\n["/c"]\n');
  expect([await dialogs.open(), await dialogs.save(), await dialogs.save(), await dialogs.save()]).toEqual([
    ['/a', '/b'],
    undefined,
    '/c',
    undefined,
  ]);
  expect(readFileSync(file, 'utf8')).toBe('');
});

it('asks once at a time, begins where the user has last chosen, and gives saved files an ending', async () => {
  const folder = temporaryFolder();
  const chosen = join(folder, 'photo.png');
  const begun: (string | undefined)[] = [];
  const ignored: boolean[] = [];
  const owner = { page: { ignoreInput: async (ignore: boolean) => void ignored.push(ignore) } } as ShellWindow;
  // The second answer is a cancelled dialog; it stays in the list until the last save below.
  const saved = ['Lake', undefined].map((name) => name && join(folder, name));
  const system: ShellDialogs = {
    async open({ defaultPath }) {
      begun.push(defaultPath);
      return [chosen];
    },
    async save({ defaultPath }) {
      begun.push(defaultPath);
      return saved.shift();
    },
    showError: async () => {},
  };
  const dialogs = new WindowDialogs(system, () => folder);
  const ask = () => dialogs.open({ owner, title: 'Import', choose: 'files', placeName: 'files' });
  expect(await Promise.all([ask(), ask()])).toEqual([[chosen], []]);
  // The refused second call must not touch the page: input is blocked once and released once.
  expect(ignored).toEqual([true, false]);
  expect(await ask()).toEqual([chosen]);
  // Two entries for three calls, as the refused one never got to the system. The first knew no
  // earlier place, the next begins in the folder of `photo.png`.
  expect(begun.splice(0)).toEqual([undefined, folder]);

  const defaultPath = join(folder, 'picture.png');
  expect(await dialogs.save({ title: 'Save', defaultPath })).toBe(join(folder, 'Lake.png'));
  writeFileSync(join(folder, 'Lake.png'), '');
  // The user confirms `Lake`, but the added ending leads to `Lake.png`, which exists and was never
  // confirmed. So the dialog has to open again with that path, and now gets the `undefined` left
  // over from above.
  saved.unshift(join(folder, 'Lake'));
  expect(await dialogs.save({ title: 'Save', defaultPath })).toBeUndefined();
  expect(begun).toEqual([defaultPath, defaultPath, join(folder, 'Lake.png')]);
});

it('asks for files with the desktop dialog', async () => {
  vi.stubEnv('DISPLAY', '');
  const folder = fakeProgram(
    'zenity',
    'printf "%s\\n" "$@" > "$(dirname "$0")/arguments"; echo "/one file.png///two.png"',
  );
  const dialogs = new ZenityDialogs(() => 'test');
  const filters = [{ name: 'Pictures', extensions: ['png', 'mp4'] }];
  expect(await dialogs.open({ title: 'Choose', choose: 'files', filters })).toEqual(['/one file.png', '/two.png']);
  const given = readFileSync(join(folder, 'arguments'), 'utf8').split('\n');
  // Letters match in both cases, while the digit in `mp4` stays as it is.
  expect(given).toContain('--file-filter=Pictures | *.[pP][nN][gG] *.[mM][pP]4');
  expect(given).toContain('--title=Choose');

  // Exit code 1 means that the user cancelled and gives an empty result; 255 is a failure and
  // rejects with what the program wrote to stderr.
  fakeProgram('zenity', 'exit 1');
  expect(await dialogs.open({ title: 'Choose', choose: 'folder' })).toEqual([]);
  expect(await dialogs.save({ title: 'Save', defaultPath: '/tmp/a.png' })).toBeUndefined();
  fakeProgram('zenity', 'echo "no display" >&2; exit 255');
  await expect(dialogs.open({ title: 'Choose', choose: 'file' })).rejects.toThrow('no display');
  await expect(dialogs.showError('Error', 'Text')).rejects.toThrow('no display');

  // Succeeds only with `LC_ALL` set to C.UTF-8, and prints its warning even then, so text on
  // stderr alone must not count as a failure.
  const withoutLanguage =
    'echo "Gtk: Locale not supported by C library" >&2; [ "$LC_ALL" = C.UTF-8 ] || exit 255; echo /图';
  vi.stubEnv('LANG', 'xx_XX.UTF-8');
  fakeProgram('zenity', withoutLanguage);
  expect(await dialogs.open({ title: '选择', choose: 'file' })).toEqual(['/图']);
});
