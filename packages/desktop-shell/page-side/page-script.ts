import { connectPage } from './connect-page.js';
import { handOverLinks } from './hand-over-links.js';
import { holdBackBrowser } from './hold-back-browser.js';
import { offerTextMenu } from './offer-text-menu.js';
import type { PageNames } from './page-messages.js';
import { preventUnseen } from './prevent-unseen.js';
import { reportGround } from './report-ground.js';
import { reportWindowState } from './report-window-state.js';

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
