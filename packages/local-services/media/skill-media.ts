/*
 * Serves covers for skills, drawn from the words in the requested file name. The kind in the path
 * decides between a still picture and a short film made from one, and the extension must fit it,
 * or the answer is 404. Results stay in memory for as long as the route does.
 */
import type { ServiceRoute } from '../http/service-route.js';
import { drawPicture, type PictureFormat, pictureSize } from './illustrator/draw-picture.js';
import { makeVideo } from './illustrator/make-video.js';
import { contentType, fileAnswer } from './media-store.js';

const formats: Record<string, PictureFormat> = {
  jpg: 'jpeg',
  jpeg: 'jpeg',
  png: 'png',
  webp: 'webp',
  gif: 'gif',
  avif: 'avif',
};
const coverSeconds = 3;

/** Covers for every skill that asks for one, drawn after its name. */
export function skillMediaRoute(): ServiceRoute {
  // Holds promises instead of bytes, so that a request arriving while the same cover is being
  // drawn waits for that drawing.
  const made = new Map<string, Promise<Uint8Array | undefined>>();
  return {
    service: 'skill-media',
    method: 'GET',
    path: '/desktop/:kind/:file',
    async answer(request) {
      const { kind = '', file = '' } = request.names;
      const key = `${kind}/${file}`;
      const making = made.get(key) ?? make(kind, file);
      made.set(key, making);
      const bytes = await making;
      return bytes ? fileAnswer(request, bytes, contentType(file)) : { status: 404 };
    },
  };
}

async function make(kind: string, file: string): Promise<Uint8Array | undefined> {
  // `Trip-Planner.JPG` gives the words "trip planner" and the format `jpeg`.
  const [name = '', extension = ''] = file.toLowerCase().split('.');
  const words = name.replaceAll('-', ' ');
  const size = pictureSize('16:9');
  if (kind === 'coverVideo')
    return extension === 'mp4' ? makeVideo(await drawPicture(words, size), coverSeconds) : undefined;
  const format = formats[extension];
  return format && (kind === 'coverImage' || kind === 'sourceImage') ? drawPicture(words, size, format) : undefined;
}
