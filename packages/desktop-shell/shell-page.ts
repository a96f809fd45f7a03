import type { ConsoleMessage } from './browser/console-messages.js';
import type { LoadFailure } from './browser/load-failure.js';
import type { ProcessGone } from './shell-application.js';
import type { PageInput } from './windows/page-input.js';

export type { InputModifier, PageInput } from './windows/page-input.js';

export interface ShellPageEvents {
  loaded: [];
  destroyed: [];
  /** The page is loaded again by itself, unless it crashes time after time. */
  'process-gone': [ProcessGone];
  'load-failed': [LoadFailure];
  console: [ConsoleMessage];
  /**
   * The user has clicked a link to a web page that asks for a window of its own. No page ever opens one; the application may show
   * the address elsewhere.
   */
  'window-wanted': [url: string];
}

export interface ShellPage {
  readonly id: number;
  /** The real address; compare it with `ShellWindows.fileAddress`. */
  readonly url: string;
  readonly destroyed: boolean;
  push(channel: string, payload: unknown): void;
  run<Result>(script: string): Promise<Result>;
  sendInput(input: PageInput): Promise<void>;
  /** Whether pointer and keys do nothing in it. */
  ignoreInput(ignore: boolean): Promise<void>;
  /** The paths of files in the clipboard, which the browser tells only a page that the user works in. */
  readPastedFiles(): Promise<string[]>;
  /** The visible part as PNG. */
  capture(): Promise<Uint8Array>;
  openDeveloperTools(): void;
  /** A navigation that any test refuses does not happen. */
  allowNavigation(test: (url: string) => boolean): void;
  on<Name extends keyof ShellPageEvents>(
    event: Name,
    listener: (...details: ShellPageEvents[Name]) => void,
  ): () => void;
}
