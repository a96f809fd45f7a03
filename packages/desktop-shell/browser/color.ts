/*
 * Turns a colour such as #ff8000 into channels from 0 to 255, here 255, 128 and 0, and throws on
 * any other form.
 */
import type { Color } from './protocol.js';

export function parseColor(hex: string): Color {
  const [, red, green, blue] = /^#([\da-f]{2})([\da-f]{2})([\da-f]{2})$/i.exec(hex) ?? [];
  if (!red || !green || !blue) throw new Error(`A colour is written as #rrggbb, not as ${hex}`);
  return { r: Number.parseInt(red, 16), g: Number.parseInt(green, 16), b: Number.parseInt(blue, 16) };
}
