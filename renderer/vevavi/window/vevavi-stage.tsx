import type { ReactNode } from 'react';
import type { VevaviStageProps } from '../context/vevavi-context.js';

/**
 * The canvas with what floats over it. While the material library is open it lies hidden below that, so that it keeps
 * its view and selection.
 */
export function VevaviStage({ context }: VevaviStageProps): ReactNode {
  return (
    <section ref={context.stage} className="stage">
      {/* In this order: graph view, view controls, group button, menus, tool bar with the trash. */}
    </section>
  );
}
