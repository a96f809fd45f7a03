import type { DebuggingSession } from '../browser/debugging-pipe.js';
import { evaluate } from '../browser/evaluate.js';
import type { ScreenInfo, WindowBounds } from '../browser/protocol.js';

type Place = Pick<WindowBounds, 'left' | 'top' | 'width' | 'height'>;

/** In the middle of the screen on which the window has opened, and no larger than that. */
export async function findPlace(
  session: DebuggingSession,
  opened: WindowBounds,
  size: { width: number; height: number },
): Promise<Place> {
  const screens = await readScreens(session);
  const screen = screens.find((candidate) => holds(candidate, opened)) ?? screens[0];
  if (!screen) return { ...opened, ...size };
  const { availLeft, availTop, availWidth, availHeight } = screen;
  const width = Math.min(size.width, availWidth);
  const height = Math.min(size.height, availHeight);
  return {
    left: Math.round(availLeft + (availWidth - width) / 2),
    top: Math.round(availTop + (availHeight - height) / 2),
    width,
    height,
  };
}

async function readScreens(session: DebuggingSession): Promise<ScreenInfo[]> {
  try {
    return (await session.send('Emulation.getScreenInfos')).screenInfos;
  } catch {
    // Older browsers don't know the question. Their page does, but only once its process has started.
    return [await evaluate<ScreenInfo>(session, `(${screenOfPage})()`)];
  }
}

/** Travels to the page as text. */
function screenOfPage(): ScreenInfo {
  const { availLeft, availTop, availWidth, availHeight } = screen as Screen & ScreenInfo;
  return { availLeft, availTop, availWidth, availHeight };
}

function holds({ availLeft, availTop, availWidth, availHeight }: ScreenInfo, { left, top }: WindowBounds): boolean {
  return left >= availLeft && left < availLeft + availWidth && top >= availTop && top < availTop + availHeight;
}
