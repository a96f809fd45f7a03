/*
 * Runs a failing write under fake timers: a full disk brings further tries, while another error is
 * thrown on the first try and logged on a later one.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { onceThereIsRoom } from './once-there-is-room.js';

const failure = (code: string) => Object.assign(new Error(code), { code });

it('writes at once, or as soon as the disk has room again, and never a second time', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const write = vi.fn();
  for (const code of ['SQLITE_FULL', 'ENOSPC']) {
    write.mockImplementationOnce(() => {
      throw failure(code);
    });
  }
  onceThereIsRoom(write);
  expect(write).toHaveBeenCalledTimes(1);
  // Also runs the timer that the second failure starts: one call before, two here.
  vi.runAllTimers();
  expect(write).toHaveBeenCalledTimes(3);
});

it('leaves other failures to whoever asks, and after a wait to the log', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  const write = vi.fn(() => {
    throw failure('SQLITE_BUSY');
  });
  expect(() => onceThereIsRoom(write)).toThrow('SQLITE_BUSY');
  // Holds for one call only, so the retry fails with `SQLITE_BUSY` again, when no caller is left
  // to catch it.
  write.mockImplementationOnce(() => {
    throw failure('EDQUOT');
  });
  onceThereIsRoom(write);
  vi.runAllTimers();
  expect(logged).toHaveBeenCalledOnce();
});
