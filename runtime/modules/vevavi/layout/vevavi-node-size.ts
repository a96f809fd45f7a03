import type { Size } from '../../../../shared/contracts/foundation.js';
import type { VevaviNode, VevaviNodeData, VevaviNodeKind } from '../../../../shared/contracts/vevavi.js';
import {
  DRAFT_NODE_CARD_SIZE,
  vevaviAssetGridGeometry,
  vevaviNodeResizeBounds,
} from '../../../../shared/vevavi/vevavi-node-geometry.js';
import { estimatedTextLines } from './estimated-text-lines.js';

/** By node id, as pages have measured them. */
export type VevaviNodeSizes = ReadonlyMap<string, Size>;

export type VevaviNodeContent = Pick<VevaviNode, 'id' | 'kind' | 'data'>;

const leastMeasured = 24;
const mostMeasured = 8_192;

const cardPadding = 24;
const cardBorder = 2;
/** What stands beside the title. */
const titleInset = 37;
const headingPadding = 22;
const COMPACT_HEADING_MIN_HEIGHT = 56;
const NODE_TITLE_FONT_SIZE = 14;
const NODE_TITLE_LINE_HEIGHT = 18.9;
const titleMaxLines = 2;
const descriptionPadding = 10;
const NODE_DESCRIPTION_FONT_SIZE = 12;
const NODE_DESCRIPTION_LINE_HEIGHT = 18.6;
const TEXT_NODE_DESCRIPTION_MAX_LINES = 6;
const DEFAULT_TEXT_NODE_MIN_HEIGHT = 160;
const previewHeight = 155;
const operationStateHeight = 70;

const defaultWidths: Partial<Record<VevaviNodeKind, number>> = { instruction: 300, operation: 320 };
const otherDefaultWidth = 280;

/** The measured size if there is a usable one: only pages know how large a card really is. */
export function resolveVevaviNodeSize(node: VevaviNodeContent, measuredSizes?: VevaviNodeSizes): Size {
  const measured = measuredSizes?.get(node.id);
  return measured && isUsable(measured.width) && isUsable(measured.height)
    ? { width: Math.ceil(measured.width), height: Math.ceil(measured.height) }
    : estimateVevaviNodeSize(node);
}

const isUsable = (length: number) => length >= leastMeasured && length <= mostMeasured;

/** How large pages will draw the card, told from its content. */
export function estimateVevaviNodeSize({ kind, data }: Pick<VevaviNodeContent, 'kind' | 'data'>): Size {
  if (data.draft) return { width: DRAFT_NODE_CARD_SIZE, height: DRAFT_NODE_CARD_SIZE };
  const chosenWidth = chosenLength(data.width);
  const chosenHeight = chosenLength(data.height);
  const { minWidth, minHeight } = vevaviNodeResizeBounds({ kind, data });
  if (kind === 'group') {
    return { width: Math.max(minWidth, chosenWidth ?? 0), height: Math.max(minHeight, chosenHeight ?? 0) };
  }
  const showsAssets = kind === 'artifact' || kind === 'collection' || kind === 'source';
  const grid = showsAssets ? vevaviAssetGridGeometry(data.items ?? []) : undefined;
  const width =
    chosenWidth === undefined
      ? (grid?.cardWidth ?? defaultWidths[kind] ?? otherDefaultWidth)
      : Math.max(minWidth, chosenWidth);
  if (chosenHeight !== undefined) {
    return { width, height: Math.max(minHeight, chosenHeight) };
  }
  // Without a chosen height the card keeps the shape of its assets, whatever its width.
  if (grid) return { width: grid.cardWidth, height: grid.cardHeight };
  return { width, height: textCardHeight(kind, data, width) };
}

/** Older canvases hold sizes as text. */
export function chosenLength(value: unknown): number | undefined {
  const isNumeric = typeof value === 'number' || (typeof value === 'string' && value.trim() !== '');
  return isNumeric && Number.isFinite(Number(value)) ? Number(value) : undefined;
}

function textCardHeight(kind: VevaviNodeKind, data: VevaviNodeData, width: number): number {
  const contentWidth = width - cardPadding;
  const titleLines = estimatedTextLines(data.title, (contentWidth - titleInset) / NODE_TITLE_FONT_SIZE, titleMaxLines);
  let height = Math.max(COMPACT_HEADING_MIN_HEIGHT, headingPadding + titleLines * NODE_TITLE_LINE_HEIGHT) + cardBorder;
  if (data.previewUrl) height += previewHeight;
  if (kind === 'operation') height += operationStateHeight;
  if (kind !== 'instruction') return Math.ceil(height);
  const lines = estimatedTextLines(
    data.description,
    contentWidth / NODE_DESCRIPTION_FONT_SIZE,
    TEXT_NODE_DESCRIPTION_MAX_LINES,
  );
  if (lines > 0) height += descriptionPadding + lines * NODE_DESCRIPTION_LINE_HEIGHT;
  return Math.max(DEFAULT_TEXT_NODE_MIN_HEIGHT, Math.ceil(height));
}
