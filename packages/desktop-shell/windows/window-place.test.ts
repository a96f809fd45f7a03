import { expect, it } from 'vitest';
import type { DebuggingSession } from '../browser/debugging-pipe.js';
import type { WindowBounds } from '../browser/protocol.js';
import { findPlace } from './window-place.js';

const laptop = { availLeft: 0, availTop: 30, availWidth: 1280, availHeight: 770 };
const monitor = { availLeft: 1280, availTop: 0, availWidth: 2560, availHeight: 1440 };
const size = { width: 1480, height: 940 };

function sessionWith(answers: Record<string, unknown>): DebuggingSession {
  const send = async (method: string) => answers[method] ?? Promise.reject(new Error(`'${method}' wasn't found`));
  return { send } as unknown as DebuggingSession;
}

it.each([
  ['on the screen where it has opened', { left: 1290, top: 10 }, { left: 1820, top: 250, ...size }],
  ['no larger than that', { left: 10, top: 40 }, { left: 0, top: 30, width: 1280, height: 770 }],
  ['on the first one when it lies on none', { left: -900, top: 0 }, { left: 0, top: 30, width: 1280, height: 770 }],
])('centres a window %s', async (_, opened, place) => {
  const session = sessionWith({ 'Emulation.getScreenInfos': { screenInfos: [laptop, monitor] } });
  expect(await findPlace(session, opened as WindowBounds, size)).toEqual(place);
});

it('asks the page where the browser does not know its screens', async () => {
  const session = sessionWith({ 'Runtime.evaluate': { result: { value: monitor } } });
  const place = await findPlace(session, { left: 1290, top: 10 } as WindowBounds, size);
  expect(place).toEqual({ left: 1820, top: 250, ...size });
});
