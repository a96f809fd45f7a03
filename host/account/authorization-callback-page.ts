/*
 * Builds the page and headers for the end of a browser sign-in. One script constant feeds both:
 * its digest goes into the content policy and its text into the page, so the two have to be sent
 * together. The policy forbids whatever it does not list, which leaves inline styles and this one
 * script.
 */
import { createHash } from 'node:crypto';

/** Code and state would otherwise stay in the address bar and the history. */
const script = "history.replaceState(null, '', '/oauth/callback')";
/**
 * Browsers hash the exact text between the script tags, so even one added space there would keep
 * the script from running.
 */
const scriptDigest = createHash('sha256').update(script).digest('base64');

export const callbackPageHeaders = {
  'Content-Type': 'text/html; charset=utf-8',
  'Cache-Control': 'no-store',
  'Content-Security-Policy': [
    "default-src 'none'",
    "style-src 'unsafe-inline'",
    `script-src 'sha256-${scriptDigest}'`,
    "base-uri 'none'",
    "form-action 'none'",
  ].join('; '),
};

/** What the browser shows once the user is done there. */
export function callbackPage(hasCode: boolean): string {
  const [title, text] = hasCode
    ? ['Authorization complete', 'You can close this window and return to Ambrel Desktop.']
    : ['Authorization was not completed', 'Return to Ambrel Desktop to try again.'];
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${title}</title>
<style>
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: #f4f4f6; color: #1d1d22; font: 16px/1.5 system-ui, sans-serif }
  main { max-width: 24rem; margin: 1rem; padding: 2.5rem; border-radius: 1rem; background: #fff; box-shadow: 0 8px 32px #0001; text-align: center }
  h1 { margin: 0 0 .5rem; font-size: 1.25rem }
  p { margin: 0; color: #5c5c66 }
</style>
<main><h1>${title}</h1><p>${text}</p></main>
<script>${script}</script>
</html>
`;
}
