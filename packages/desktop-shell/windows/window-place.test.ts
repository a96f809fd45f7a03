/*
 * Checks where windows open and how their places are remembered. A fake session answers each
 * protocol method from a table, so findPlace runs its real screen search and arithmetic without a
 * browser. The expected numbers follow from the two screens below and the 40 pixels that are kept
 * for a title bar. The notes of places go to real files in a temporary folder.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import type { DebuggingSession } from '../browser/debugging-pipe.js';
import type { WindowBounds } from '../browser/protocol.js';
import { temporaryFolder } from '../testing/temporary-folder.js';
import { readPlace, rememberMaximized, rememberPlace, wasMaximized } from './remembered-place.js';
import { findPlace } from './window-place.js';

/**
 * Less the title bar, 730 of the 770 pixels are left for a window, and 30 + 40 = 70 is the top
 * that a moved one gets.
 */
const laptop = { availLeft: 0, availTop: 30, availWidth: 1280, availHeight: 770 };
/**
 * Starts where the laptop ends. A left edge belongs to its screen and a right edge does not, so
 * 1280 lies here alone.
 */
const monitor = { availLeft: 1280, availTop: 0, availWidth: 2560, availHeight: 1440 };
const size = { width: 1480, height: 940 };

function sessionWith(answers: Record<string, unknown>): DebuggingSession {
  // A method without an answer rejects, which is what sends readScreens to the page instead.
  const send = async (method: string) => answers[method] ?? Promise.reject(new Error(`'${method}' wasn't found`));
  return { send } as unknown as DebuggingSession;
}

// On the monitor, left is 1280 + (2560 - 1480) / 2 = 1820 and top is 40 + (1440 - 40 - 940) / 2 =
// 270. The laptop cuts the size to 1280 by 730, which leaves no margin.
it.each([
  ['on the screen where it has opened', { left: 1290, top: 10 }, { left: 1820, top: 270, ...size }],
  ['no larger than that', { left: 10, top: 40 }, { left: 0, top: 70, width: 1280, height: 730 }],
  ['on the first one when it lies on none', { left: -900, top: 0 }, { left: 0, top: 70, width: 1280, height: 730 }],
])('centres a window %s', async (_, opened, place) => {
  const session = sessionWith({ 'Emulation.getScreenInfos': { screenInfos: [laptop, monitor] } });
  expect(await findPlace(session, opened as WindowBounds, { size })).toEqual(place);
});

// The last column names just the members that change. The middle of the window picks the screen:
// 700 + 900 / 2 = 1150 is still on the laptop, so left becomes 1280 - 900 = 380.
it.each([
  ['where the user has left it', { left: 1500, top: 40, width: 900, height: 700 }, {}],
  ['with all of it on the screen', { left: 700, top: -20, width: 900, height: 700 }, { left: 380, top: 70 }],
  ['no larger than a screen that has shrunk', { left: 0, top: 50, width: 1400, height: 700 }, { width: 1280 }],
  ['with its title bar in sight', { left: 0, top: 30, width: 900, height: 770 }, { top: 70, height: 730 }],
  ['as a new one where its screen is gone', { left: 4000, top: 0, ...size }, { left: 1820, top: 270 }],
])('opens a window again %s', async (_, last, moved) => {
  const session = sessionWith({ 'Emulation.getScreenInfos': { screenInfos: [laptop, monitor] } });
  const opened = { left: 1290, top: 10 } as WindowBounds;
  expect(await findPlace(session, opened, { size, last })).toEqual({ ...last, ...moved });
});

it('remembers the place of a window, and does without a damaged note of it', () => {
  const profile = temporaryFolder();
  const place = { left: -5, top: 30, width: 900, height: 700 };
  // A negative left is a valid place, and windowState does not come back.
  rememberPlace(profile, 'main', { ...place, windowState: 'normal' } as WindowBounds);
  expect([readPlace(profile, 'main'), readPlace(profile, 'settings')]).toEqual([place, undefined]);
  rememberMaximized(profile, 'main');
  expect([readPlace(profile, 'main'), wasMaximized(profile, 'main')]).toEqual([place, true]);
  // Writes the note anew, which drops the maximized flag.
  rememberPlace(profile, 'main', place);
  expect(wasMaximized(profile, 'main')).toBe(false);
  // The empty text fails to parse, while the others parse but hold no four whole numbers with a
  // positive size.
  for (const damaged of ['', '{"left":0}', '{"left":0,"top":0,"width":-1,"height":1}', 'null']) {
    writeFileSync(join(profile, 'window-place-main.json'), damaged);
    expect(readPlace(profile, 'main')).toBeUndefined();
  }
});

it('asks the page where the browser does not know its screens', async () => {
  const session = sessionWith({ 'Runtime.evaluate': { result: { value: monitor } } });
  const place = await findPlace(session, { left: 1290, top: 10 } as WindowBounds, { size });
  expect(place).toEqual({ left: 1820, top: 270, ...size });
});
