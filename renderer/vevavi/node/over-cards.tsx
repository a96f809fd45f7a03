import { useInternalNode, ViewportPortal } from '@xyflow/react';
import type { ReactNode } from 'react';
import { placeOf } from '../rules/rectangles.js';

/** What one takes hold of at a selected card. It lies above all cards, while the card itself stays where it is among them. */
export function OverCards({ nodeId, children }: { nodeId: string; children: ReactNode }): ReactNode {
  const node = useInternalNode(nodeId);
  if (!node || node.dragging) return null;
  const { x, y, width, height } = placeOf(node);
  return (
    <ViewportPortal>
      <div className="over-cards nodrag nopan" style={{ transform: `translate(${x}px, ${y}px)`, width, height }}>
        {children}
      </div>
    </ViewportPortal>
  );
}
