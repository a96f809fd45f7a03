import { prefersReducedMotion } from '../../app/ui/use-prefers-reduced-motion.js';
import type { FlowControl } from '../context/projected-node.js';

/** The view glides to another place, unless the user has asked the system for less motion. */
export function calmControl(control: FlowControl): FlowControl {
  const calm = <Options extends { duration?: number }>(options?: Options) =>
    prefersReducedMotion() ? ({ ...options, duration: 0 } as Options) : options;
  return {
    ...control,
    fitView: (options) => control.fitView(calm(options)),
    setViewport: (viewport, options) => control.setViewport(viewport, calm(options)),
    zoomIn: (options) => control.zoomIn(calm(options)),
    zoomOut: (options) => control.zoomOut(calm(options)),
  };
}
