import type { ArtifactItem } from '../../../../shared/contracts/assets.js';
import type { Rectangle } from '../../../../shared/contracts/foundation.js';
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
  for (const card of cards) paintCard(card, paint);
}

function paintCard(card: PlacedCard, paint: CardPaint): void {
  const { surface, colors, zoom } = paint;
  const { kind, draft, items = [] } = card.node.data;
  const shown = items.slice(0, 6);
  if (draft) {
    surface.strokeStyle = colors.mark;
    surface.lineWidth = 1 / zoom;
    surface.strokeRect(card.x, card.y, card.width, card.height);
  } else if (nodePresentation(kind, items) !== 'assets') {
    fill(card, colors.paper, paint);
    paintLines(card, paint);
  } else if (shown.length === 1) {
    paintAsset(card, shown[0], paint);
  } else {
    fill(card, colors.paper, paint);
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
  for (let line = y + 16; line < y + height - 14; line += 20) surface.fillRect(x + 12, line, width - 24, 7);
}

function paintAsset(place: Rectangle, item: ArtifactItem | undefined, paint: CardPaint): void {
  const picture = item && paint.pictureOf(item);
  if (!picture) {
    fill(place, item?.kind === 'audio' ? paint.colors.paper : paint.colors.surface, paint);
    return;
  }
  // Fills the place and is cut where it is too long, like the pictures of cards.
  const scale = Math.max(place.width / picture.width, place.height / picture.height);
  const width = place.width / scale;
  const height = place.height / scale;
  const [left, top] = [(picture.width - width) / 2, (picture.height - height) / 2];
  paint.surface.drawImage(picture, left, top, width, height, place.x, place.y, place.width, place.height);
}
