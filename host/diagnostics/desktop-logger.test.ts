/*
 * Runs the logger against real files in temporary folders and compares what is on disk afterwards.
 * A fixed clock makes whole lines predictable wherever their text or length matters. Covered are
 * the line format, rotation by size, silent loss when writing fails, and the console capture,
 * which has to put the console back as it was.
 */
import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { DesktopLogger, type DesktopLogSource } from './desktop-logger.js';

const now = () => new Date('2026-01-02T03:04:05.678Z');

test('each record is one line in a private file', () => {
  const logsRoot = join(temporaryFolder(), 'deep', 'logs');
  const logger = new DesktopLogger({ logsRoot, now });
  logger.warn('a\r\nb', { text: 'c\nd' });
  // Characters unfit for a source become `-`, and an event is cut to 200 characters.
  logger.writeFrom({ source: 'ut ility/x' as DesktopLogSource, level: 'info', event: 'e'.repeat(250) });
  logger.writeFrom({ source: '' as DesktopLogSource, level: 'debug', event: 'f', details: null });
  const path = join(logsRoot, 'ambrel.log');
  expect(readFileSync(path, 'utf8').split('\n')).toEqual([
    '2026-01-02T03:04:05.678Z WARN  [main] a b {"text":"c\\nd"}',
    `2026-01-02T03:04:05.678Z INFO  [ut-ility-x] ${'e'.repeat(200)}`,
    '2026-01-02T03:04:05.678Z DEBUG [unknown] f null',
    '',
  ]);
  // The mask drops the file type bits and leaves the permissions.
  expect(statSync(path).mode & 0o777).toBe(0o600);
});

test('a full file moves aside, and the oldest one goes', () => {
  const logsRoot = temporaryFolder();
  // Room for two short lines.
  const logger = new DesktopLogger({ logsRoot, maxFileBytes: 80, maxFiles: 3, now });
  // A line here has 40 bytes, so two fill the 80 exactly and 3, 5 and 7 each cause a rotation. At
  // 7, the file with 3 and 4 takes the place of the one with 1 and 2.
  for (let line = 1; line <= 7; line++) logger.info(`${line}`);
  const events = (name: string) => readFileSync(join(logsRoot, name), 'utf8').match(/\d$/gm);
  expect(readdirSync(logsRoot).sort()).toEqual(['ambrel.log', 'ambrel.log.1', 'ambrel.log.2']);
  expect([events('ambrel.log'), events('ambrel.log.1'), events('ambrel.log.2')]).toEqual([
    ['7'],
    ['5', '6'],
    ['3', '4'],
  ]);

  // With no more than one file allowed, a full one is deleted instead of renamed.
  const single = new DesktopLogger({ logsRoot, fileName: 'one.log', maxFileBytes: 80, maxFiles: 0, now });
  for (let line = 1; line <= 3; line++) single.info(`${line}`);
  // This line has 139 bytes, more than the limit, and is still written whole into a new file.
  single.info('x'.repeat(100));
  expect(readFileSync(join(logsRoot, 'one.log'), 'utf8')).toMatch(/^\S+ INFO {2}\[main] x{100}\n$/);
});

test('what cannot be logged is lost without a failure', () => {
  const folder = temporaryFolder();
  writeFileSync(join(folder, 'file'), '');
  // A file stands where the folder should be, so both creating the folder and appending fail. A
  // throw would fail the test, which needs no `expect`.
  new DesktopLogger({ logsRoot: join(folder, 'file') }).error('nowhere');
  const logger = new DesktopLogger({ logsRoot: join(folder, 'logs') });
  // The getter throws while the details are being sanitized, before the log file is touched.
  logger.error('unreadable', {
    get field() {
      throw new Error('no');
    },
  });
  rmSync(join(folder, 'logs'), { recursive: true });
  logger.error('gone');
});

test('the console is recorded and still prints, until the capture ends', () => {
  const logsRoot = temporaryFolder();
  const printed = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Taken before the capture replaces `console.warn`, to check later that the same function is
  // back.
  const spy = console.warn;
  const logger = new DesktopLogger({ logsRoot, now });
  const end = logger.captureConsole();
  // A second call during a capture gives the same end function and wraps nothing twice, so each
  // call is recorded once.
  expect(logger.captureConsole()).toBe(end);
  console.warn('careful', 1);
  // Without a leading text the event is `console` and all values become details. The token is
  // redacted in the file only; the console gets the object as it is.
  console.warn({ token: 'a' });
  end();
  console.warn('later');

  expect(console.warn).toBe(spy);
  expect(printed.mock.calls).toEqual([['careful', 1], [{ token: 'a' }], ['later']]);
  expect(readFileSync(join(logsRoot, 'ambrel.log'), 'utf8').split('\n')).toEqual([
    '2026-01-02T03:04:05.678Z WARN  [main] careful [1]',
    '2026-01-02T03:04:05.678Z WARN  [main] console [{"token":"[REDACTED]"}]',
    '',
  ]);
  printed.mockRestore();
});
