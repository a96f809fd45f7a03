import type { ShellPageEvents } from './shell-page.js';
import type { ResourceHandler, ResourceScheme } from './shell-schemes.js';

/** A private page that nobody sees: no cache, no sound, no permissions, no other windows, and full speed. */
export interface OffscreenOptions {
  partition: string; // a name for its storage, which is never shared or kept
  width: number;
  height: number;
  backgroundColor: string;
  scheme: ResourceScheme;
  /** The automatic request for an icon is never asked about. */
  allowRequest(request: { method: string; url: string }): boolean;
  respond: ResourceHandler;
}

export interface OffscreenView {
  load(url: string): Promise<void>;
  run<Result>(script: string): Promise<Result>;
  capture(): Promise<{ png: Uint8Array; width: number; height: number }>;
  on<Name extends 'console' | 'process-gone'>(
    event: Name,
    listener: (...details: ShellPageEvents[Name]) => void,
  ): () => void;
  destroy(): void;
  /** Ends the view, if it still lives, and waits until nothing is left of it. */
  clearData(): Promise<void>;
}

export interface OffscreenViews {
  readonly engineVersion?: string;
  create(options: OffscreenOptions): Promise<OffscreenView>;
}
