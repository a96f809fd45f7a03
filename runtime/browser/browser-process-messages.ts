import type { LaunchOptions } from 'playwright-core';
import type { BrowserHostOptions } from '../infrastructure/network/browser-address-policy.js';
import type { BrowserActionInput, BrowserTarget } from './browser-actions.js';
import type { BrowserPageSnapshot } from './browser-page-snapshot.js';
import type { ElementReading } from './page-reader.js';

/** For tests: a site on this machine is taken for a public one. */
export const everythingLocal = {
  allowPrivateNetwork: true,
  resolveHost: async () => ['127.0.0.1'],
} satisfies BrowserHostOptions;

/** What the browser's own process is started with, as one argument. */
export interface BrowserProcessOptions {
  /** The process keeps everything that it writes here, and removes it at its end. */
  folder: string;
  browser: LaunchOptions;
  /** The language in which sites are asked for their pages. */
  locale: string | undefined;
  isEverythingLocal: boolean;
}

/** Sent once, when the browser runs. */
export interface BrowserStarted {
  /** The process id of the browser, which leads a process group. */
  pid: number | undefined;
}

/** One at a time; each is answered. */
export type BrowserRequest =
  /** Gives a `BrowserActionResult`. With `remembered`, only if the page is still as it was then. */
  | { kind: 'run'; input: BrowserActionInput; remembered?: number }
  /** Gives a `RememberedElement`. */
  | { kind: 'remember'; target: BrowserTarget | undefined };

/** Small, whatever the page holds. */
export type BrowserAnswer = {
  /** The origin of the page that the agent sees now. */
  origin: string | undefined;
} & ({ result: BrowserActionResult | RememberedElement } | { failure: string; isStuck: boolean });

export interface BrowserActionResult {
  action: BrowserActionInput['action'];
  status: 'ok' | 'closed';
  page?: BrowserPageSnapshot;
  /** `data` in Base64. */
  screenshot?: { data: string; mimeType: 'image/jpeg'; width: number; height: number };
}

export interface RememberedElement {
  id: number;
  origin: string;
  element: ElementReading;
}
