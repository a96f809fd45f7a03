/*
 * Creates the application's windows and keeps what they share: the set of open ones, the one
 * focused last, and the menu. Each window gets a page whose bridge script is read from disk, and
 * reports key strokes, focus and closing through callbacks. A stroke is looked up in the current
 * menu, and the action found goes to the quit callback, to the entry's own function or to the
 * window that sent the stroke.
 */
import { readFileSync } from 'node:fs';
import type { ChannelRegistry } from '../page-channels.js';
import type { KeyStroke, PageNames } from '../page-side/page-messages.js';
import type { MenuEntry, ShellWindow, ShellWindows, WindowOptions } from '../shell-window.js';
import { ApplicationPage } from './application-page.js';
import { ApplicationWindow, type ApplicationWindowDependencies } from './application-window.js';
import type { LargeMessages } from './large-messages.js';
import { findMenuAction } from './menu-accelerators.js';

export interface ApplicationWindowsDependencies extends Pick<ApplicationWindowDependencies, 'browser' | 'requests'> {
  names: PageNames;
  channels: ChannelRegistry;
  largeMessages: LargeMessages;
  onAllClosed(): void;
  quit(): void;
}

export class ApplicationWindows implements ShellWindows {
  readonly #dependencies: ApplicationWindowsDependencies;
  readonly #open = new Set<ApplicationWindow>();
  #focused: ApplicationWindow | undefined;
  #menu: readonly MenuEntry[] = [];

  constructor(dependencies: ApplicationWindowsDependencies) {
    this.#dependencies = dependencies;
  }

  create(options: WindowOptions): ShellWindow {
    const { names, channels, largeMessages, browser, requests, onAllClosed } = this.#dependencies;
    const window = new ApplicationWindow(options, {
      browser,
      requests,
      createPage: (bridgeScript, onWindowMessage) =>
        new ApplicationPage({
          names,
          channels,
          largeMessages,
          onWindowMessage,
          bridgeScript: readFileSync(bridgeScript, 'utf8'),
        }),
      onKey: (sender, stroke) => this.#useKey(sender, stroke),
      onFocus: (focused) => {
        this.#focused = focused;
      },
    });
    this.#open.add(window);
    window.on('closed', () => {
      // Must come before the size check, so that the last window to close finds the set empty.
      this.#open.delete(window);
      // Closing a window in the background leaves the focused one as it is.
      if (this.#focused === window) this.#focused = undefined;
      if (!this.#open.size) onAllClosed();
    });
    return window;
  }

  fileAddress(path: string): string {
    return this.#dependencies.requests.files.address(path);
  }

  setMenu(entries: MenuEntry[]): void {
    // Windows hold no menu of their own, so a new one counts from the next stroke, also in windows
    // already open.
    this.#menu = entries;
  }

  /** The window in which the user works, or worked last. */
  get focused(): ShellWindow | undefined {
    return this.#focused;
  }

  #useKey(window: ApplicationWindow, stroke: KeyStroke): void {
    const action = findMenuAction(this.#menu, stroke);
    if (action === 'quit') this.#dependencies.quit();
    else if (typeof action === 'function') action();
    else if (action) window.perform(action);
  }
}
