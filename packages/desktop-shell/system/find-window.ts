import { runProgram } from './run-program.js';

/** The newest window of a process on a display of X11. */
export async function findWindow(processId: number): Promise<string | undefined> {
  const { output } = await runProgram('xprop', ['-root', '_NET_CLIENT_LIST']);
  // The newest come last.
  for (const windowId of (output.match(/0x[\da-f]+/g) ?? []).toReversed()) {
    const owner = await runProgram('xprop', ['-id', windowId, '_NET_WM_PID']);
    if (owner.output.trim().endsWith(`= ${processId}`)) return windowId;
  }
  return undefined;
}
