import { holdBackBrowser } from './hold-back-browser.js';
import { offerTextMenu } from './offer-text-menu.js';
import { passOnEscape } from './pass-on-escape.js';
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
