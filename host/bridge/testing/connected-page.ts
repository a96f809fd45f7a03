/*
 * Joins a page's desktop bridge directly to host registrations inside a test. Registrations put
 * their handlers into a map by channel name, and desktop methods find them there and call them
 * with one fixed sender. Pushed messages go the other way, to the listeners subscribed on a
 * channel. Register before calling a desktop method, or its invoke rejects.
 */
import type { PageBridge, PageChannels, ShellWindow } from '../../../packages/desktop-shell/index.js';
import type { AmbrelDesktop } from '../../../shared/contracts/desktop.js';
import { createDesktopBridge } from '../desktop-bridge.js';
import type { PageAccess } from '../trusted-channels.js';

export interface ConnectedPage {
  desktop: AmbrelDesktop;
  /** What the registrations under test need. */
  access: PageAccess;
  window: ShellWindow;
  /** The channels on which somebody answers or listens. */
  answered(): string[];
  push(channel: string, payload: unknown): void;
}

/** A page and the host with nothing between them: what the one calls, the other answers. */
export function connectPage({ trusted = true } = {}): ConnectedPage {
  // `handle` and `receive` share this map, so a second registration on a channel replaces the
  // first, whichever kind it was.
  const handlers = new Map<string, Parameters<PageChannels['handle']>[1]>();
  const listeners = new Map<string, Set<{ hear(payload: unknown): void }>>();
  const window = { page: { id: 7 } } as ShellWindow;
  const sender = { page: window.page };

  const page: PageBridge = {
    expose: () => {},
    async invoke(channel, ...args) {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`Nothing answers on ${channel}`);
      return handler(sender, ...args);
    },
    // A message to a channel without a handler vanishes here, whereas `invoke` throws. The
    // handler's result is dropped.
    send: (channel, ...args) => void handlers.get(channel)?.(sender, ...args),
    subscribe(channel, listener) {
      // A new object for each subscription lets the same function subscribe twice, and ending one
      // subscription leaves the other in place.
      const entry = { hear: listener };
      const entries = listeners.get(channel) ?? new Set();
      listeners.set(channel, entries.add(entry));
      return () => void entries.delete(entry);
    },
    filePath: async (file) => (file as { path?: string }).path ?? '',
  };
  return {
    desktop: createDesktopBridge(page),
    access: {
      channels: {
        handle: (channel, handler) => void handlers.set(channel, handler),
        receive: (channel, listener) => void handlers.set(channel, listener),
      },
      assertTrustedRenderer() {
        if (!trusted) throw new Error('Renderer IPC origin permission denied');
        return window;
      },
    },
    window,
    answered: () => [...handlers.keys()],
    push: (channel, payload) => listeners.get(channel)?.forEach(({ hear }) => void hear(payload)),
  };
}
