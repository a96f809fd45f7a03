import type { ArtifactItem } from '../../../../shared/contracts/assets.js';
import { pictureCopyAddress, smallestPictureCopy } from '../../../../shared/files/picture-copy.js';
import { PreviewLoader } from '../../../app/bridge/preview-loader.js';

/** Larger than a card is ever painted. */
const pictureWidth = 96;
/** Some 50 MB. */
const mostPictures = 2_000;

/** Small copies of the pictures on cards, by item id. */
const pictures = new Map<string, ImageBitmap>();

export function cardPicture({ id }: ArtifactItem): ImageBitmap | undefined {
  return pictures.get(id);
}

async function remember(itemId: string, image: HTMLImageElement): Promise<void> {
  const picture = await createImageBitmap(image, { resizeWidth: pictureWidth, resizeQuality: 'medium' });
  pictures.set(itemId, picture);
  const [oldest] = pictures.keys();
  if (pictures.size <= mostPictures || oldest === undefined) return;
  pictures.get(oldest)?.close();
  pictures.delete(oldest);
}

/** Copies the pictures of the cards that are elements now and are about to be painted. */
export async function copyShownPictures(flow: Element): Promise<void> {
  // One after the other: together they would hold up the very move that made the copies necessary.
  for (const image of flow.querySelectorAll<HTMLImageElement>('.asset-tile > img')) {
    const itemId = image.closest<HTMLElement>('.asset-tile')?.dataset.itemId;
    const isNew = itemId !== undefined && !pictures.has(itemId);
    if (isNew && image.complete && image.naturalWidth > 0) await remember(itemId, image);
  }
}

/** Loads what is not there yet, in turn with the pictures of all other cards. Answers how to stop. */
export function loadCardPictures(items: ArtifactItem[], onPicture: () => void): () => void {
  const stops = items
    .filter(({ id, kind, previewUrl }) => kind === 'image' && previewUrl && !pictures.has(id))
    .map((item) => loadPicture(item, onPicture));
  return () => {
    for (const stop of stops) stop();
  };
}

function loadPicture(item: ArtifactItem, onPicture: () => void): () => void {
  const loader = new PreviewLoader();
  const stop = loader.subscribe(() => {
    const { src } = loader.getState();
    if (!src) return;
    const image = new Image();
    image.onload = async () => {
      loader.onLoad();
      await remember(item.id, image);
      onPicture();
    };
    image.onerror = loader.onError;
    image.src = src;
  });
  loader.update(pictureCopyAddress(item, smallestPictureCopy), true);
  return stop;
}
