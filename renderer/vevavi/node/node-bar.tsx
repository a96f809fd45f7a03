import { NodeToolbar, Position } from '@xyflow/react';
import type { ReactNode } from 'react';

const distance = 16;
/** Takes the place of what keeps the bar at the card. */
const wholeCanvas = { inset: 0, transform: 'none', pointerEvents: 'none' } as const;

/** A bar above or below a card. Pointer, wheel and keys stay in it. */
export function NodeBar({
  side,
  detached = false,
  children,
}: {
  side: 'top' | 'bottom';
  /** The bar has a frame of its own anywhere on the canvas. */
  detached?: boolean;
  children: ReactNode;
}): ReactNode {
  return (
    <NodeToolbar
      isVisible
      position={side === 'top' ? Position.Top : Position.Bottom}
      offset={distance}
      className="node-bar nodrag nowheel nopan nokey"
      style={detached ? wholeCanvas : undefined}
      onDoubleClick={(event) => event.stopPropagation()}
    >
      {children}
    </NodeToolbar>
  );
}
