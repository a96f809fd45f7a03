import type { Frame, PlacedCard } from './lay-out-cards.js';

export interface ReadCard extends PlacedCard {
  isText: boolean;
}

/** How far below its picture a caption begins at most. */
const farthestBelow = 48;

/** The captions of each picture, by its id: texts right below it that have no lines of their own. */
export function captionsOf(
  cards: readonly ReadCard[],
  relations: readonly { source: string; target: string }[],
): Map<string, PlacedCard[]> {
  const related = new Set(relations.flatMap(({ source, target }) => [source, target]));
  const pictures = cards.filter(({ isText }) => !isText);
  const captions = new Map<string, PlacedCard[]>();
  for (const text of cards) {
    if (!text.isText || related.has(text.id)) continue;
    const inColumn = pictures.filter((picture) => picture.groupId === text.groupId && isInColumn(text, picture));
    const [above] = inColumn
      .map((picture) => ({ id: picture.id, gap: text.y - picture.y - picture.height }))
      .filter(({ gap }) => gap > -text.height / 2 && gap <= farthestBelow)
      .sort((one, other) => one.gap - other.gap);
    // A text that is closer to the picture below it is the heading of that.
    const isHeading = (picture: Frame) => {
      const gap = picture.y - text.y - text.height;
      return gap >= 0 && above !== undefined && gap < above.gap;
    };
    if (above && !inColumn.some(isHeading)) captions.set(above.id, [...(captions.get(above.id) ?? []), text]);
  }
  return captions;
}

function isInColumn(text: Frame, picture: Frame): boolean {
  const common = Math.min(text.x + text.width, picture.x + picture.width) - Math.max(text.x, picture.x);
  return text.width <= 2 * picture.width && 2 * common >= Math.min(text.width, picture.width);
}
