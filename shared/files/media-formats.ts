/** What a file is to the user. The database knows the same kinds: a new one needs a schema step. */
export const mediaKinds = ['image', 'video', 'audio', 'html', 'file'] as const;
export type MediaKind = (typeof mediaKinds)[number];

interface MediaFormat {
  /** What people call it. */
  readonly name: string;
  readonly kind: Exclude<MediaKind, 'file'>;
  readonly contentType: string;
  /** New files get the first. A format without any is played, but never made, nor known by the name of a file. */
  readonly extensions: readonly string[];
  /** Looks at the first 12 bytes. Null for texts, which have no signature. */
  readonly begins: ((bytes: Uint8Array) => boolean) | null;
}

/** All that anybody needs to know of a format. Within a kind, the first is the usual one, and the first that fits decides. */
export const mediaFormats: readonly MediaFormat[] = [
  { name: 'png', kind: 'image', contentType: 'image/png', extensions: ['.png'], begins: has('\x89PNG\r\n\x1a\n') },
  {
    name: 'jpeg',
    kind: 'image',
    contentType: 'image/jpeg',
    extensions: ['.jpg', '.jpeg'],
    begins: has('\xff\xd8\xff'),
  },
  { name: 'webp', kind: 'image', contentType: 'image/webp', extensions: ['.webp'], begins: has('RIFF????WEBP') },
  { name: 'gif', kind: 'image', contentType: 'image/gif', extensions: ['.gif'], begins: has('GIF87a', 'GIF89a') },
  { name: 'avif', kind: 'image', contentType: 'image/avif', extensions: ['.avif'], begins: has('????ftypavi') },
  {
    name: 'mp4',
    kind: 'video',
    contentType: 'video/mp4',
    extensions: ['.mp4', '.m4v'],
    begins: (bytes) => has('????ftyp')(bytes) && !has('????ftypqt  ')(bytes),
  },
  {
    name: 'quicktime',
    kind: 'video',
    contentType: 'video/quicktime',
    extensions: ['.mov'],
    begins: has('????ftypqt  '),
  },
  { name: 'webm', kind: 'video', contentType: 'video/webm', extensions: ['.webm'], begins: has('\x1a\x45\xdf\xa3') },
  {
    name: 'wav',
    kind: 'audio',
    contentType: 'audio/wav',
    extensions: ['.wav'],
    begins: has('RIFF????WAVE', 'RF64????WAVE'),
  },
  { name: 'flac', kind: 'audio', contentType: 'audio/flac', extensions: ['.flac'], begins: has('fLaC') },
  { name: 'mp4-audio', kind: 'audio', contentType: 'audio/mp4', extensions: ['.m4a'], begins: has('????ftyp') },
  // Sound without a signature begins with a frame, whose first bits are set.
  { name: 'aac', kind: 'audio', contentType: 'audio/aac', extensions: ['.aac'], begins: hasFrame(0xf6, 0xf0) },
  {
    name: 'mp3',
    kind: 'audio',
    contentType: 'audio/mpeg',
    extensions: ['.mp3'],
    begins: (bytes) => has('ID3')(bytes) || hasFrame(0xe0, 0xe0)(bytes),
  },
  { name: 'ogg', kind: 'audio', contentType: 'audio/ogg', extensions: [], begins: has('OggS') },
  { name: 'webm', kind: 'audio', contentType: 'audio/webm', extensions: [], begins: has('\x1a\x45\xdf\xa3') },
  { name: 'html', kind: 'html', contentType: 'text/html', extensions: ['.html', '.htm'], begins: null },
];

/** What the file really is, whatever its name or its server say. */
export function formatOfBytes(kind: MediaKind, header: Uint8Array): MediaFormat | undefined {
  return mediaFormats.find((format) => format.kind === kind && format.begins?.(header));
}

/** `extension` as it stands in the name of a file. */
export function formatOfExtension(extension: string): MediaFormat | undefined {
  return mediaFormats.find(({ extensions }) => extensions.includes(extension.toLowerCase()));
}

/** One of the signatures, each with one character for a byte and "?" for any. */
function has(...signatures: readonly string[]): (bytes: Uint8Array) => boolean {
  return (bytes) =>
    signatures.some((signature) =>
      [...signature].every((character, index) => character === '?' || bytes[index] === character.charCodeAt(0)),
    );
}

function hasFrame(mask: number, bits: number): (bytes: Uint8Array) => boolean {
  return ([first, second = 0]) => first === 0xff && (second & mask) === bits;
}
