/*
 * Builds home desktops with a working material library of different sizes behind them, plus one
 * whose listing fails. `manyMaterials` makes items by going round a short list of pictures, and
 * `library` wraps a list of items into a scene. The items are made when the module loads; the
 * desktop and its `LivingLibrary` are made each time a scene is called.
 */
import type { MaterialLibraryItem } from '../../shared/contracts/assets.js';
import type { FakeAmbrelDesktop } from './fake-ambrel-desktop.js';
import { home } from './home-scenes.js';
import { LivingLibrary, material } from './living-library.js';
import { picture, previewSnapshot } from './preview-workspace.js';

// Press `.project__open`, then `[data-diagnostic-action=open-material-library]`.

const pictures: [file: string, name: string, size: [width: number, height: number]][] = [
  ['morning', 'Morning window', [1440, 960]],
  ['jar', 'Celadon jar', [1200, 1200]],
  ['ferry', 'Ferry at dusk', [1600, 900]],
  ['persimmon', 'Six persimmons', [1440, 960]],
  ['stairs', 'Stairs to the sea', [900, 1200]],
  ['cloth', 'Indigo flowers', [1440, 960]],
  ['radio', 'Radio', [1440, 960]],
  ['night', 'Night, two cups', [1440, 960]],
  ['tea', 'Tea hills', [1280, 854]],
  ['clay', 'Noon, clay court', [1440, 960]],
  ['water', '静水 — a name that goes on for longer than any picture is wide', [1440, 960]],
];

export function manyMaterials(count: number): MaterialLibraryItem[] {
  return Array.from({ length: count }, (_, index) => {
    // Goes round the eleven pictures, and the round gives the number. Index 2 is 'Ferry at dusk',
    // index 13 is 'Ferry at dusk 2', and the last of 2,500 is 'Ferry at dusk 228'.
    const [file, name, [width, height]] = pictures[index % pictures.length]!;
    const number = Math.floor(index / pictures.length);
    // The ids come from the index, since the default ones of `material` come from the name. Every
    // fifth item is a favorite, beginning with the first.
    return material(number > 0 ? `${name} ${number + 1}` : name, {
      assetId: `asset-${index}`,
      versionId: `version-${index}`,
      fileName: `${file}.png`,
      previewUrl: picture(file),
      width,
      height,
      favorite: index % 5 === 0,
    });
  });
}

/**
 * An explicit `undefined` is needed to take away a default of `material`, such as the width of a
 * picture from a sound.
 */
const others: MaterialLibraryItem[] = [
  material('Rain on bamboo', { kind: 'audio', fileName: 'rain.mp3', width: undefined, height: undefined }),
  material('Launch page', { kind: 'html', fileName: 'launch.html', width: undefined, height: undefined }),
  material('Lost harbour', { integrityStatus: 'offline', downloadable: undefined }),
];

function library(items: MaterialLibraryItem[]): () => FakeAmbrelDesktop {
  return () => {
    const desktop = home();
    // The instance is not kept here: it registers its answers with the desktop, and these hold on
    // to it.
    new LivingLibrary(desktop, previewSnapshot(), items);
    return desktop;
  };
}

export const libraryScenes: Readonly<Record<string, () => FakeAmbrelDesktop>> = {
  library: library([...manyMaterials(11), ...others]),
  'short-library': library(manyMaterials(50)),
  'long-library': library(manyMaterials(2_500)),
  'full-library': library(manyMaterials(5_000)),
  'empty-library': library([]),
  'lost-library': () => {
    const desktop = library([])();
    // Set after the library has registered its own listing, because this scene depends on the
    // later answer being the one that counts.
    desktop.answer('listMaterialLibrary', async () => {
      throw new Error('The runtime has ended');
    });
    return desktop;
  },
};
