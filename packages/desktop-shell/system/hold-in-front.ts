import { setTimeout as pause } from 'node:timers/promises';
import { findWindow } from './find-window.js';
import { isInstalled, runProgram } from './run-program.js';

/** The program `xprop` writes such a property with a type that window managers ignore. */
const setOwner = `
import ctypes, sys
x11 = ctypes.CDLL('libX11.so.6')
x11.XOpenDisplay.restype = ctypes.c_void_p
display = ctypes.c_void_p(x11.XOpenDisplay(None))
window, owner = (ctypes.c_ulong(int(argument, 16)) for argument in sys.argv[1:])
x11.XSetTransientForHint(display, window, owner)
x11.XCloseDisplay(display)
`;

const lookEveryMs = 50;

/**
 * Keeps the window that a program is about to open in front of ours, for programs that do not say themselves where their
 * window belongs. Gives up with the signal, which fires when the program has ended.
 */
export async function holdInFront(processId: number, ownerId: string, signal: AbortSignal): Promise<void> {
  if (!isInstalled('python3')) return;
  while (!signal.aborted) {
    const windowId = await findWindow(processId);
    if (windowId !== undefined) {
      const { code, errorText } = await runProgram('python3', ['-c', setOwner, windowId, ownerId]);
      if (code !== 0) throw new Error(`A dialog may get lost behind its window: ${errorText}`);
      return;
    }
    await pause(lookEveryMs);
  }
}
