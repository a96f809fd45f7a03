export interface VevaviResizeBounds {
  minWidth: number;
  maxWidth: number;
  minHeight: number;
  maxHeight: number;
}

/** Square pixels of the preview of a single asset. */
export const SINGLE_ASSET_VISUAL_AREA = 18_000;
export const narrowestAspectRatio = 5 / 9;

export const VEVAVI_NODE_RESIZE_BOUNDS: Readonly<VevaviResizeBounds> = Object.freeze({
  minWidth: 180,
  maxWidth: 1_600,
  minHeight: 96,
  maxHeight: 1_200,
});
/** A card with a single asset may be as narrow as the narrowest of them is at first. */
export const VEVAVI_ASSET_RESIZE_BOUNDS: Readonly<VevaviResizeBounds> = Object.freeze({
  ...VEVAVI_NODE_RESIZE_BOUNDS,
  minWidth: Math.floor(Math.sqrt(SINGLE_ASSET_VISUAL_AREA * narrowestAspectRatio)),
});
/** A mask only serves the order for which it was painted. */
export const VEVAVI_MASK_RESIZE_BOUNDS: Readonly<VevaviResizeBounds> = Object.freeze({
  ...VEVAVI_NODE_RESIZE_BOUNDS,
  minWidth: 32,
  minHeight: 32,
});
/** What is written may be a label on a picture: one line high, and as wide as a short word. */
export const VEVAVI_TEXT_RESIZE_BOUNDS: Readonly<VevaviResizeBounds> = Object.freeze({
  ...VEVAVI_NODE_RESIZE_BOUNDS,
  minWidth: 64,
  minHeight: 44,
});
export const VEVAVI_GROUP_RESIZE_BOUNDS: Readonly<VevaviResizeBounds> = Object.freeze({
  minWidth: 300,
  maxWidth: 10_000,
  minHeight: 160,
  maxHeight: 10_000,
});
