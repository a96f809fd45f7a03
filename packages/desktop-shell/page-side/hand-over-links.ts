import type { PageMessage } from './page-messages.js';
import type { PreventUnseen } from './prevent-unseen.js';

/**
 * Tells of the links to web pages that the user wants in a window of its own: those made so, and every other one clicked with
 * the middle button or a key. The browser would open that window itself. A page that prevents the click makes its own use of the
 * link. This function travels to the page as text and may use nothing from outside.
 */
export function handOverLinks(post: (message: PageMessage) => void, preventUnseen: PreventUnseen): void {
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
