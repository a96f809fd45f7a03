import { NodeToolbar, Position } from '@xyflow/react';
import type { ReactNode } from 'react';

const distance = 16;
/** Takes the place of what keeps the bar at the card. */
const wholeCanvas = { inset: 0, transform: 'none', pointerEvents: 'none' } as const;

/** A bar above or below a card. Pointer and wheel stay in it. */
export function NodeBar({
  side,
  keepsKeys,
  detached = false,
  children,
}: {
  side: 'top' | 'bottom';
  /** Also keys and panning stay in the bar. */
  keepsKeys: boolean;
  /** The bar has a frame of its own anywhere on the canvas. */
  detached?: boolean;
  children: ReactNode;
}): ReactNode {
  return (
    <NodeToolbar
      isVisible
      position={side === 'top' ? Position.Top : Position.Bottom}
      offset={distance}
      className={`node-bar nodrag nowheel ${keepsKeys ? 'nopan nokey' : ''}`}
      style={detached ? wholeCanvas : undefined}
      onDoubleClick={(event) => event.stopPropagation()}
    >
      {children}
    </NodeToolbar>
  );
}
