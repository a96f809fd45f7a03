import type { PageMessage } from './page-messages.js';

/**
 * Tells on which colour the page draws: once it has loaded, and when it changes its appearance, which shows at its root
 * element. Travels to the page as text and may use nothing from outside.
 */
export function reportGround(post: (message: PageMessage) => void): void {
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
