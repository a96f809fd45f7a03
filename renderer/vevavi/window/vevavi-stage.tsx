import type { ReactNode } from 'react';
import type { VevaviStageProps } from '../context/vevavi-context.js';

/**
 * The canvas with what floats over it. While the material library is open the canvas lies hidden below it, so that it
 * keeps its view and selection.
 */
export function VevaviStage({ context }: VevaviStageProps): ReactNode {
  const { libraryOpen } = context.library;
  return (
    <section ref={context.stage} className="stage">
      <div className={`stage__vevavi ${libraryOpen ? 'is-covered' : ''}`} inert={libraryOpen}>
        {/* The graph view, the view controls, `GroupButton`, the menus. */}
      </div>
      {/* `VevaviToolBar`, then the material library. */}
    </section>
  );
}
