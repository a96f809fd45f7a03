import { connectPage } from './connect-page.js';
import { holdBackBrowser } from './hold-back-browser.js';
import { offerTextMenu } from './offer-text-menu.js';
import type { PageMessage, PageNames } from './page-messages.js';
import { type PreventUnseen, preventUnseen } from './prevent-unseen.js';

/** What runs in each document before its own scripts: the shell's part, then the application's bridge script. */
export function pageScript(names: PageNames, bridgeScript: string): string {
  return `(() => {
    const connection = (${connectPage})(${JSON.stringify(names)});
    if (!connection) return;
    const preventUnseen = ${preventUnseen};
    (${holdBackBrowser})(connection.post, preventUnseen);
    (${handOverLinks})(connection.post, preventUnseen);
    (${reportWindowState})(connection.post);
    (${reportGround})(connection.post);
    (${offerTextMenu})();
    const pageBridge = connection.bridge;
    ${bridgeScript}
  })()`;
}

/**
 * Tells of the links to web pages that the user wants in a window of its own: those made so, and every other one clicked with
 * the middle button or a key. The browser would open that window itself. A page that prevents the click makes its own use of the
 * link. This function travels to the page as text and may use nothing from outside.
 */
function handOverLinks(post: (message: PageMessage) => void, preventUnseen: PreventUnseen): void {
  const MIDDLE_BUTTON = 1;

  function wantsWindow({ target }: HTMLAnchorElement, event: MouseEvent): boolean {
    const opensHere = ['', '_self', '_parent', '_top'].includes(target.toLowerCase());
    return !opensHere || event.button === MIDDLE_BUTTON || event.ctrlKey || event.metaKey || event.shiftKey;
  }

  function follow(event: MouseEvent): void {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href);
    if (!(link instanceof HTMLAnchorElement) || !wantsWindow(link, event)) return;
    const isUsed = preventUnseen(event);
    // Scripts can click too, but only a person may send another program somewhere.
    if (!event.isTrusted || !/^https?:$/.test(link.protocol)) return;
    setTimeout(() => isUsed() || post({ kind: 'link', url: link.href }));
  }

  addEventListener('click', follow, { capture: true });
  addEventListener('auxclick', (event) => event.button === MIDDLE_BUTTON && follow(event), { capture: true });
}

/**
 * Tells on which colour the page draws: once it has loaded, and when it changes its appearance, which shows at its root
 * element. Travels to the page as text and may use nothing from outside.
 */
function reportGround(post: (message: PageMessage) => void): void {
  const QUIET_MS = 500; // the colour may change by and by
  if (window !== top) return;
  let timer: ReturnType<typeof setTimeout>;

  function report(): void {
    const pixel = new OffscreenCanvas(1, 1).getContext('2d');
    if (!pixel) return;
    for (const element of [document.documentElement, document.body]) {
      pixel.fillStyle = getComputedStyle(element).backgroundColor; // in any notation, perhaps transparent
      pixel.fillRect(0, 0, 1, 1);
    }
    const [red = 0, green = 0, blue = 0, opacity] = pixel.getImageData(0, 0, 1, 1).data;
    if (opacity === 255) post({ kind: 'ground', color: [red, green, blue] });
  }

  addEventListener('load', () => {
    report();
    new MutationObserver(() => {
      clearTimeout(timer);
      timer = setTimeout(report, QUIET_MS);
    }).observe(document.documentElement, { attributes: true });
  });
}

/** Tells what the debugging protocol has no events for. Travels to the page as text and may use nothing from outside. */
function reportWindowState(post: (message: PageMessage) => void): void {
  const QUIET_MS = 150; // while the user still drags the frame, a correction would fight with the hand
  let timer: ReturnType<typeof setTimeout>;
  addEventListener('resize', () => {
    clearTimeout(timer);
    timer = setTimeout(() => post({ kind: 'resized' }), QUIET_MS);
  });
  // Nothing tells of a mere move. The pointer comes back from the frame afterwards, or another window gets the focus.
  let place = `${screenX},${screenY}`;
  const reportMove = () => {
    if (place === `${screenX},${screenY}`) return;
    place = `${screenX},${screenY}`;
    post({ kind: 'moved' });
  };
  addEventListener('pointerover', ({ relatedTarget }) => relatedTarget === null && reportMove());
  addEventListener('blur', reportMove);
  addEventListener('focus', reportMove);
  const reportFocus = () => document.hasFocus() && post({ kind: 'focused' });
  addEventListener('focus', reportFocus);
  reportFocus();
  document.addEventListener('visibilitychange', () => post({ kind: 'hidden', hidden: document.hidden }));
  const INPUT_MS = 20_000; // hands make hundreds of events a second
  let inputAt = Date.now();
  const reportInput = () => {
    if (Date.now() - inputAt < INPUT_MS) return;
    inputAt = Date.now();
    post({ kind: 'input' });
  };
  for (const type of ['pointermove', 'keydown', 'wheel']) {
    addEventListener(type, reportInput, { capture: true, passive: true });
  }
}
