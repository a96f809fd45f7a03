/*
 * Drives a ProjectPackageSchedule on a fake clock, with mocks in place of the projections, so that
 * the timing and the routing of calls are what is tested. The tests give no waiting times, so two
 * seconds of pause and five at most apply. They request packages, move the clock, and read from
 * the mocks what was written.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ProjectPackageSchedule } from './project-package-schedule.js';

const prepare = vi.fn<(projectId: string) => void>();
const persist = vi.fn<(projectId: string) => boolean>(() => true);
const persistIfBehind = vi.fn<(projectId: string) => boolean>(() => true);
const complete = vi.fn<(projectId: string) => void>();
const reconcile = vi.fn();
const listBehind = vi.fn(() => ['cats', 'dogs']);
const onFailure = vi.fn();
let schedule: ProjectPackageSchedule;
beforeEach(() => {
  vi.useFakeTimers();
  const projections = { prepare, persist, persistIfBehind, complete, reconcile, listBehind };
  schedule = new ProjectPackageSchedule({ projections, onFailure });
});
afterEach(() => {
  vi.useRealTimers();
  vi.resetAllMocks();
});

/** Changes a project again and again, as while a card is dragged. */
function change(projectId: string, { everyMs, forMs }: { everyMs: number; forMs: number }) {
  for (let passed = 0; passed < forMs; passed += everyMs) {
    schedule.request(projectId);
    vi.advanceTimersByTime(everyMs);
  }
}

it('writes the package of a project once the user pauses', () => {
  // The requests are 16 ms apart and end after about three seconds, so neither the pause nor the
  // maximum is reached.
  change('cats', { everyMs: 16, forMs: 3_000 });
  schedule.request('dogs');
  expect(persistIfBehind).not.toHaveBeenCalled();
  vi.advanceTimersByTime(2_000);
  expect(persistIfBehind.mock.calls).toEqual([['cats'], ['dogs']]);
  vi.runAllTimers();
  expect(persistIfBehind).toHaveBeenCalledTimes(2);
});

it('writes it every five seconds while the user goes on', () => {
  // The pause never comes, but 16 seconds hold three full waits of five.
  change('cats', { everyMs: 100, forMs: 16_000 });
  expect(persistIfBehind).toHaveBeenCalledTimes(3);
});

it('leaves most of the time to others when the package takes long', () => {
  persistIfBehind.mockImplementation(() => {
    // Moves the clock within the write, which thus seems to last a second.
    vi.advanceTimersByTime(1_000);
    return true;
  });
  change('cats', { everyMs: 100, forMs: 40_000 });
  // At 5, 16, 27 and 38 seconds.
  expect(persistIfBehind).toHaveBeenCalledTimes(4);
});

it('writes all that are behind, but keeps nobody waiting for them', () => {
  schedule.requestAll();
  expect(listBehind).not.toHaveBeenCalled();
  // The first timer only lists and requests what is behind; the writing follows in timers set by
  // it.
  vi.runAllTimers();
  expect(persistIfBehind.mock.calls).toEqual([['cats'], ['dogs']]);
});

it('writes it at once on demand, and then not again', () => {
  schedule.request('cats');
  schedule.request('dogs');
  schedule.persistProjectPackage('cats');
  expect(persist.mock.calls).toEqual([['cats']]);
  schedule.flush();
  expect(reconcile).toHaveBeenCalledWith({ failOnError: true });
  vi.runAllTimers();
  expect(persistIfBehind).not.toHaveBeenCalled();
});

it('tells whoever waits of a failure, and otherwise the log', () => {
  const error = new Error('Disk full');
  // persist throws to its caller, while a postponed write has none and goes to onFailure.
  for (const write of [persist, persistIfBehind]) {
    write.mockImplementation(() => {
      throw error;
    });
  }
  expect(() => schedule.persistProjectPackage('cats')).toThrow(error);
  schedule.request('cats');
  vi.runAllTimers();
  expect(onFailure.mock.calls).toEqual([[{ projectId: 'cats', error }]]);
});
