import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { QueuedDialogs } from './system/queued-dialogs.js';
import { ZenityDialogs } from './system/zenity-dialogs.js';
import { fakeProgram } from './testing/fake-program.js';
import { temporaryFolder } from './testing/temporary-folder.js';

afterEach(() => vi.unstubAllEnvs());

it('answers headless dialogs from a file, one line each', async () => {
  const file = join(temporaryFolder(), 'answers');
  const dialogs = new QueuedDialogs(file);
  expect(await dialogs.open()).toEqual([]);
  writeFileSync(file, '["/a","/b"]\n[]\n["/c"]\n');
  expect([await dialogs.open(), await dialogs.save(), await dialogs.save(), await dialogs.save()]).toEqual([
    ['/a', '/b'],
    undefined,
    '/c',
    undefined,
  ]);
  expect(readFileSync(file, 'utf8')).toBe('');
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
  expect(given).toContain('--file-filter=Pictures | *.[pP][nN][gG] *.[mM][pP]4');
  expect(given).toContain('--title=Choose');

  fakeProgram('zenity', 'exit 1');
  expect(await dialogs.open({ title: 'Choose', choose: 'folder' })).toEqual([]);
  expect(await dialogs.save({ title: 'Save', defaultPath: '/tmp/a.png' })).toBeUndefined();
  fakeProgram('zenity', 'echo "no display" >&2; exit 255');
  await expect(dialogs.open({ title: 'Choose', choose: 'file' })).rejects.toThrow('no display');
  await expect(dialogs.showError('Error', 'Text')).rejects.toThrow('no display');

  const withoutLanguage =
    'echo "Gtk: Locale not supported by C library" >&2; [ "$LC_ALL" = C.UTF-8 ] || exit 255; echo /图';
  vi.stubEnv('LANG', 'xx_XX.UTF-8');
  fakeProgram('zenity', withoutLanguage);
  expect(await dialogs.open({ title: '选择', choose: 'file' })).toEqual(['/图']);
});
