/*
 * Paints cards onto a 2D surface as simplified blocks, lines and pictures. Each card takes one of
 * four forms: an outline for a draft, grey lines for text, one picture, or a grid of up to six.
 * The caller supplies colours, zoom, the marking test and the picture lookup, and must already
 * have set the surface's transform to canvas coordinates.
 */
import type { ArtifactItem } from '../../../../shared/contracts/assets.js';
import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import { isLongerThanCard } from '../../../../shared/vevavi/vevavi-node-geometry.js';
import { nodePresentation } from '../../node/node-presentation.js';
import type { PlacedCard } from './placed-cards.js';

export interface CardColors {
  surface: string;
  paper: string;
  line: string;
  mark: string;
}

export interface CardPaint {
  surface: CanvasRenderingContext2D;
  colors: CardColors;
  zoom: number;
  isMarked(card: PlacedCard): boolean;
  pictureOf(item: ArtifactItem): (CanvasImageSource & { width: number; height: number }) | undefined;
}

/** Draws cards in canvas coordinates, as far as they can be made out from far away. */
export function paintCards(cards: PlacedCard[], paint: CardPaint): void {
  // A card is finished, mark included, before the next begins, so the caller's order decides which
  // one covers the other.
  for (const card of cards) paintCard(card, paint);
}

function paintCard(card: PlacedCard, paint: CardPaint): void {
  const { surface, colors, zoom } = paint;
  const { kind, draft, items = [] } = card.node.data;
  const shown = items.slice(0, 6);
  if (draft) {
    surface.strokeStyle = colors.mark;
    // The surface is scaled by the zoom, so dividing by it keeps the line equally thin on the
    // screen: at zoom 0.1 it is 10 units wide.
    surface.lineWidth = 1 / zoom;
    surface.strokeRect(card.x, card.y, card.width, card.height);
  } else if (nodePresentation(kind, items) !== 'assets') {
    fill(card, colors.paper, paint);
    paintLines(card, paint);
  } else if (shown.length === 1) {
    paintAsset(card, shown[0], paint, isLongerThanCard);
  } else {
    fill(card, colors.paper, paint);
    // Two rows, filled from the left: five items give three columns, and the fourth item starts
    // the second row.
    const columns = Math.ceil(shown.length / 2);
    const width = card.width / columns;
    const height = card.height / 2;
    for (const [index, item] of shown.entries()) {
      const place = { x: card.x + (index % columns) * width, y: card.y + Math.floor(index / columns) * height };
      paintAsset({ x: place.x + 7, y: place.y + 7, width: width - 14, height: height - 14 }, item, paint);
    }
  }
  if (paint.isMarked(card)) {
    surface.strokeStyle = colors.mark;
    surface.lineWidth = 2 / zoom;
    surface.strokeRect(card.x, card.y, card.width, card.height);
  }
}

function fill({ x, y, width, height }: Rectangle, color: string, { surface }: CardPaint): void {
  surface.fillStyle = color;
  surface.fillRect(x, y, width, height);
}

/** Paints a text that is too small to read as a few grey lines. */
function paintLines({ x, y, width, height }: Rectangle, { surface, colors }: CardPaint): void {
  surface.fillStyle = colors.line;
  // A card 112 high gets five bars, at 16, 36, 56, 76 and 96; one of 30 or less gets none.
  for (let line = y + 16; line < y + height - 14; line += 20) surface.fillRect(x + 12, line, width - 24, 7);
}

function paintAsset(
  place: Rectangle,
  item: ArtifactItem | undefined,
  paint: CardPaint,
  isWhole: (aspectRatio: number) => boolean = () => false,
): void {
  const picture = item && paint.pictureOf(item);
  if (!picture) {
    fill(place, item?.kind === 'audio' ? paint.colors.paper : paint.colors.surface, paint);
    return;
  }
  // Fills the place and is cut where it is longer, or lies whole in its corner, like the pictures of cards.
  const across = place.width / picture.width;
  const down = place.height / picture.height;
  const scale = isWhole(picture.width / picture.height) ? Math.min(across, down) : Math.max(across, down);
  const width = Math.min(place.width, scale * picture.width);
  const height = Math.min(place.height, scale * picture.height);
  // The part cut away is shared by both sides: a 96 by 48 picture filling a place of 48 by 48 has
  // scale 1 and is read from x 24. Shown whole, its scale is 0.5, nothing is cut, and it takes the
  // upper 24.
  const [left, top] = [(picture.width - width / scale) / 2, (picture.height - height / scale) / 2];
  paint.surface.drawImage(picture, left, top, width / scale, height / scale, place.x, place.y, width, height);
}
