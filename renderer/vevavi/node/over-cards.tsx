import { useInternalNode, ViewportPortal } from '@xyflow/react';
import type { MouseEvent, ReactNode } from 'react';
import { nodeElement } from '../rules/node-element.js';
import { placeOf } from '../rules/rectangles.js';

/** What one takes hold of at a selected card. It lies above all cards, while the card itself stays where it is among them. */
export function OverCards({ nodeId, children }: { nodeId: string; children: ReactNode }): ReactNode {
  const node = useInternalNode(nodeId);
  if (!node || node.dragging) return null;
  const { x, y, width, height } = placeOf(node);
  // The next key means the card, as after a press on the card itself.
  const keepFocus = (event: MouseEvent) => {
    event.preventDefault();
    nodeElement(nodeId)?.focus({ preventScroll: true });
  };
  return (
    <ViewportPortal>
      <div
        className="over-cards nodrag nopan"
        style={{ transform: `translate(${x}px, ${y}px)`, width, height }}
        onMouseDownCapture={keepFocus}
      >
        {children}
      </div>
    </ViewportPortal>
  );
}
