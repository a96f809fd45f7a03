/*
 * Tests the clipboard that hands out real files, together with its leases, its file names and the
 * programs that it runs. The fake helper and the fake page are two views of one clipboard, so a
 * write through either one clears what the other shows. Setting held.failure or page.refusal
 * breaks one view, which reveals where a reading gets its answer. Published files are real copies
 * in a temporary folder, and only the hour until their removal is played by a fake timer.
 */
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ShellClipboard } from '../../packages/desktop-shell/index.js';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { openAssetAccess } from '../asset-access/testing/fake-asset-runtime.js';
import { type ClipboardHelper, clipboardHelper, runClipboardHelper } from './clipboard-helper.js';
import { removeStaleLeases } from './clipboard-lease.js';
import { safeClipboardExportFileName } from './safe-clipboard-export-file-name.js';
import { SystemFileClipboard } from './system-file-clipboard.js';

const marker = { schema: 'ambrel.vevavi-pasteboard.v1', vevaviId: 'v', clipboardId: crypto.randomUUID() } as const;

function openFileClipboard() {
  const root = temporaryFolder();
  const access = openAssetAccess(root);
  // The content of each file is its first name, such as '1', so a copy tells where it came from
  // whatever its title is.
  const addFile = (name: string, title: string) => {
    const { id } = access.addFile(name, 'image', name);
    return { ...access.files.get(id)!, name: title };
  };
  const held: { value: { filePaths: unknown; markerValue?: string | null }; failure?: Error } = {
    value: { filePaths: null, markerValue: null },
  };
  const helper: ClipboardHelper = {
    label: 'The clipboard',
    async read() {
      if (held.failure) throw held.failure;
      return held.value;
    },
    async write({ filePaths, markerValue }) {
      if (held.failure) throw held.failure;
      // A single path is handed back bare, not as a list, so the reading side has to make a list
      // of it again.
      held.value = { filePaths: filePaths.length === 1 ? filePaths[0] : filePaths, markerValue: markerValue ?? null };
      page.forms = {};
      return held.value;
    },
  };
  const page: { forms: Readonly<Record<string, Uint8Array>>; filePaths: string[]; refusal?: Error } = {
    forms: {},
    filePaths: [],
  };
  const shell: ShellClipboard = {
    async readBytes(type) {
      if (page.refusal) throw page.refusal;
      return page.forms[type] ?? new Uint8Array();
    },
    readImage: async () => new Uint8Array(),
    readFiles: async () => page.filePaths,
    isEmpty: async () => false,
    async write(forms) {
      page.forms = forms;
      held.value = { filePaths: null };
    },
  };
  const leaseRoot = join(root, 'leases');
  const clipboard = new SystemFileClipboard({ helper, shell, leaseRoot, fallbackName: () => 'Ambrel file' });
  // Takes null, a bare path and a list alike.
  const paths = () => [held.value.filePaths ?? []].flat() as string[];
  return { addFile, held, page, leaseRoot, clipboard, paths };
}

test('other programs get copies under readable names, which stay for an hour after something else is copied', async () => {
  // Only setTimeout is faked, which starts the removal of a replaced lease. The date stays real,
  // as the age of stale leases is counted with it.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const { addFile, held, page, leaseRoot, clipboard, paths } = openFileClipboard();
  const files = [addFile('1', 'Sky.png'), addFile('2', 'SKY.png'), addFile('3', ' a/b:c?.png ')];
  await clipboard.publish({ files, marker });
  // SKY.png differs from Sky.png in capitals alone and so gets a number. The third title loses its
  // blanks and the part before the slash, then ':' and '?' become '-'.
  expect(paths().map((path) => basename(path))).toEqual(['Sky.png', 'SKY (2).png', 'b-c-.png']);
  expect(paths().map((path) => readFileSync(path, 'utf8'))).toEqual(['1', '2', '3']);
  // The page shows neither marker nor files yet, so this answer comes from the helper.
  expect(await clipboard.readDesktopClipboardTransfer()).toEqual({ kind: 'vevavi', marker });

  held.failure = new Error('The clipboard is busy');
  await expect(clipboard.readDesktopClipboardTransfer()).rejects.toThrow('busy');
  page.filePaths = paths(); // what the page sees of it tells enough of our own cards
  expect(await clipboard.readDesktopClipboardTransfer()).toEqual({ kind: 'vevavi', marker });
  await expect(clipboard.publish({ files: [files[0]!] })).rejects.toThrow('busy');
  // The failed publication has removed its own new folder, while the first stays because the
  // clipboard still names its files.
  expect(readdirSync(leaseRoot)).toEqual([basename(dirname(paths()[0]!))]);
  held.failure = undefined;
  await clipboard.publish({ files: [files[0]!] });
  // A page that refuses to read is no failure: the helper is asked instead.
  page.refusal = new Error('No valid data on clipboard');
  expect(await clipboard.readDesktopClipboardTransfer()).toEqual({ kind: 'files', filePaths: paths() });
  page.refusal = undefined;
  held.failure = new Error('No program of the system is needed for texts');
  // Cards without files go through the page alone, so the failing helper does not matter. This
  // also replaces the second lease, whose hour starts now.
  await clipboard.publish({ files: [], marker, text: 'Sky' });
  // One second short of the hour both replaced folders are still there.
  vi.advanceTimersByTime(3_599_000);
  expect(readdirSync(leaseRoot)).toHaveLength(2);
  vi.advanceTimersByTime(1_000);
  // The timer only starts the removal, which ends some time later, hence the polling.
  await expect.poll(() => readdirSync(leaseRoot)).toEqual([]);
  expect(Buffer.from(page.forms['text/plain']!).toString()).toBe('Sky');
  expect(await clipboard.readDesktopClipboardTransfer()).toEqual({ kind: 'vevavi', marker });
  held.failure = undefined;
  // Otherwise the marker of the last copy would answer the readings below.
  page.forms = {};
  // The number is checked before repeated files are dropped, so 101 times the same file is refused
  // as well.
  const tooMany = Array.from({ length: 101 }, () => files[0]!);
  await expect(clipboard.publish({ files: tooMany, marker })).rejects.toMatchObject({
    code: 'clipboard_too_many_files',
  });
  held.value = { filePaths: null };
  await expect(clipboard.readDesktopClipboardTransfer()).rejects.toMatchObject({ code: 'clipboard_empty' });
  held.value = { filePaths: [7] };
  await expect(clipboard.readDesktopClipboardTransfer()).rejects.toThrow('The clipboard returned an invalid result');
});

test('names of copied files fit every file system', () => {
  const name = (value: string) => safeClipboardExportFileName(value, 'Ambrel file');
  // A device name gets an underscore, names of nothing but dots and blanks give way to the
  // fallback, and the tab becomes '-'.
  expect(['con.txt', '...', ' .  ', 'a\tb .png'].map(name)).toEqual([
    '_con.txt',
    'Ambrel file',
    'Ambrel file',
    'a-b.png',
  ]);
  // 100 signs of three bytes make 300, so this name has to be cut by bytes, not by characters.
  expect(Buffer.byteLength(name(`${'茶'.repeat(100)}.png`))).toBeLessThanOrEqual(240);
});

test('copies of earlier starts go after a week', async () => {
  const root = temporaryFolder();
  for (const name of ['old', 'new']) mkdirSync(join(root, name));
  const lastMonth = new Date(Date.now() - 30 * 24 * 60 * 60 * 1000);
  // The age is taken from the time of the last change, so thirty days are set here against a limit
  // of seven.
  utimesSync(join(root, 'old'), lastMonth, lastMonth);
  await removeStaleLeases(root);
  // A folder that does not exist counts as empty, as on a first start.
  await removeStaleLeases(join(root, 'missing'));
  expect([existsSync(join(root, 'old')), existsSync(join(root, 'new'))]).toEqual([false, true]);
});

test('the programs of the system get their input as text, and their failures are told', async () => {
  const calls: [string, number, string][] = [];
  const helper = (platform: 'darwin' | 'win32', output: string) =>
    clipboardHelper(platform, async (program, args, input) => {
      // The script itself is left out; only the number of arguments is compared.
      calls.push([program, args.length, input]);
      return output;
    });
  expect(await helper('darwin', '{"filePaths":[]}').read({ markerType: 'm' })).toEqual({ filePaths: [] });
  await expect(helper('win32', 'oops').write({ markerType: 'm', filePaths: ['ü'] })).rejects.toThrow(
    'Windows file Clipboard returned an invalid result',
  );
  expect(calls).toEqual([
    ['/usr/bin/osascript', 4, '{"markerType":"m"}'],
    [expect.stringContaining('powershell.exe'), 5, '{"markerType":"m","filePaths":["ü"]}'],
  ]);

  const program = join(temporaryFolder(), 'program');
  // Prints its input back, and with the argument fail also writes a reason to the error output and
  // ends with 3.
  writeFileSync(program, '#!/bin/sh\ncat\n[ "$1" = fail ] && echo "no board" >&2 && exit 3\nexit 0\n');
  chmodSync(program, 0o755);
  // Blanks and line ends around the output are trimmed, and the accented letter survives both
  // ways.
  expect(await runClipboardHelper(program, [], ' {"a":"ü"}\n')).toBe('{"a":"ü"}');
  await expect(runClipboardHelper(program, ['fail'], '{}')).rejects.toThrow('operation failed: no board');
  // A program that cannot be started fails through the same callback as one that ends badly.
  await expect(runClipboardHelper(`${program}-missing`, [], '{}')).rejects.toThrow('operation failed');
});
