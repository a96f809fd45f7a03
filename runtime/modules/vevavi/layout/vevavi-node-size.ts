import type { Size } from '../../../../shared/contracts/foundation.js';
import type { VevaviNode, VevaviNodeData, VevaviNodeKind } from '../../../../shared/contracts/vevavi.js';
import {
  draftCardSize,
  normalizeVevaviNodeResize,
  shapedVevaviNodeSize,
  vevaviAssetGridGeometry,
  vevaviNodeResizeBounds,
} from '../../../../shared/vevavi/vevavi-node-geometry.js';
import { plainWords, type WrittenLine, writtenLines } from '../../../../shared/vevavi/written-lines.js';
import { type TextStyle, textLines, textWidth } from './text-lines.js';

/** The sizes that pages have measured, by node id. */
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
const previewHeight = 155;
const operationStateHeight = 70;

/** The measures of a written card, as the style sheet of the pages has them. */
const writtenCard = { width: 220, minHeight: 44, fontSize: 13, lineHeight: 20, paragraphGap: 8, mostLines: 9 };
/** What the card of a text takes at least, to be read well. */
export const shortTextSize: Size = { width: writtenCard.width / 2, height: writtenCard.minHeight };
/** Two lines with the usual padding, and with the least, which the style sheet leaves them on a lower card. */
const twoLines = { height: 64, leastHeight: 48 };
const writtenHeading = { fontSize: 18, lineHeight: 24 };
const writtenCode = { fontSize: 12 };
const itemIndent = 16;
const quoteIndent = 10;
const contentKindHeight = 24;

const operationWidth = 320;
const otherDefaultWidth = 280;

/** The measured size if there is a usable one: only pages know how large a card really is. */
export function resolveVevaviNodeSize(node: VevaviNodeContent, measuredSizes?: VevaviNodeSizes): Size {
  const measured = measuredSizes?.get(node.id);
  return measured && isUsable(measured.width) && isUsable(measured.height)
    ? { width: Math.ceil(measured.width), height: Math.ceil(measured.height) }
    : estimateVevaviNodeSize(node);
}

const isUsable = (length: number) => length >= leastMeasured && length <= mostMeasured;

/** Node data is replaced, never changed in place, and each move of one card asks for the sizes of all. */
const knownEstimates = new WeakMap<VevaviNodeData, { kind: VevaviNodeKind; size: Size }>();

/** How large pages will draw the card, told from its content. */
export function estimateVevaviNodeSize({ kind, data }: Pick<VevaviNodeContent, 'kind' | 'data'>): Size {
  const known = knownEstimates.get(data);
  if (known?.kind === kind) return known.size;
  const size = estimatedSize(kind, data);
  knownEstimates.set(data, { kind, size });
  return size;
}

function estimatedSize(kind: VevaviNodeKind, data: VevaviNodeData): Size {
  if (data.draft) return draftCardSize(data.draft);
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
      ? (grid?.cardWidth ?? Math.max(minWidth, defaultWidth(kind, data)))
      : Math.max(minWidth, chosenWidth);
  if (chosenHeight !== undefined) {
    const box = chosenWidth !== undefined && { width: chosenWidth, height: chosenHeight };
    const shaped = box && shapedVevaviNodeSize({ kind, data }, box);
    return shaped || { width, height: Math.max(minHeight, chosenHeight) };
  }
  // Without a chosen height the card keeps the shape of its assets, whatever its width.
  if (grid) return { width: grid.cardWidth, height: grid.cardHeight };
  return { width, height: textCardHeight(kind, data, width) };
}

function defaultWidth(kind: VevaviNodeKind, data: VevaviNodeData): number {
  if (kind === 'instruction') return writtenCardWidth(data);
  return kind === 'operation' ? operationWidth : otherDefaultWidth;
}

/** Older canvases hold sizes as text. */
export function chosenLength(value: unknown): number | undefined {
  const isNumeric = typeof value === 'number' || (typeof value === 'string' && value.trim() !== '');
  return isNumeric && Number.isFinite(Number(value)) ? Number(value) : undefined;
}

function textCardHeight(kind: VevaviNodeKind, data: VevaviNodeData, width: number): number {
  if (kind === 'instruction') return writtenCardHeight(data, width);
  const titleWidth = width - cardPadding - titleInset;
  const titleLines = textLines(data.title ?? '', titleWidth, { fontSize: NODE_TITLE_FONT_SIZE }, titleMaxLines);
  let height = Math.max(COMPACT_HEADING_MIN_HEIGHT, headingPadding + titleLines * NODE_TITLE_LINE_HEIGHT) + cardBorder;
  if (data.previewUrl) height += previewHeight;
  if (kind === 'operation') height += operationStateHeight;
  return Math.ceil(height);
}

/** The height of a written card without its title, which stands above it. */
function writtenCardHeight(data: VevaviNodeData, width: number, mostLines = writtenCard.mostLines): number {
  const { description = '', contentKind } = data;
  let lineCount = 0;
  let height = cardPadding + (contentKind && contentKind !== 'text' ? contentKindHeight : 0);
  for (const line of writtenLines(description, mostLines)) {
    if (lineCount >= mostLines) break;
    const lines = linesOnCard(line, width - cardPadding, mostLines - lineCount);
    const { lineHeight } = line.kind === 'heading' ? writtenHeading : writtenCard;
    height += lines * lineHeight + (line.apart ? writtenCard.paragraphGap : 0);
    lineCount += lines;
  }
  return Math.max(writtenCard.minHeight, height);
}

/** Counts the lines that a text takes as the style sheet of the pages draws it. */
function linesOnCard(line: WrittenLine, width: number, mostLines: number): number {
  const lines = textLines(plainWords(line.words), width - indentOf(line), styleOf(line), mostLines);
  return line.kind === 'item' || line.kind === 'quote' ? Math.max(1, lines) : lines;
}

function indentOf({ kind, depth = 0 }: WrittenLine): number {
  if (kind === 'item') return itemIndent * (1 + depth);
  return kind === 'quote' ? quoteIndent : 0;
}

function styleOf({ kind, words }: WrittenLine): TextStyle {
  const { fontSize } = writtenCard;
  if (kind === 'heading') return { ...writtenHeading, isBold: true };
  if (kind === 'code') return { ...writtenCode, isCode: true };
  // Bold words are wider, so a line with some of them counts as bold: no word of it may be hidden.
  const isBold = words.some((word) => typeof word === 'object' && word.mark === 'strong');
  return { fontSize, isBold };
}

/** The width of a written card that nobody has resized. */
function writtenCardWidth({ fitsWords, description = '' }: VevaviNodeData): number {
  if (!fitsWords) return writtenCard.width;
  const lines = writtenLines(description, writtenCard.mostLines);
  const widths = lines.map((line) => indentOf(line) + textWidth(plainWords(line.words), styleOf(line)));
  return Math.min(writtenCard.width, Math.ceil(Math.max(0, ...widths)) + cardPadding);
}

/** How low a card of this height can be without a line less. */
export const leastHeight = (height: number) =>
  height <= twoLines.height ? Math.min(height, twoLines.leastHeight) : height;

/**
 * What a model has to know of a card that does not show all that is written on it: the height at which it would, if a card
 * can be so high.
 */
export function unseenText({ kind, data }: Pick<VevaviNodeContent, 'kind' | 'data'>): UnseenText {
  if (kind !== 'instruction' || data.draft) return {};
  const { width, height } = estimateVevaviNodeSize({ kind, data });
  const { maxHeight } = vevaviNodeResizeBounds({ kind, data });
  const needed = wholeTextHeight(data, width, maxHeight);
  if (leastHeight(needed) <= height) return {};
  return needed <= maxHeight ? { heightForWholeText: needed } : { textIsCut: true };
}

/** The size in which a written card of this width shows all of its text, if a card can be so high. */
export function sizeForWholeText(data: VevaviNodeData, width: number): Size {
  const { maxHeight } = vevaviNodeResizeBounds({ kind: 'instruction', data });
  return { width, height: Math.min(maxHeight, wholeTextHeight(data, width, maxHeight)) };
}

const wholeTextHeight = (data: VevaviNodeData, width: number, maxHeight: number) =>
  writtenCardHeight(data, width, Math.ceil(maxHeight / writtenCard.lineHeight));

/**
 * The size that a card gets which the user has drawn from one size to another. A text that was seen whole still is when its
 * lines break elsewhere, unless the user has made the card lower by a line or more.
 */
export function sizeWithWholeText(
  { kind, data }: Pick<VevaviNodeContent, 'kind' | 'data'>,
  from: Size,
  to: Size,
): Size {
  if (kind !== 'instruction' || data.draft || data.items?.length) return to;
  const bounds = vevaviNodeResizeBounds({ kind, data });
  const wanted = normalizeVevaviNodeResize(to.width, to.height, bounds);
  if (!wanted || wanted.width === from.width) return to;
  const { lineHeight } = writtenCard;
  // Pages may draw words a little narrower than they are estimated, and the card of a short text fits them.
  const widthBefore = Math.max(from.width, estimateVevaviNodeSize({ kind, data }).width);
  const neededBefore = wholeTextHeight(data, widthBefore, bounds.maxHeight);
  if (neededBefore > from.height || from.height - wanted.height >= lineHeight) return to;
  const needed = wholeTextHeight(data, wanted.width, bounds.maxHeight);
  const wasFitting = from.height - neededBefore < lineHeight && wanted.height - from.height < lineHeight;
  return { ...wanted, height: wasFitting ? needed : Math.max(wanted.height, needed) };
}

/**
 * The height at which a card shows another text as whole as it did the one before, and one that was as high as its words
 * still is. None where it has that already, has not shown all of the earlier text either, or gets its first one.
 */
export function heightForNewText(before: VevaviNodeContent, after: VevaviNodeContent): number | undefined {
  if (before.data.draft || !before.data.description) return undefined;
  const { width, height } = estimateVevaviNodeSize(before);
  const spare = height - sizeForWholeText(before.data, width).height;
  const wasFitting = before.data.height !== undefined && spare >= 0 && spare < writtenCard.lineHeight;
  if (wasFitting) return sizeForWholeText(after.data, estimateVevaviNodeSize(after).width).height;
  const { heightForWholeText, textIsCut } = unseenText(before);
  return heightForWholeText || textIsCut ? undefined : unseenText(after).heightForWholeText;
}

/** The card without the size to which its words have led it. What somebody has given it stays. */
export function withoutGrownSize(node: VevaviNodeContent): VevaviNodeContent {
  const { width, height, ...data } = node.data;
  return data.fitsWords && (width ?? height) !== undefined ? { ...node, data } : node;
}

export interface UnseenText {
  heightForWholeText?: number;
  textIsCut?: true;
}
