import { startUnreferencedTimer } from '../kernel/unreferenced-timer.js';
import { BrowserAutomationSession, type BrowserSessionOptions } from './browser-automation.js';

/** How long the user may think about the next message. */
const keptMs = 5 * 60_000;

interface KeptBrowser {
  sessionId: string;
  locale?: string;
  browser: BrowserAutomationSession;
  stopTimer(): void;
}

/** One alone, because each takes hundreds of megabytes. It ends with the runtime. */
let kept: KeptBrowser | undefined;

/** Gives what the last message of the conversation has left open, or else a new browser. */
export function takeBrowser(sessionId: string, options: BrowserSessionOptions): BrowserAutomationSession {
  if (kept?.sessionId !== sessionId || kept.locale !== options.locale) return new BrowserAutomationSession(options);
  const { browser, stopTimer } = kept;
  kept = undefined;
  stopTimer();
  return browser;
}

/** Keeps the browser with its page for the next message of the conversation, unless it shows none. */
export async function keepBrowser(
  sessionId: string,
  browser: BrowserAutomationSession,
  { locale }: BrowserSessionOptions,
): Promise<void> {
  if (browser.currentOrigin() === undefined) return browser.close();
  const earlier = kept;
  earlier?.stopTimer();
  const stopTimer = startUnreferencedTimer(keptMs, endKept);
  kept = { sessionId, locale, browser, stopTimer };
  if (earlier?.browser !== browser) await earlier?.browser.close();
}

/** Ends the browser that waits for a message in a conversation which is gone. */
export function endBrowserOfGoneSession(isGone: (sessionId: string) => boolean): void {
  if (kept && isGone(kept.sessionId)) endKept();
}

function endKept(): void {
  const ending = kept;
  kept = undefined;
  ending?.stopTimer();
  ending?.browser.close().catch((error) => {
    console.error('[Agent browser] A browser that nobody needs did not end', error);
  });
}
