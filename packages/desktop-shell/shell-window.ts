import type { ShellPage } from './shell-page.js';

/**
 * Size, minimum size, background and `closable` hold everywhere. The desktop draws the frame, with all its buttons, and a
 * window shows from the moment it opens: on Linux, `titleBar`, `show` and the other flags have no effect. Its icon is the
 * page's own.
 */
export interface WindowOptions {
  width: number;
  height: number;
  minWidth?: number;
  minHeight?: number;
  /** The name under which the window finds the size and place again that the user has given it. */
  placeName?: string;
  title: string; // takes the place of the page's own once that has loaded
  backgroundColor?: string; // '#rrggbb', behind the page's own
  icon?: string;
  show?: boolean;
  resizable?: boolean;
  minimizable?: boolean;
  maximizable?: boolean;
  closable?: boolean; // false: when the user closes the window, it opens again
  titleBar?: {
    hidden: true;
    controls: boolean;
    buttonPosition?: { x: number; y: number };
    overlay?: { color: string; symbolColor: string; height: number };
  };
  /** A classic script's file; it finds the free variable `pageBridge`, see `page-bridge.ts`. */
  bridgeScript: string;
}

/** The window opens with its first page. */
export interface ShellWindow {
  readonly page: ShellPage;
  readonly destroyed: boolean;
  /** Windows that others wholly cover count as minimized, where the system tells the browser of them. */
  readonly minimized: boolean;
  /** When the user last used pointer or keys in it, to some 20 seconds, in epoch milliseconds. Its opening counts. */
  readonly inputAt: number;
  /** Rejects with the load's error. */
  loadFile(path: string, query?: Record<string, string>): Promise<void>;
  loadUrl(url: string): Promise<void>;
  show(): void;
  focus(): void;
  restore(): void;
  destroy(): void;
  setTitle(title: string): void;
  hideMenuBar(): void;
  on(event: 'ready-to-show' | 'closed', listener: () => void): () => void;
}

export type MenuRole =
  'about' | 'services' | 'hide' | 'hide-others' | 'show-all' | 'quit' | 'edit-menu' | 'view-menu' | 'window-menu';

export type MenuEntry =
  | { role: MenuRole }
  | { separator: true }
  | { label: string; accelerator?: string; click(): void }
  | { label: string; entries: MenuEntry[] };

export interface ShellWindows {
  create(options: WindowOptions): ShellWindow;
  /** The address at which `loadFile` shows that file. */
  fileAddress(path: string): string;
  /** No menu bar is drawn; the accelerators work in every window. */
  setMenu(entries: MenuEntry[]): void;
}
