/*
 * Sends one message to several windows, skipping those that are missing, destroyed or without a
 * living page.
 */
import type { ShellWindow } from '../../packages/desktop-shell/index.js';

export function pushToWindows(windows: readonly (ShellWindow | undefined)[], channel: string, payload: unknown): void {
  for (const window of windows) {
    if (window && !window.destroyed && !window.page.destroyed) window.page.push(channel, payload);
  }
}
