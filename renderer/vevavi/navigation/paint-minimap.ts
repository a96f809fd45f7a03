/*
 * Draws the minimap from scratch on each call. Every card is placed through the given area and
 * filled as a small rectangle, the selected ones are outlined above all the fills, and last a mask
 * darkens what lies outside the current view. The caller brings the cards, the view and the area,
 * and nothing is kept between calls.
 */
import type { Rectangle } from '../../../shared/contracts/foundation.js';
import type { VevaviViewport } from '../../../shared/contracts/vevavi.js';
import type { PlacedCard } from '../flow/far/placed-cards.js';
import { paintColor } from '../flow/far/repaint.js';
import { onScreen } from '../rules/rectangles.js';
import { vevaviColors } from '../rules/vevavi-colors.js';
import { minimapSize } from './minimap-area.js';

const { width, height } = minimapSize;
/** A card of a large canvas would be too small to see. */
const leastCard = 1.5;

export function paintMinimap(
  canvas: HTMLCanvasElement,
  area: VevaviViewport,
  shown: { cards: readonly PlacedCard[]; view: Rectangle; selectedNodeIds: readonly string[] },
): void {
  const surface = canvas.getContext('2d');
  if (!surface) return;
  const sharpness = window.devicePixelRatio;
  // Also empties it.
  canvas.width = width * sharpness;
  canvas.height = height * sharpness;
  // Setting the size has also reset the transform, so this scale does not add up over repeated
  // paints.
  surface.scale(sharpness, sharpness);
  const styles = getComputedStyle(canvas);
  const color = (name: keyof typeof vevaviColors) => paintColor(styles, vevaviColors[name]);
  const colors = { instruction: color('minimapInstruction'), other: color('minimapNode') };
  const selected = new Set(shown.selectedNodeIds);
  // Outlines wait until every card is filled, or a later card could cover them.
  const outlined: Rectangle[] = [];
  for (const card of shown.cards) {
    const { id, data } = card.node;
    const place = onScreen(card, area);
    // A group is the ground below its cards.
    const isGround = data.kind === 'instruction' || data.kind === 'group';
    surface.fillStyle = isGround ? colors.instruction : colors.other;
    surface.fillRect(place.x, place.y, Math.max(place.width, leastCard), Math.max(place.height, leastCard));
    if (selected.has(id)) outlined.push(place);
  }
  surface.strokeStyle = color('minimapSelectedStroke');
  surface.lineWidth = 1.5;
  for (const place of outlined) surface.strokeRect(place.x, place.y, place.width, place.height);

  const view = onScreen(shown.view, area);
  surface.beginPath();
  surface.rect(0, 0, width, height);
  surface.rect(view.x, view.y, view.width, view.height);
  surface.fillStyle = color('minimapMask');
  // The view lies within both rectangles, so evenodd leaves it clear; the rest of the minimap lies
  // within one and is filled.
  surface.fill('evenodd');
  surface.strokeStyle = color('minimapMaskStroke');
  surface.strokeRect(view.x, view.y, view.width, view.height);
}
