import { isRecord, textMember } from '../http/service-route.js';
import type { DrawnPictures } from './drawn-pictures.js';
import { pictureSize } from './illustrator/draw-picture.js';
import { makeVideo } from './illustrator/make-video.js';
import { contentType, type MediaStore } from './media-store.js';
import type { OrderedFormat, PictureMaker } from './picture-maker.js';
import { changeByWords, firstFrame, readPictureTool } from './picture-tools.js';
import { runFfmpeg } from './run-ffmpeg.js';

export interface GenerationOrder {
  kind: 'image' | 'video';
  count: number;
  /** How many pictures of the same words were ordered before: whoever orders again wants another one. */
  before?: number;
  prompt: string;
  aspectRatio: string;
  format: OrderedFormat;
  seconds: number;
  /** Every address among the options: the files to work on. */
  sources: string[];
  /** What the request says, for tools that work on a picture. Kept as data, because orders outlive the services. */
  request?: { name: string; params: Record<string, unknown> };
  /** A film of the user comes back as it is, where a real service would only clean or sharpen it. */
  returnsFilm: boolean;
}

export type GeneratedMedia =
  | { status: 'success'; image: string }
  | { status: 'success'; video: string; poster: string }
  | { status: 'failed'; error: string };

const filmTools: readonly string[] = ['video-watermark-remover', 'ai-video-enhancer'];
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
    request: { name, params },
    returnsFilm: filmTools.includes(name),
  };
}

/** Where generated files go, and who makes the pictures. */
export interface MediaStudio {
  store: MediaStore;
  drawn: DrawnPictures;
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

const usualShape = { image: '1:1', video: '16:9' };

/** None for "auto", or when nothing was chosen. */
const orderedSize = (aspectRatio: string) => (/^\d+:\d+$/.test(aspectRatio) ? pictureSize(aspectRatio) : undefined);

async function generateOne(
  order: GenerationOrder,
  index: number,
  { store, drawn, pictures }: MediaStudio,
): Promise<GeneratedMedia> {
  const { kind, prompt, format, sources, seconds, aspectRatio, request, returnsFilm } = order;
  const tool = request && readPictureTool(request.name, request.params);
  const number = (order.before ?? 0) + index + 1;
  const words = number === 1 ? prompt : `${prompt} (${number})`;
  const files = (await Promise.all(sources.map((url) => pictureAt(url, { store, drawn })))).filter(
    (file) => file !== undefined,
  );
  const [source] = files;
  if (tool && !source) throw new Error('This tool needs a picture to work on');
  const change =
    tool ?? (kind === 'video' ? firstFrame(orderedSize(aspectRatio)) : changeByWords(words, orderedSize(aspectRatio)));
  const picture = source
    ? await change(source, { pictures, format, files })
    : await pictures.draw(words, orderedSize(aspectRatio) ?? pictureSize(usualShape[kind]), format);
  await drawn.note(picture);
  const image = store.add(picture, format === 'png' ? 'png' : 'jpg');
  if (kind === 'image') return { status: 'success', image };
  const film = returnsFilm ? sources.find(isFilm) : undefined;
  return { status: 'success', video: film ?? store.add(await makeVideo(picture, seconds), 'mp4'), poster: image };
}

const isFilm = (url: string) => contentType(url).startsWith('video/');

/** What can be seen of a file: of a film its beginning, of a tune nothing. */
async function pictureAt(
  url: string,
  { store, drawn }: Pick<MediaStudio, 'store' | 'drawn'>,
): Promise<Uint8Array | undefined> {
  const file = store.find(url);
  if (!file || contentType(url).startsWith('audio/')) return undefined;
  if (isFilm(url)) return runFfmpeg({ film: file }, ['-i', 'film', '-frames:v', '1'], 'picture.png');
  return drawn.recognise(file);
}
