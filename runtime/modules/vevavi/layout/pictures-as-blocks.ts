import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import type { VevaviNode, VevaviNodeMove } from '../../../../shared/contracts/vevavi.js';
import { listsByKey } from '../../../../shared/values/lists-by-key.js';
import { liesOn } from '../../../../shared/vevavi/lies-on.js';
import { RectangleGrid } from '../../../../shared/vevavi/rectangle-grid.js';
import { hasTitleAbove } from '../domain/vevavi-node-text.js';
import { type CardBlocks, cardsAsBlocks } from './cards-as-blocks.js';
import { boundsOf, overlapOf } from './rectangles.js';
import { areEven, clearGaps } from './usual-gap.js';
import { placementGap } from './vevavi-fragment-placement.js';
import type { VevaviLayoutInput } from './vevavi-layout.js';
import { type VevaviCard, vevaviCard } from './vevavi-layout-coordinates.js';

/** How much of the height of a title may reach over the lower edge of its picture. With more, it is a caption. */
const mostBelow = 0.25;
/** How far below its picture a caption may stand. */
const farthestCaption = 110;
/** Where no caption stands clear of its picture yet. */
const captionGap = 8;

interface Card extends VevaviCard {
  groupId: string | undefined;
  isText: boolean;
  /** A text without a title above it may be the caption of a picture. */
  isPlain: boolean;
}

export interface PictureBlocks extends CardBlocks {
  /** The positions of pictures, and those that what belongs to them has then. */
  withParts(positions: readonly VevaviNodeMove[]): VevaviNodeMove[];
}

/**
 * Prepares a layout in which each picture stands for what lies on it and for its captions. What lies on it keeps its place
 * there, and captions begin at its left edge, as far below it as is usual in their group.
 */
export function picturesAsBlocks({ nodes, edges, measuredSizes }: VevaviLayoutInput): PictureBlocks {
  const cards = nodes
    .filter(({ kind }) => kind !== 'group')
    .map(
      (node): Card => ({
        ...vevaviCard(node, measuredSizes),
        groupId: node.groupId,
        isText: isText(node),
        isPlain: isText(node) && !hasTitleAbove(node.data),
      }),
    );
  const pictures = cards.filter((card) => !card.isText);
  const grid = new RectangleGrid(pictures, farthestCaption);
  const pictureOf = new Map<Card, Card>();
  const captionsOf = new Map<Card, Card[]>();
  const nearTo = (card: Card) =>
    grid
      .numbersAt(card)
      .map((number) => pictures[number]!)
      .filter((picture) => picture !== card && picture.groupId === card.groupId);
  const headed = groupsWithHeadings(cards.filter(({ isPlain }) => isPlain).map((text) => [text, nearTo(text)]));
  for (const card of cards) {
    const near = nearTo(card);
    // Whatever was laid over a text or its picture since.
    const exact = card.isPlain ? near.find((picture) => isCaptionOf(picture, card)) : undefined;
    if (card.isText && !exact && isBesidePicture(card, near)) continue;
    const ground = exact ? undefined : groundOf(card, near);
    const captioned =
      exact ?? (card.isPlain && !ground ? pictureAbove(card, near, headed.has(card.groupId)) : undefined);
    const picture = ground ?? captioned;
    if (picture) pictureOf.set(card, picture);
    if (captioned) captionsOf.set(captioned, [...(captionsOf.get(captioned) ?? []), card]);
  }
  // Where only one of a row has a text below it, wider than the picture, that is a card of its own: the others make no room for it.
  const captioned = new Set(captionsOf.keys());
  for (const [picture, captions] of [...captionsOf]) {
    if (captions.every(({ width }) => width <= picture.width) || isInCompany(picture, pictures, captioned)) continue;
    for (const card of captions) pictureOf.delete(card);
    captionsOf.delete(picture);
  }
  const columns = columnsOfMoved(captionsOf, cards);
  for (const [picture, x] of columns) picture.x = x;
  const places = captionsInPlace(captionsOf);

  const blockOf = new Map<string, string>();
  const parts = new Map<string, (Point & { nodeId: string })[]>();
  const extents = new Map<string, Rectangle>();
  for (const [card, picture] of pictureOf) {
    // Each lies on a larger one, so this comes to an end.
    let block = picture;
    for (let below = pictureOf.get(block); below; below = pictureOf.get(block)) block = below;
    const { nodeId } = block;
    const place = places.get(card) ?? card;
    blockOf.set(card.nodeId, nodeId);
    extents.set(nodeId, boundsOf([extents.get(nodeId) ?? block, { ...card, x: place.x, y: place.y }]));
    const apart = { x: Math.round(place.x) - Math.round(block.x), y: Math.round(place.y) - Math.round(block.y) };
    parts.set(nodeId, [...(parts.get(nodeId) ?? []), { nodeId: card.nodeId, ...apart }]);
  }
  const widths = evenWidths(pictures, extents);
  const columnOf = new Map([...columns].map(([{ nodeId }, x]) => [nodeId, x]));
  return {
    // Pictures stand in line, whatever reaches over their left or upper edge.
    ...cardsAsBlocks({
      nodes: nodes.map((node) => {
        const x = columnOf.get(node.id);
        return x === undefined ? node : { ...node, position: { ...node.position, x } };
      }),
      edges,
      blockOf,
      sizeOf({ id, position }) {
        const { x, y, width, height } = extents.get(id)!;
        return { width: widths.get(id) ?? x + width - position.x, height: y + height - position.y };
      },
    }),
    withParts: (positions) =>
      positions.flatMap(({ nodeId, x, y }) => [
        { nodeId, x, y },
        ...(parts.get(nodeId) ?? []).map((part) => ({ nodeId: part.nodeId, x: x + part.x, y: y + part.y })),
      ]),
  };
}

/** Whether at least half of the pictures in its row have captions. */
function isInCompany(picture: Card, pictures: readonly Card[], captioned: ReadonlySet<Card>): boolean {
  const isBeside = ({ groupId, x, y, width, height }: Card) =>
    groupId === picture.groupId &&
    Math.min(bottomOf(picture), y + height) - Math.max(picture.y, y) >= Math.min(height, picture.height) / 2 &&
    Math.max(x - picture.x - picture.width, picture.x - x - width) < 420;
  const row = pictures.filter(isBeside);
  return 2 * row.filter((other) => captioned.has(other)).length >= row.length;
}

/** Where pictures stood that were moved sideways, away from their captions, which still stand in the column of others. */
function columnsOfMoved(captionsOf: ReadonlyMap<Card, readonly Card[]>, cards: readonly Card[]): Map<Card, number> {
  return new Map(
    [...captionsOf].flatMap(([picture, captions]) => {
      const { x } = captions[0]!;
      const isColumn = (start: number) =>
        cards.some(
          (card) =>
            card !== picture && card.groupId === picture.groupId && !captions.includes(card) && areEven(card.x, start),
        );
      const isMoved = Math.abs(x - picture.x) > placementGap / 2 && captions.every((caption) => areEven(caption.x, x));
      return isMoved && isColumn(x) && !isColumn(picture.x) ? [[picture, x] as const] : [];
    }),
  );
}

/**
 * Pictures of one width stand at one distance, although their captions reach over them by a little more or less. They make no
 * room for one that would still be clear of the next without it.
 */
function evenWidths(pictures: readonly Card[], extents: ReadonlyMap<string, Rectangle>): Map<string, number> {
  const captioned = pictures.flatMap(({ nodeId, groupId, x, width }) => {
    const extent = extents.get(nodeId);
    if (!extent) return [];
    const whole = extent.x + extent.width - x;
    return { nodeId, alike: `${groupId} ${width}`, needed: whole - width > placementGap - captionGap ? whole : width };
  });
  const widest = listsByKey(captioned.map(({ alike, needed }) => [alike, needed]));
  return new Map(captioned.map(({ nodeId, alike }) => [nodeId, Math.max(...widest.get(alike)!)]));
}

/**
 * Captions that stand in line stay so, below the highest picture of their row. Others follow their pictures, all as closely. Those of one picture keep their distances towards one another.
 */
function captionsInPlace(captionsOf: ReadonlyMap<Card, readonly Card[]>): Map<Card, Point> {
  const topOf = (picture: Card) => Math.min(...captionsOf.get(picture)!.map(({ y }) => y));
  const inLine = (row: readonly Card[]) => {
    const unlevel = spreadOf(row.map(topOf));
    const uneven = spreadOf(row.map((picture) => topOf(picture) - bottomOf(picture)));
    const areAlike = spreadOf(row.map(({ height }) => height)) <= 2 * placementGap && !areEven(uneven, 0);
    return areAlike || unlevel <= Math.max(placementGap, uneven) ? [row] : rowsOf(row, 0);
  };
  const groups = listsByKey([...captionsOf.keys()].map((picture) => [picture.groupId, picture]));
  const places = [...groups.values()].flatMap((group) => {
    const rows = rowsOf(group, farthestCaption).flatMap(inLine);
    const gapsBelow = rows.flatMap((row) => {
      const height = heightOf(row);
      return row.map((picture) => topOf(picture) - picture.y - height);
    });
    const clear = clearGaps(gapsBelow);
    const usual = clear[(clear.length - 1) >> 1] ?? captionGap;
    return rows.flatMap((row) => {
      const top = heightOf(row) + usual;
      return row.flatMap((picture) =>
        captionsOf
          .get(picture)!
          .map((card) => [card, { x: picture.x, y: picture.y + top + card.y - topOf(picture) }] as const),
      );
    });
  });
  return new Map(places);
}

const spreadOf = (values: readonly number[]) => Math.max(...values) - Math.min(...values);
const bottomOf = ({ y, height }: Rectangle) => y + height;
const heightOf = (row: readonly Rectangle[]) => Math.max(...row.map(({ height }) => height));

/** Pictures that stand beside one another, none of them much lower than the others. */
function rowsOf(pictures: readonly Card[], mostLower: number): Card[][] {
  const left = new Set(pictures.toSorted((one, other) => other.height - one.height));
  return [...left].flatMap((highest) => {
    if (!left.has(highest)) return [];
    const isBeside = ({ y, height }: Card) =>
      Math.min(bottomOf(highest), y + height) - Math.max(highest.y, y) >= height / 2;
    const row = [...left].filter((picture) => isBeside(picture) && highest.height - picture.height <= mostLower);
    for (const picture of row) left.delete(picture);
    return [row];
  });
}

const isText = ({ kind, data }: VevaviNode) => kind === 'instruction' && !data.draft;
const areaOf = ({ width, height }: Rectangle) => width * height;

/**
 * The smallest picture on which the card was laid. One that only reaches over it, as over a photo that was made larger, was not.
 * Titles may reach over its sides.
 */
function groundOf(card: Card, pictures: readonly Card[]): Card | undefined {
  const isLaidOn = (picture: Card) => {
    const common = overlapOf(card, picture);
    if (!card.isText) return common > 0.9 * areaOf(card);
    const below = card.y + card.height - picture.y - picture.height;
    return common > 0.5 * areaOf(card) && below <= mostBelow * card.height;
  };
  return pictures
    .filter((picture) => liesOn(card, picture) && isLaidOn(picture))
    .sort((one, other) => areaOf(one) - areaOf(other))[0];
}

/** Whether a text stands under the picture as captions do that were put in line. */
function isCaptionOf(picture: Card, text: Card): boolean {
  const gap = text.y - picture.y - picture.height;
  return areEven(text.x, picture.x) && gap >= 0 && gap < placementGap;
}

/** Whether a text stands in the row of a picture, as those do that were put in line. There it is a card of its own. */
function isBesidePicture(text: Card, pictures: readonly Card[]): boolean {
  const level = pictures.filter((picture) => areEven(picture.y, text.y));
  const gapTo = ({ x, width }: Card) => text.x - x - width;
  return (
    level.some((picture) => gapTo(picture) >= 0 && gapTo(picture) <= placementGap) &&
    !level.some((picture) => overlapOf(text, picture) > 0)
  );
}

/** The groups in which more texts stand close above a picture than below one. In a storyboard, a few may come to do so by hand. */
function groupsWithHeadings(texts: readonly (readonly [text: Card, near: readonly Card[]])[]): Set<string | undefined> {
  const votes = listsByKey(
    texts.map(([text, near]) => {
      const { gapAbove, gapBelow } = gapsInColumn(text, near);
      return [text.groupId, Math.sign(gapAbove - gapBelow) || 0];
    }),
  );
  return new Set(
    [...votes].flatMap(([groupId, each]) => (each.reduce((sum, vote) => sum + vote, 0) > 0 ? [groupId] : [])),
  );
}

/** How far below a text the next picture of its column begins, and how far above it the last one ends. */
function gapsInColumn(text: Card, pictures: readonly Card[]) {
  const inColumn = pictures.filter((picture) => {
    const common = Math.min(text.x + text.width, picture.x + picture.width) - Math.max(text.x, picture.x);
    return text.width <= 2 * picture.width && 2 * common >= Math.min(text.width, picture.width);
  });
  const gapTo = (picture: Card) => text.y - picture.y - picture.height;
  // Not the one that was laid over the text and its picture since.
  const wayTo = (picture: Card) => Math.abs(gapTo(picture)) + Math.abs(text.x - picture.x);
  const [above] = inColumn
    .filter((picture) => gapTo(picture) >= (mostBelow - 1) * Math.min(text.height, picture.height))
    .sort((one, other) => wayTo(one) - wayTo(other));
  const gapsBelow = inColumn.map((picture) => picture.y - text.y - text.height).filter((gap) => gap >= 0);
  return { above, gapAbove: above ? gapTo(above) : Infinity, gapBelow: Math.min(...gapsBelow) };
}

/** The picture of which a text is the caption. It may also be the heading of the lower one, or stand beside another. */
function pictureAbove(text: Card, pictures: readonly Card[], areHeadings: boolean): Card | undefined {
  const { above, gapAbove, gapBelow } = gapsInColumn(text, pictures);
  if (!above || gapAbove < placementGap) return above;
  const isBeside = pictures.some(({ x, y, width, height }) => {
    const gap = text.x - x - width;
    return gap >= 0 && gap < gapAbove && text.y >= y && text.y + text.height <= y + height;
  });
  return isBeside || (areHeadings && gapBelow < gapAbove) ? undefined : above;
}
