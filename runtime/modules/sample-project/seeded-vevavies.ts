/*
 * Holds two ready-made canvases as plain data: where their pictures lie, what these are called and
 * which picture is related to which. Each canvas names image files and the folders that may hold
 * them, but nothing here reads a file or touches a database. Relations point at pictures by index,
 * so the order of a picture list is part of the data. The titles are imported as a type only, so
 * loading this module loads nothing from `sample-project.js`.
 */
import type { Rectangle } from '../../../shared/contracts/foundation.js';
import type { VevaviViewport } from '../../../shared/contracts/vevavi.js';
import type { sampleVevaviTitles } from './sample-project.js';

/**
 * Place and size come from `Rectangle` and so lie beside the texts, not in a nested object.
 */
interface SeededPicture extends Rectangle {
  title: string;
  description: string;
  /** The name of the file in the folder of its canvas. */
  file: string;
}

export interface SeededVevavi {
  key: string;
  title: (typeof sampleVevaviTitles)[number];
  /** The first that has the file holds it. */
  folders: readonly string[];
  viewport: VevaviViewport;
  pictures: readonly SeededPicture[];
  /** The relations of the pictures, by their places in the list. */
  relations: readonly (readonly [source: number, target: number])[];
}

/**
 * The order counts and the compiler cannot guard it: all four are numbers, so a swapped width and
 * height would still compile.
 */
type Frame = readonly [x: number, y: number, width: number, height: number];

/**
 * Turns the short tuple into named fields: [-572, 650, 258, 296] becomes x -572, y 650, width 258
 * and height 296.
 */
function picture(title: string, file: string, [x, y, width, height]: Frame, description: string): SeededPicture {
  return { title, file, x, y, width, height, description };
}

/**
 * Relations count from 0: [4, 5] joins "Scene 1: City Street" to its v2. "Model Fitting: Front"
 * stands last, at 10, yet is the source of [10, 2], [10, 3] and [10, 4]. A picture added anywhere
 * but at the end shifts the places after it, and the relations must be renumbered with it.
 */
const productScenes: SeededVevavi = {
  key: 'product-scenes',
  title: 'Product Scenes',
  folders: ['product-scenes'],
  viewport: { x: 138, y: 128, zoom: 0.46 },
  pictures: [
    picture('IMG_3728.jpg', '01-product-source.jpg', [-572, 650, 258, 296], 'The product as it was photographed.'),
    picture('Pose: Walking', '02-walk.png', [415, 99, 208, 318], 'The model walks, in the same product.'),
    picture(
      'Scene 3: Autumn Park',
      '03-autumn-park.png',
      [423, 507, 222, 338],
      'The same product in a park in autumn.',
    ),
    picture('Scene 2: Cafe', '04-cafe.png', [429, 876, 222, 339], 'The same product in a cafe.'),
    picture('Scene 1: City Street', '05-city-street.png', [434, 1257, 227, 346], 'The same product in a city street.'),
    picture(
      'Scene 1 v2: City Street',
      '06-city-street-v2.png',
      [783, 1272, 219, 335],
      'The city street again, with the product closer to its photo.',
    ),
    picture(
      'Scene 2 v2: Cafe',
      '07-cafe-v2.png',
      [789, 894, 209, 319],
      'The cafe again, with the product closer to its photo.',
    ),
    picture(
      'Scene 3 v2: Autumn Park',
      '08-autumn-park-v2.png',
      [783, 502, 224, 342],
      'The park again, with the product closer to its photo.',
    ),
    picture('Pose: Back', '09-back-view.png', [-172, 73, 222, 348], 'The product from behind, unchanged.'),
    picture('Pose: Side', '10-side-view.png', [126, 81, 219, 342], 'The product from the side, unchanged.'),
    picture(
      'Model Fitting: Front',
      '11-front-view.png',
      [-146, 750, 284, 433],
      'The model wears the product, from which every scene begins.',
    ),
  ],
  relations: [
    [0, 1],
    [1, 2],
    [1, 3],
    [1, 4],
    [4, 5],
    [3, 6],
    [2, 7],
    [0, 8],
    [0, 9],
    [0, 10],
    [10, 2],
    [10, 3],
    [10, 4],
  ],
};

/**
 * Has two folders, so a file is taken from `casting` if it is there and otherwise from
 * `casting-cn`. Picture 3 has two sources, 0 and 1, while the outfits at 4 and 5 hang on 1 alone.
 */
const casting: SeededVevavi = {
  key: 'casting',
  title: 'Casting',
  folders: ['casting', 'casting-cn'],
  viewport: { x: -52.20116078058436, y: 90.46215534407156, zoom: 0.4505891108118312 },
  pictures: [
    picture(
      'Character Face Lock · Chinese Student',
      '1.webp',
      [170, 140, 251, 383],
      'The face that every other picture keeps.',
    ),
    picture(
      'Character Full Body · Chinese Student',
      '2.webp',
      [517, 140, 328, 501],
      'The whole figure, with the same face.',
    ),
    picture(
      'Character Expression Grid · Chinese Student',
      '3.webp',
      [517, 713, 315, 481],
      'Her expressions, side by side.',
    ),
    picture(
      'Character Three Views · Chinese Student',
      '4.webp',
      [941, 140, 622, 475],
      'Front, side and back, for whoever draws her next.',
    ),
    picture('Outfit · Urban Street Casual', '5.webp', [1618, 119, 720, 1113], 'Casual clothes for the street.'),
    picture('Outfit · Navy Silk Pajamas', '6.webp', [967, 676, 607, 939], 'Pajamas of navy silk, for the evening.'),
  ],
  relations: [
    [0, 1],
    [0, 2],
    [0, 3],
    [1, 3],
    [1, 4],
    [1, 5],
  ],
};

/** The canvases of a sample that is made of single pictures. */
export const seededVevavies: readonly SeededVevavi[] = [productScenes, casting];
