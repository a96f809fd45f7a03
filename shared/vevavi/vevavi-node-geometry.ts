import type { Point, Rectangle, Size } from '../contracts/foundation.js';
import type { VevaviNode, VevaviNodeData, VevaviNodeDraft, VevaviNodeKind } from '../contracts/vevavi.js';
import {
  narrowestAspectRatio,
  SINGLE_ASSET_VISUAL_AREA,
  VEVAVI_ASSET_RESIZE_BOUNDS,
  VEVAVI_GROUP_RESIZE_BOUNDS,
  VEVAVI_MASK_RESIZE_BOUNDS,
  VEVAVI_NODE_RESIZE_BOUNDS,
  VEVAVI_TEXT_RESIZE_BOUNDS,
  type VevaviResizeBounds,
} from '../contracts/vevavi-card-sizes.js';

export {
  SINGLE_ASSET_VISUAL_AREA,
  VEVAVI_ASSET_RESIZE_BOUNDS,
  VEVAVI_GROUP_RESIZE_BOUNDS,
  VEVAVI_NODE_RESIZE_BOUNDS,
  type VevaviResizeBounds,
} from '../contracts/vevavi-card-sizes.js';

/** What the sizes need to know of an asset. */
export interface VevaviAssetSize {
  id: string;
  width?: number;
  height?: number;
}

/** A card that shows assets: whole pixels outside, exact sizes inside. */
export interface VevaviAssetGridGeometry {
  cardWidth: number;
  cardHeight: number;
  columnCount: number;
  rowCount: number;
  previewSizes: (Size & { aspectRatio: number })[];
  columnWidths: number[];
  rowHeights: number[];
  visualArea: number;
}

/** Raise it whenever markup or style changes the size of a drawn card: measurements of the old look then stop matching. */
export const VEVAVI_NODE_GEOMETRY_VERSION = 'creative-node-v11';

export const COLLAPSED_VEVAVI_GROUP_SIZE: Readonly<Size> = Object.freeze({ width: 180, height: 180 });

/** Square pixels that the previews of a card with several assets share. */
export const MULTI_ASSET_VISUAL_AREA = 21_000;

const shownAssets = 6;
const gridGap = 6;
const gridPadding = 7;
/** The border of both sides together. */
const cardBorder = 2;
const gridFrame = cardBorder + 2 * gridPadding;
const widestAspectRatio = 9 / 5;

/** Side of the square card of a draft, which keeps the frame that a card with a single asset does without. */
export const DRAFT_NODE_CARD_SIZE = Math.ceil(gridFrame + Math.sqrt(SINGLE_ASSET_VISUAL_AREA));

/** The draft of a tool has the shape of its result, and is a square otherwise. */
export function draftCardSize({ shape }: VevaviNodeDraft): Size {
  const result = shape && vevaviAssetGridGeometry([{ id: '', ...shape }]);
  if (!result) return { width: DRAFT_NODE_CARD_SIZE, height: DRAFT_NODE_CARD_SIZE };
  const { cardWidth: width, cardHeight: height } = result;
  const bounds = vevaviSingleAssetResizeBounds(result);
  return (
    (shape.cardWidth && preserveVevaviNodeAspectSize(shape.cardWidth, width / height, bounds)) || { width, height }
  );
}

export const IMPORTED_ASSET_NODE_GAP = 44;

/** A few in each row, and more where there are very many: a single row or column would show all of them too small to read. */
export function arrivalRowLength(count: number): number {
  return Math.max(4, Math.ceil(Math.sqrt(count)));
}

const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0);
/** The lower bound wins where the two contradict each other. */
const clamp = (value: number, lowest: number, highest: number) => Math.max(lowest, Math.min(highest, value));
const isPositive = (value: number) => Number.isFinite(value) && value > 0;

export function normalizeVevaviNodeResize(
  width: number,
  height: number,
  bounds: VevaviResizeBounds = VEVAVI_NODE_RESIZE_BOUNDS,
): Size | undefined {
  if (!Number.isFinite(width) || !Number.isFinite(height)) return undefined;
  return {
    width: Math.round(clamp(width, bounds.minWidth, bounds.maxWidth)),
    height: Math.round(clamp(height, bounds.minHeight, bounds.maxHeight)),
  };
}

/** The height follows from the ratio alone: a stored one may come from an older layout of the card. */
export function preserveVevaviNodeAspectSize(
  width: number,
  aspectRatio: number,
  bounds: VevaviResizeBounds = VEVAVI_NODE_RESIZE_BOUNDS,
): Size | undefined {
  if (!Number.isFinite(width) || !isPositive(aspectRatio)) return undefined;
  const fitting = clamp(
    width,
    Math.max(bounds.minWidth, bounds.minHeight * aspectRatio),
    Math.min(bounds.maxWidth, bounds.maxHeight * aspectRatio),
  );
  return { width: Math.round(fitting), height: Math.round(fitting / aspectRatio) };
}

/** Whether a card has another shape than its picture, which is shown whole in it. */
export const isLongerThanCard = (aspectRatio: number) =>
  aspectRatio > widestAspectRatio || aspectRatio < narrowestAspectRatio;

export function vevaviItemAspectRatio(item: { width?: unknown; height?: unknown }): number | undefined {
  const width = Number(item.width);
  const height = Number(item.height);
  return isPositive(width) && isPositive(height) ? width / height : undefined;
}

/** The card of the first six items. `intrinsicAspectRatios`, by item id, serves items that do not know their own size. */
export function vevaviAssetGridGeometry(
  items: readonly VevaviAssetSize[],
  intrinsicAspectRatios?: ReadonlyMap<string, number>,
): VevaviAssetGridGeometry | undefined {
  const shown = items.slice(0, shownAssets);
  if (shown.length === 0) return undefined;
  const single = shown.length === 1;
  const visualArea = single ? SINGLE_ASSET_VISUAL_AREA : MULTI_ASSET_VISUAL_AREA;
  const area = visualArea / shown.length;
  const previewSizes = shown.map((item) => {
    const known = vevaviItemAspectRatio(item) ?? intrinsicAspectRatios?.get(item.id) ?? Number.NaN;
    const fallback = single ? 4 / 3 : 1;
    const aspectRatio = isPositive(known) ? clamp(known, narrowestAspectRatio, widestAspectRatio) : fallback;
    return { width: Math.sqrt(area * aspectRatio), height: Math.sqrt(area / aspectRatio), aspectRatio };
  });
  const columnCount = shown.length <= 2 ? shown.length : Math.ceil(shown.length / 2);
  const rowCount = Math.ceil(shown.length / columnCount);
  const columnWidths = Array<number>(columnCount).fill(0);
  const rowHeights = Array<number>(rowCount).fill(0);
  for (const [at, { width, height }] of previewSizes.entries()) {
    const [column, row] = [at % columnCount, Math.floor(at / columnCount)];
    columnWidths[column] = Math.max(columnWidths[column]!, width);
    rowHeights[row] = Math.max(rowHeights[row]!, height);
  }
  // A single preview reaches to the edge of its card.
  const frame = single ? 0 : gridFrame;
  return {
    cardWidth: Math.ceil(frame + sum(columnWidths) + gridGap * (columnCount - 1)),
    cardHeight: Math.ceil(frame + sum(rowHeights) + gridGap * (rowCount - 1)),
    columnCount,
    rowCount,
    previewSizes,
    columnWidths,
    rowHeights,
    visualArea,
  };
}

/** The card's first size is its smallest, so a resized asset can always return to it. */
export function vevaviSingleAssetResizeBounds(geometry: VevaviAssetGridGeometry): Readonly<VevaviResizeBounds> {
  const { cardWidth, cardHeight } = geometry;
  const aspectRatio = cardWidth / cardHeight;
  if (!isPositive(aspectRatio)) return VEVAVI_NODE_RESIZE_BOUNDS;
  const { maxWidth: widest, maxHeight: tallest } = VEVAVI_NODE_RESIZE_BOUNDS;
  const maxWidth = Math.min(widest, tallest * aspectRatio);
  const maxHeight = Math.min(tallest, widest / aspectRatio);
  return Object.freeze({
    minWidth: Math.min(maxWidth, cardWidth),
    maxWidth,
    minHeight: Math.min(maxHeight, cardHeight),
    maxHeight,
  });
}

/** The bounds within which a node is resized, whatever the shape of its asset: only pages know that of each. */
export function vevaviNodeResizeBounds({
  kind,
  data,
}: Pick<VevaviNode, 'kind' | 'data'>): Readonly<VevaviResizeBounds> {
  if (kind === 'group') return VEVAVI_GROUP_RESIZE_BOUNDS;
  if (kind === 'instruction' || !data.items?.length) return VEVAVI_TEXT_RESIZE_BOUNDS;
  return isMaskCard({ data }) ? VEVAVI_MASK_RESIZE_BOUNDS : VEVAVI_ASSET_RESIZE_BOUNDS;
}

const maskEyebrow = 'MASK';

export const isMaskCard = ({ data }: Pick<VevaviNode, 'data'>): boolean => data.eyebrow === maskEyebrow;

/** What makes the card of a mask half as wide and high as that of its picture: it only belongs to what is made with it. */
export function maskNodeData(mask: VevaviAssetSize) {
  const { cardWidth, cardHeight } = vevaviAssetGridGeometry([mask])!;
  const [width, height] = [Math.round(cardWidth / 2), Math.round(cardHeight / 2)];
  return { eyebrow: maskEyebrow, width, height, resizeMode: 'free' } as const;
}

/**
 * The size at which a card is drawn that keeps the shape of its one picture: the largest within its box, so that it covers
 * nothing when it gets a picture of another shape. Nothing for all other cards, which have the size that they are given.
 */
export function shapedVevaviNodeSize(
  { kind, data }: Pick<VevaviNode, 'kind' | 'data'>,
  { width, height }: Size,
): Size | undefined {
  const { items = [], draft, resizeMode } = data;
  const showsAssets = kind === 'artifact' || kind === 'collection' || kind === 'source';
  // The frame of a picture that does not know its size was drawn in the shape of its preview already.
  const isShaped = items.length === 1 && vevaviItemAspectRatio(items[0]!) !== undefined;
  if (!showsAssets || !isShaped || draft || resizeMode === 'free') return undefined;
  const grid = vevaviAssetGridGeometry(items)!;
  const ratio = grid.cardWidth / grid.cardHeight;
  // A box that fits was rounded.
  const fitting = width / ratio > height * 1.01 ? height * ratio : width;
  return preserveVevaviNodeAspectSize(fitting, ratio, vevaviSingleAssetResizeBounds(grid));
}

/** Where imported assets go: rows, each centred in a block that begins at the anchor or lies around it. */
export function importedAssetNodePositions(
  assets: readonly VevaviAssetSize[],
  anchor: Point,
  alignment: 'start' | 'center' = 'start',
  rowLength = arrivalRowLength(assets.length),
): Rectangle[] {
  // First within the block: x from the row's own left end, y from the top.
  const rows: { width: number; places: Rectangle[] }[] = [];
  let blockHeight = 0;
  for (let first = 0; first < assets.length; first += rowLength) {
    const y = first === 0 ? 0 : blockHeight + IMPORTED_ASSET_NODE_GAP;
    const places: Rectangle[] = [];
    let nextX = 0;
    for (const asset of assets.slice(first, first + rowLength)) {
      const { cardWidth, cardHeight } = vevaviAssetGridGeometry([asset])!;
      places.push({ x: nextX, y, width: cardWidth, height: cardHeight });
      nextX += cardWidth + IMPORTED_ASSET_NODE_GAP;
      blockHeight = Math.max(blockHeight, y + cardHeight);
    }
    rows.push({ width: nextX - IMPORTED_ASSET_NODE_GAP, places });
  }
  const blockWidth = Math.max(...rows.map((row) => row.width));
  const centred = alignment === 'center';
  const left = centred ? anchor.x - blockWidth / 2 : anchor.x;
  const top = centred ? anchor.y - blockHeight / 2 : anchor.y;
  return rows.flatMap(({ width, places }) =>
    places.map(({ x, y, ...size }) => ({
      x: Math.round(left + (blockWidth - width) / 2 + x),
      y: Math.round(top + y),
      ...size,
    })),
  );
}

/** Node data is replaced, never changed in place, and the same keys are asked for at every measurement. */
const knownKeys = new WeakMap<VevaviNodeData, { kind: VevaviNodeKind; key: string }>();

/**
 * Tells whether a measured size still belongs to a node: the key changes with everything that changes the drawn card.
 * Pages and runtime compare these texts, so every character counts.
 */
export function vevaviNodeGeometryKey(node: Pick<VevaviNode, 'kind' | 'data'>): string {
  const known = knownKeys.get(node.data);
  if (known?.kind === node.kind) return known.key;
  const signature = JSON.stringify(geometrySignature(node));
  const key = `${VEVAVI_NODE_GEOMETRY_VERSION}:${signature.length}:${fnv1a(signature).toString(36)}`;
  knownKeys.set(node.data, { kind: node.kind, key });
  return key;
}

function geometrySignature({ kind, data }: Pick<VevaviNode, 'kind' | 'data'>): unknown[] {
  const draft = data.draft as VevaviNodeDraft | undefined;
  if (draft) {
    const { width, height } = draftCardSize(draft);
    return ['draft-node', width, draft.requestedKind ?? 'auto', ...(draft.shape ? [height] : [])];
  }
  if (kind === 'group') {
    return [kind, Boolean(data.collapsed), Number(data.width ?? 0), Number(data.height ?? 0), data.title];
  }
  // Whether the node itself has a preview: pages never learn of one, so nobody may count it.
  const preview = false;
  if (kind === 'instruction') return [kind, data.title, data.description ?? '', preview];
  const shown = kind === 'operation' ? [] : (data.items ?? []).slice(0, shownAssets);
  if (shown.length === 0) return [kind, data.title, preview];
  return [kind, shown.length, shown.map((item) => [item.id, item.width ?? 0, item.height ?? 0])];
}

/** The 32-bit hash over UTF-16 code units, not bytes. */
function fnv1a(text: string): number {
  let hash = 0x811c9dc5;
  for (let at = 0; at < text.length; at += 1) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193);
  return hash >>> 0;
}
