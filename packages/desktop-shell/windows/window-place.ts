import type { DebuggingSession } from '../browser/debugging-pipe.js';
import { evaluate } from '../browser/evaluate.js';
import type { ScreenInfo, WindowBounds } from '../browser/protocol.js';
import type { Place } from './remembered-place.js';

type Size = Pick<Place, 'width' | 'height'>;

/** The system draws the frame of a window around these bounds, and nobody says how high its title bar is. */
const titleBarHeight = 40;

/**
 * Where the user has left the window, moved so that all of it can be seen. When that screen is gone, or there is no such
 * place yet: in the middle of the screen on which the window has opened, and no larger than that.
 */
export async function findPlace(
  session: DebuggingSession,
  opened: WindowBounds,
  { size, last }: { size: Size; last?: Place },
): Promise<Place> {
  const screens = await readScreens(session);
  const lastScreen = last && screens.find((candidate) => holds(candidate, middleOf(last)));
  if (lastScreen) return moveInto(lastScreen, last);
  const screen = screens.find((candidate) => holds(candidate, opened)) ?? screens[0];
  if (!screen) return { ...opened, ...size };
  const { availLeft, availTop, availWidth, availHeight } = screen;
  const { width, height } = within(screen, size);
  return {
    left: Math.round(availLeft + (availWidth - width) / 2),
    top: Math.round(availTop + titleBarHeight + (availHeight - titleBarHeight - height) / 2),
    width,
    height,
  };
}

/** The size, or as much of it as the screen has on which the window lies. */
export async function sizeOnScreen(session: DebuggingSession, window: Place, size: Size): Promise<Size> {
  const screens = await readScreens(session);
  const screen = screens.find((candidate) => holds(candidate, middleOf(window))) ?? screens[0];
  return screen ? within(screen, size) : size;
}

function within({ availWidth, availHeight }: ScreenInfo, { width, height }: Size): Size {
  return { width: Math.min(width, availWidth), height: Math.min(height, availHeight - titleBarHeight) };
}

function middleOf({ left, top, width, height }: Place): Pick<Place, 'left' | 'top'> {
  return { left: left + width / 2, top: top + height / 2 };
}

/** A place that fits stays to the pixel: with each start the window would creep otherwise. */
function moveInto(screen: ScreenInfo, place: Place): Place {
  const { availLeft, availTop, availWidth, availHeight } = screen;
  const { width, height } = within(screen, place);
  const isAsHigh = height === place.height && place.top + height <= availTop + availHeight;
  return {
    left: Math.min(Math.max(place.left, availLeft), availLeft + availWidth - width),
    // Where it stands at the very top, its title bar is out of sight.
    top: isAsHigh && place.top > availTop ? place.top : availTop + titleBarHeight,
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

function holds(
  { availLeft, availTop, availWidth, availHeight }: ScreenInfo,
  { left, top }: Pick<Place, 'left' | 'top'>,
): boolean {
  return left >= availLeft && left < availLeft + availWidth && top >= availTop && top < availTop + availHeight;
}
