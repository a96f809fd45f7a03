import { holdBackBrowser } from './hold-back-browser.js';
import { offerTextMenu } from './offer-text-menu.js';
import type { PageMessage } from './page-messages.js';
import { preventUnseen } from './prevent-unseen.js';

/** What runs in the documents of frames, where they cannot see it. `binding` takes the keys that are meant for the page. */
export function frameScript(binding: string): string {
  return `(() => {
    const post = (message) => globalThis[${JSON.stringify(binding)}](JSON.stringify(message));
    (${holdBackBrowser})(post, ${preventUnseen});
    (${offerTextMenu})();
    (${passOnEscape})(post);
  })()`;
}

/**
 * Escape means nothing to a document without scripts, but closes what the page shows it in. This function travels to the frame
 * as text and may use nothing from outside.
 */
function passOnEscape(post: (message: PageMessage) => void): void {
  addEventListener('keydown', ({ key, code, ctrlKey, altKey, shiftKey, metaKey, isComposing }) => {
    const isPlain = !(ctrlKey || altKey || shiftKey || metaKey || isComposing);
    if (key !== 'Escape' || !isPlain) return;
    post({ kind: 'key', stroke: { key, code, control: false, alt: false, shift: false, meta: false } });
  });
}
