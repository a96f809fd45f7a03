import { type ReactNode, useCallback, useMemo, useState } from 'react';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { type VevaviAssetGridGeometry, vevaviAssetGridGeometry } from '../../../shared/vevavi/vevavi-node-geometry.js';
import { AssetTile } from './asset-tile.js';

const shownAssets = 6;

const noRatios: ReadonlyMap<string, number> = new Map();

/** The layout of a card's assets. Items that do not know their size tell their shape once their picture is there. */
export function useAssetGridGeometry(items: ArtifactItem[]): {
  geometry?: VevaviAssetGridGeometry;
  learnAspectRatio(itemId: string, ratio: number): void;
} {
  const [ratios, setRatios] = useState(noRatios);
  const geometry = useMemo(() => vevaviAssetGridGeometry(items, ratios), [items, ratios]);
  const learnAspectRatio = useCallback(
    (itemId: string, ratio: number) =>
      // The same map while nothing is new: a picture's load must not lay the card out for ever.
      setRatios((known) => (known.get(itemId) === ratio ? known : new Map(known).set(itemId, ratio))),
    [],
  );
  return { geometry, learnAspectRatio };
}

export function AssetGrid({
  items,
  geometry,
  columnCount,
  onAspectRatio,
}: {
  items: ArtifactItem[];
  /** Where there is none, the card has its size already, and the tiles share it. */
  geometry?: VevaviAssetGridGeometry;
  columnCount: number;
  onAspectRatio(itemId: string, ratio: number): void;
}): ReactNode {
  const columns = geometry?.columnWidths.map((width) => `${width}px`).join(' ');
  return (
    <div className="asset-grid" style={{ gridTemplateColumns: columns ?? `repeat(${columnCount}, minmax(0, 1fr))` }}>
      {items.slice(0, shownAssets).map((item, index) => (
        <AssetTile
          key={item.id}
          item={item}
          displaySize={geometry?.previewSizes[index]}
          overflowCount={index === shownAssets - 1 ? items.length - shownAssets : 0}
          onAspectRatio={onAspectRatio}
        />
      ))}
    </div>
  );
}
