import { isRecord, textMember } from '../http/service-route.js';
import { pictureSize } from './illustrator/draw-picture.js';
import { makeVideo } from './illustrator/make-video.js';
import type { MediaStore } from './media-store.js';
import type { OrderedFormat, PictureMaker } from './picture-maker.js';
import { changeByWords, firstFrame, type PictureTool, readPictureTool } from './picture-tools.js';

export interface GenerationOrder {
  kind: 'image' | 'video';
  count: number;
  prompt: string;
  aspectRatio: string;
  format: OrderedFormat;
  seconds: number;
  /** Every address among the options: the files to work on. */
  sources: string[];
  tool?: PictureTool;
}

export type GeneratedMedia =
  | { status: 'success'; image: string }
  | { status: 'success'; video: string; poster: string }
  | { status: 'failed'; error: string };

const videoAgents = /video|kling|wan-ai|seedance|sulphur|vidu|veo|happyhorse|minimax|hailuo/i;

const usualSeconds = 5;

/** What the request wants made; `undefined` when it is none. */
export function readOrder(body: unknown): GenerationOrder | undefined {
  const { agent, params } = isRecord(body) ? body : {};
  const name = textMember(agent, 'name');
  if (!name || !isRecord(params)) return undefined;
  const number = (value: unknown, otherwise: number) => Number.parseFloat(String(value)) || otherwise;
  return {
    kind: videoAgents.test(name) ? 'video' : 'image',
    count: Math.max(1, Math.floor(number(params.batchCount, 1))),
    prompt: textMember(params, 'textDescription') ?? name,
    aspectRatio: textMember(params, 'aspectRatio') ?? '',
    format: textMember(params, 'output-format') === 'png' ? 'png' : 'jpeg',
    seconds: number(params.duration, usualSeconds),
    sources: Object.values(params)
      .flat()
      .filter((value): value is string => typeof value === 'string' && value.startsWith('https://')),
    tool: readPictureTool(name, params),
  };
}

/** Where generated files go, and who makes the pictures. */
export interface MediaStudio {
  store: MediaStore;
  pictures: PictureMaker;
}

export function generateMedia(order: GenerationOrder, studio: MediaStudio): Promise<GeneratedMedia[]> {
  const places = Array.from({ length: order.count }, (_, index) => index);
  return Promise.all(
    places.map((index) =>
      generateOne(order, index, studio).catch((error: Error) => ({ status: 'failed' as const, error: error.message })),
    ),
  );
}

/** None for "auto", or when nothing was chosen. */
const orderedSize = (aspectRatio: string) => (/^\d+:\d+$/.test(aspectRatio) ? pictureSize(aspectRatio) : undefined);

async function generateOne(
  order: GenerationOrder,
  index: number,
  { store, pictures }: MediaStudio,
): Promise<GeneratedMedia> {
  const { kind, prompt, format, sources, seconds, aspectRatio, tool } = order;
  const words = index === 0 ? prompt : `${prompt} (${index + 1})`;
  const files = sources.flatMap((url) => store.find(url) ?? []);
  const [source] = files;
  if (tool && !source) throw new Error('This tool needs a picture to work on');
  const change = tool ?? (kind === 'video' ? firstFrame : changeByWords(words, orderedSize(aspectRatio)));
  const picture = source
    ? await change(source, { pictures, format, files })
    : await pictures.draw(words, pictureSize(aspectRatio), format);
  const image = store.add(picture, format === 'png' ? 'png' : 'jpg');
  if (kind === 'image') return { status: 'success', image };
  return { status: 'success', video: store.add(await makeVideo(picture, seconds), 'mp4'), poster: image };
}
