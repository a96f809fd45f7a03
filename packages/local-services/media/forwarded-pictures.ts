/*
 * Turns drawing and changing pictures into requests to an OpenAI-compatible image server. Both
 * ways go through one request function, which sends the key, reports failures as readable errors
 * and returns the bytes of the picture. The server is asked for the nearest of a few sizes, and
 * its answer is then scaled and cut to the size and format that were ordered.
 */
import sharp from 'sharp';
import { parseRecord, records } from '../chat/chat-request.js';
import { textMember } from '../http/service-route.js';
import type { PictureSize } from './illustrator/draw-picture.js';
import { isAboutPicture, isClearChange } from './illustrator/unknown-words.js';
import type { OrderedFormat, PictureMaker } from './picture-maker.js';

/** What every server of this kind can draw; others refuse odd sizes. The picture is cut to the wanted shape afterwards. */
const drawnSizes: readonly PictureSize[] = [
  { width: 1_024, height: 1_024 },
  { width: 1_536, height: 1_024 },
  { width: 1_024, height: 1_536 },
];

/** Has an OpenAI-compatible server make the pictures. Older and newer ones answer with the picture or with its address. */
export function forwardedPictures(baseUrl: string, key = process.env.AMBREL_FORWARD_IMAGES_KEY): PictureMaker {
  // The paths begin with a slash, so "/v1/" has to become "/v1" first.
  const base = baseUrl.replace(/\/+$/, '');
  const authorization = key ? { authorization: `Bearer ${key}` } : undefined;

  async function request(path: string, options: RequestInit): Promise<Buffer> {
    let response: Response;
    try {
      response = await fetch(base + path, {
        method: 'POST',
        ...options,
        headers: { ...options.headers, ...authorization },
      });
    } catch (error) {
      // When a connection fails, fetch puts the actual reason into the cause; its own message says
      // little.
      const { message, cause } = error as Error;
      throw new Error(`The picture server at ${base} does not answer: ${cause ?? message}`);
    }
    // Read before the status is checked, because a refusal explains itself in the body.
    const answer = await response.text();
    if (!response.ok) throw new Error(`The picture server refused (${response.status}): ${answer.slice(0, 500)}`);
    const [picture] = records(parseRecord(answer)?.data);
    const data = textMember(picture, 'b64_json');
    if (data) return Buffer.from(data, 'base64');
    const url = textMember(picture, 'url');
    if (!url) throw new Error('The picture server answered without a picture');
    // The base only matters for a relative address; a complete one is taken as it is.
    const file = await fetch(new URL(url, base));
    if (!file.ok) throw new Error(`The picture server does not hand out its picture (${file.status})`);
    return Buffer.from(await file.arrayBuffer());
  }

  return {
    unknownIn: () => undefined,
    knownIn: () => [],
    // Nobody here knows the words of other languages, and the user is asked before anything is paid.
    canChange: (prompt, words, language) =>
      !/en|zh/.test(language) || isClearChange(prompt, words) || isAboutPicture(prompt, words),
    // An order of 1024 x 576 is requested as 1536x1024, then scaled to 1024 x 683 and cut to 576
    // rows.
    async draw(words, size, format) {
      const body = JSON.stringify({ prompt: words, n: 1, size: sizeName(size) });
      return fitted(await request('/images/generations', { headers: { 'content-type': 'application/json' }, body }), {
        ...size,
        format,
      });
    },
    async change(source, words, format, ordered) {
      // Turned upright before it is measured, so that width and height are those people see. They
      // decide the shape when no size was ordered.
      const { data, info } = await sharp(source).rotate().png().toBuffer({ resolveWithObject: true });
      const { width, height } = ordered ?? info;
      // No content type is set here: fetch adds it together with the boundary of the form.
      const body = new FormData();
      body.set('image', new Blob([new Uint8Array(data)], { type: 'image/png' }), 'image.png');
      body.set('prompt', words);
      body.set('n', '1');
      body.set('size', sizeName({ width, height }));
      return fitted(await request('/images/edits', { body }), { width, height, format });
    },
  };
}

function sizeName({ width, height }: PictureSize): string {
  // Logarithms make wide and tall count alike: 3:2 and 2:3 are equally far from a square. On a tie
  // the earlier size stays.
  const shape = Math.log(width / height);
  const distance = (size: PictureSize) => Math.abs(Math.log(size.width / size.height) - shape);
  const nearest = drawnSizes.reduce((best, size) => (distance(size) < distance(best) ? size : best));
  return `${nearest.width}x${nearest.height}`;
}

/**
 * "cover" fills the whole size and cuts off what sticks out, so nothing is distorted or padded.
 */
const fitted = (picture: Buffer, { width, height, format }: PictureSize & { format: OrderedFormat }): Promise<Buffer> =>
  sharp(picture).resize({ width, height, fit: 'cover' }).toFormat(format, { quality: 90 }).toBuffer();
