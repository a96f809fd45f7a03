/// <reference types="vite/client" />
import '@xyflow/react/dist/base.css';
import { type Node, ReactFlow } from '@xyflow/react';
import { useState } from 'react';
import { createRoot } from 'react-dom/client';
import { manyCards } from '../../renderer/testing/vevavi-scenes.js';
import { vevaviAssetGridGeometry } from '../../shared/vevavi/vevavi-node-geometry.js';

// The graph view as it comes, with plain cards in the places and sizes of the canvas that it is compared with.

const search = new URLSearchParams(location.search);
/**
 * "viewport=120,40,0.5" gives x 120, y 40 and half size. Without the parameter the list is empty
 * and the defaults apply.
 */
const [x = 0, y = 0, zoom = 1] = search.get('viewport')?.split(',').map(Number) ?? [];

/**
 * Cards with an asset grid take the size computed for it, and the others 220 by 88, so both pages
 * have equally large cards.
 */
const cards: Node[] = manyCards(Number(search.get('cards'))).nodes.map(({ id, position, data }) => {
  const grid = vevaviAssetGridGeometry(data.items ?? []);
  const size = grid ? { width: grid.cardWidth, height: grid.cardHeight } : { width: 220, height: 88 };
  return { id, position, data: { label: data.title }, style: { ...size, background: 'white' } };
});

function BareFlow() {
  // The graph view is controlled: changes that it reports have to come back through nodes, or they
  // are lost at the next drawing.
  const [nodes, setNodes] = useState(cards);
  return (
    <ReactFlow
      nodes={nodes}
      onNodesChange={(changes) => setNodes((current) => changes.applyTo(current))}
      defaultViewport={{ x, y, zoom }}
      minZoom={0.05}
      panOnScroll
      panOnScrollSpeed={1}
    />
  );
}

createRoot(document.getElementById('root')!).render(<BareFlow />);
