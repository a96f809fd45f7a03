import type { FlowStores } from './placed-cards.js';

/** Paints now and whenever the view, a card, the rubber band or the appearance has changed, at most once per frame. */
export function repaintOnChange(
  { viewportStore, nodesStore, selectionStore }: FlowStores,
  paint: () => void,
): { repaint(): void; stop(): void } {
  let frame = 0;
  const repaint = () => {
    frame ||= requestAnimationFrame(() => {
      frame = 0;
      paint();
    });
  };
  repaint();
  const stops = [viewportStore, nodesStore, selectionStore].map((store) => store.subscribe(repaint));
  const appearance = new MutationObserver(repaint);
  appearance.observe(document.documentElement, { attributeFilter: ['data-theme'] });
  return {
    repaint,
    stop() {
      for (const stop of stops) stop();
      appearance.disconnect();
      cancelAnimationFrame(frame);
    },
  };
}

/** A canvas does not know `var(--…)`: the colour that stands behind it. */
export function paintColor(styles: CSSStyleDeclaration, variable: string): string {
  return styles.getPropertyValue(variable.slice('var('.length, -1));
}
