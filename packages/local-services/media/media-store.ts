/*
 * Holds files in memory and serves them over HTTP. An added file gets a random name whose
 * extension records its type, and its address ends in that name. The route looks the name up
 * again, derives the content type from the extension and answers with the whole file or one range
 * of its bytes.
 */
import type { ServiceAnswer, ServiceRequest, ServiceRoute } from '../http/service-route.js';
import { localMediaHost } from '../media-network.js';

const types: Record<string, string> = {
  jpg: 'image/jpeg',
  png: 'image/png',
  webp: 'image/webp',
  gif: 'image/gif',
  avif: 'image/avif',
  mp4: 'video/mp4',
  webm: 'video/webm',
  mov: 'video/quicktime',
  wav: 'audio/wav',
  mp3: 'audio/mpeg',
  ogg: 'audio/ogg',
  m4a: 'audio/mp4',
  aac: 'audio/aac',
  flac: 'audio/flac',
};
const address = `https://${localMediaHost}/`;

/** Generated and uploaded files. They live as long as the services: the application keeps copies of its own. */
export class MediaStore {
  readonly #files = new Map<string, Uint8Array>();

  add(bytes: Uint8Array, extension: string): string {
    const name = `${crypto.randomUUID()}.${extension}`;
    this.#files.set(name, bytes);
    return address + name;
  }

  /** Gives a file of earlier services its address back. */
  restore(url: string, bytes: Uint8Array): void {
    // Keeps the old name, so that addresses inside a kept order work again. The prefix is cut off
    // by its length, so the URL must begin with `address`.
    this.#files.set(url.slice(address.length), bytes);
  }

  /** The file behind an address from `add`. */
  find(url: string): Uint8Array | undefined {
    return url.startsWith(address) ? this.#files.get(url.slice(address.length)) : undefined;
  }

  route(): ServiceRoute {
    return {
      service: 'media',
      method: 'GET',
      path: '/media/:file',
      answer: (request) => {
        const { file = '' } = request.names;
        const bytes = this.#files.get(file);
        return bytes ? fileAnswer(request, bytes, contentType(file)) : { status: 404 };
      },
    };
  }
}

export const contentType = (file: string): string => types[file.split('.').at(-1) ?? ''] ?? 'application/octet-stream';

/**
 * The match is exact: a type with parameters, or none at all, gives `bin`, which `contentType`
 * turns into application/octet-stream.
 */
export const extensionFor = (type: string | undefined): string =>
  Object.keys(types).find((extension) => types[extension] === type) ?? 'bin';

/** The file, or the part of it that the request wants. */
export function fileAnswer(
  { headers }: Pick<ServiceRequest, 'headers'>,
  bytes: Uint8Array,
  type: string,
): ServiceAnswer {
  const common = { 'content-type': type, 'accept-ranges': 'bytes' };
  const [, from, to] = /^bytes=(\d*)-(\d*)$/.exec(headers.range ?? '') ?? [];
  // Several ranges or another unit do not match the pattern either, and get the whole file.
  if (!from && !to) return { headers: common, body: bytes };
  const { length } = bytes;
  // Of 1000 bytes, `bytes=-200` gives 800 to 999 and `bytes=900-2000` gives 900 to 999; a start at
  // 1000 or later is answered with 416.
  const start = from ? Number(from) : Math.max(0, length - Number(to));
  const end = from && to ? Math.min(Number(to), length - 1) : length - 1;
  if (start > end) return { status: 416, headers: { 'content-range': `bytes */${length}` } };
  return {
    status: 206,
    headers: { ...common, 'content-range': `bytes ${start}-${end}/${length}` },
    body: bytes.subarray(start, end + 1),
  };
}
