import { setTimeout as pause } from 'node:timers/promises';
import { findWindow } from './find-window.js';
import { isInstalled, runProgram } from './run-program.js';

const lookEveryMs = 250;
const giveUpMs = 10_000;

/** Runs in the page: its icon in the sizes that window switchers and task bars show, each with its pixels. */
async function drawIcon(): Promise<[size: number, pixels: string][]> {
  const link = document.querySelector<HTMLLinkElement>('link[rel=icon]');
  if (!link) return [];
  const image = new Image();
  image.src = link.href;
  await image.decode();
  return [32, 64, 128].map((size) => {
    const context = new OffscreenCanvas(size, size).getContext('2d')!;
    context.drawImage(image, 0, 0, size, size);
    const { data } = context.getImageData(0, 0, size, size);
    return [size, btoa(Array.from(data, (byte) => String.fromCharCode(byte)).join(''))];
  });
}

/** The program `xprop` cuts such a property short. */
const setIcon = `
import base64, ctypes, json, sys
numbers = []
for size, pixels in json.load(sys.stdin):
    data = base64.b64decode(pixels)
    numbers += [size, size]
    for at in range(0, len(data), 4):
        red, green, blue, alpha = data[at:at + 4]
        numbers.append(alpha << 24 | red << 16 | green << 8 | blue)
x11 = ctypes.CDLL('libX11.so.6')
x11.XOpenDisplay.restype = ctypes.c_void_p
x11.XInternAtom.restype = ctypes.c_ulong
display = ctypes.c_void_p(x11.XOpenDisplay(None))
window = ctypes.c_ulong(int(sys.argv[1], 16))
name, kind = (ctypes.c_ulong(x11.XInternAtom(display, atom, 0)) for atom in (b'_NET_WM_ICON', b'CARDINAL'))
x11.XChangeProperty(display, window, name, kind, 32, 0, (ctypes.c_ulong * len(numbers))(*numbers), len(numbers))
x11.XCloseDisplay(display)
`;

/**
 * Gives the newest window of the browser the icon of its page in larger sizes, on displays of X11. The browser itself gives it
 * the smallest only, which others blur.
 */
export async function showSharpIcon(
  browserProcessId: number,
  runInPage: <Result>(script: string) => Promise<Result>,
): Promise<void> {
  if (!process.env.DISPLAY || !isInstalled('xprop') || !isInstalled('python3')) return;
  const windowId = await findWindow(browserProcessId);
  if (windowId === undefined) return;
  const icon = await runInPage<unknown[]>(`(${drawIcon})()`);
  if (icon.length === 0) return;
  // What the browser sets later would take its place.
  for (const giveUp = Date.now() + giveUpMs; Date.now() < giveUp; await pause(lookEveryMs)) {
    const { output } = await runProgram('xprop', ['-id', windowId, '_NET_WM_ICON']);
    if (/Icon \((?:16|32) x/.test(output)) break;
  }
  const { code, errorText } = await runProgram('python3', ['-c', setIcon, windowId], { input: JSON.stringify(icon) });
  const hasClosed = errorText.includes('BadWindow');
  if (code !== 0 && !hasClosed) throw new Error(`A window keeps its small icon: ${errorText}`);
}
