/// <reference types="vite/client" />
import { contactSheet } from '../../renderer/screens/material-library/contact-sheet.js';
import { manyMaterials } from '../../renderer/testing/library-scenes.js';

// The pictures of the library and nothing else, in the same places and sizes.

const materials = manyMaterials(Number(new URLSearchParams(location.search).get('materials')));
const grid = document.querySelector<HTMLElement>('#grid')!;
/**
 * A missing side counts as 1, so a material without sizes is laid out as a square.
 */
const ratios = materials.map(({ width = 1, height = 1 }) => width / height);
const { boxes } = contactSheet(ratios, grid.clientWidth);
// Boxes are found by the index of the material, so contactSheet has to return one for each ratio,
// in the same order.
for (const [index, { previewUrl = '' }] of materials.entries()) {
  const picture = document.createElement('img');
  const { left, top, width, height } = boxes[index]!;
  picture.src = previewUrl;
  picture.style.cssText = `left:${left}px;top:${top}px;width:${width}px;height:${height}px`;
  grid.append(picture);
}
