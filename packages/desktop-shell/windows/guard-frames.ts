import { BrowserGoneError, type DebuggingSession } from '../browser/debugging-pipe.js';
import { evaluate } from '../browser/evaluate.js';
import type { Browser } from '../browser/start-browser.js';
import { frameScript } from '../page-side/frame-script.js';
import type { KeyStroke, PageMessage, PageNames } from '../page-side/page-messages.js';

/** The name of a world beside that of the document's own scripts, which have no way here. */
const worldName = 'shell';

/**
 * Frames of other origins show what others have made, and run in processes of their own. Without this, a click into one would
 * bring back the keys and the menu of a browser. Keys that the frame makes no use of go to the page around it.
 */
export async function guardFrames(browser: Browser, page: DebuggingSession, { binding }: PageNames): Promise<void> {
  const guard = async (frame: DebuggingSession) => {
    frame.on('Runtime.bindingCalled', ({ payload }) => {
      const message = JSON.parse(payload) as PageMessage;
      if (message.kind === 'key') evaluate(page, pressInPage(message.stroke)).catch(ignoreEnd);
    });
    await Promise.all([
      frame.send('Page.enable'),
      frame.send('Runtime.enable'),
      frame.send('Runtime.addBinding', { name: binding, executionContextName: worldName }),
      frame.send('Page.addScriptToEvaluateOnNewDocument', {
        source: frameScript(binding),
        worldName,
        runImmediately: true,
      }),
    ]);
  };
  page.on('Target.attachedToTarget', ({ sessionId }) => {
    guard(browser.pipe.session(sessionId)).catch(ignoreEnd);
  });
  await page.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: false,
    flatten: true,
    filter: [{ type: 'iframe' }],
  });
}

function pressInPage({ key, code, control, alt, shift, meta }: KeyStroke): string {
  const event = { key, code, ctrlKey: control, altKey: alt, shiftKey: shift, metaKey: meta };
  const details = JSON.stringify({ ...event, bubbles: true, cancelable: true });
  return `void (document.activeElement ?? document).dispatchEvent(new KeyboardEvent('keydown', ${details}))`;
}

function ignoreEnd(error: unknown): void {
  if (!(error instanceof BrowserGoneError))
    console.error(`[desktop-shell] A frame has the browser's own keys: ${error}`);
}
