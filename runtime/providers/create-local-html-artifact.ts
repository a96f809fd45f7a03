/*
 * Turns HTML with placeholders for pictures into one stored file that carries the pictures as
 * base64 addresses. The source is checked first, then the pictures it names, and only then are
 * these copied. The placeholders stay in the text while the document is framed and checked again,
 * and are filled in last. Pictures travel between the steps in maps keyed by their id. The result
 * describes the file as `ArtifactWriter` has stored it.
 */
import { copyPictureForOthers } from '../../platform/copy-for-others.js';
import { foldWhiteSpace } from '../../platform/file-names.js';
import { extractHtmlAssetIds, replaceHtmlAssets } from '../../shared/files/html-asset-placeholders.js';
import { assertSafeHtml } from '../../shared/files/html-safety.js';
import { formatOfBytes } from '../../shared/files/media-formats.js';
import type { ArtifactManifestLifecycle } from '../modules/artifact-store/artifact-manifest.js';
import { ArtifactWriter } from '../modules/artifact-store/artifact-writer.js';
import { artifactFileStem } from './artifact-file-stem.js';
import { copyWrittenOutFiles } from './make-page-self-contained.js';
import type { LocalSourceImage } from './transform-local-images.js';

const MiB = 1024 ** 2;

/**
 * The source is counted in thousands, pictures in units of 1024 × 1024: 8 MB are 8,388,608 bytes
 * here.
 */
export const htmlEmbeddingLimits = {
  sourceBytes: 80_000,
  imageBytes: 8 * MiB,
  totalImageBytes: 24 * MiB,
} as const;

/** A picture may stand in several places, and is as long again in each. */
const maxPageBytes = htmlEmbeddingLimits.sourceBytes + 2 * htmlEmbeddingLimits.totalImageBytes;

export interface LocalHtmlArtifactOptions {
  /** Names its pictures as `{{asset:ID}}`. */
  html: string;
  title: string;
  /**
   * May hold more than the page names; the rest is neither checked nor embedded.
   */
  sources: readonly LocalSourceImage[];
  artifactRoot: string;
  /** The id of the execution: the same one gives the same page again. */
  executionId: string;
  manifestLifecycle?: ArtifactManifestLifecycle;
  signal?: AbortSignal;
}

export interface LocalHtmlArtifact {
  id: string;
  name: string;
  kind: 'html';
  localPath: string;
  size: number;
  contentHash: string;
  /** A picture that the page shows twice counts once. */
  embeddedAssetCount: number;
}

/** Makes one file of a page and its pictures, which runs nothing and loads nothing from outside. */
export async function createLocalHtmlArtifact({
  html,
  title,
  sources,
  artifactRoot,
  executionId,
  manifestLifecycle,
  signal,
}: LocalHtmlArtifactOptions): Promise<LocalHtmlArtifact> {
  signal?.throwIfAborted();
  // Bytes count, not characters: 30,000 Chinese characters take 90,000 bytes in UTF-8 and are
  // refused.
  if (Buffer.byteLength(html) > htmlEmbeddingLimits.sourceBytes) {
    throw new Error('HTML source exceeds the 80 KB limit');
  }
  assertSafeHtml(html);
  // `referencedImages` goes through all the pictures before the first is copied, so one bad
  // picture costs no copying.
  const images = await copyImages(referencedImages(html, sources));
  const { secureHtmlDocument } = await import('./secure-html-document.js');
  // The frame is built around the short placeholders, which spares that step megabytes of base64.
  // `embedImages` must therefore come last.
  const page = embedImages(secureHtmlDocument(await copyWrittenOutFiles(html), title), images);
  // The text has changed since the first check, so what will be stored is checked as well.
  assertSafeHtml(page);
  signal?.throwIfAborted();

  // An execution writes a single file here, which is why both limits are the same.
  const writer = new ArtifactWriter({
    artifactRoot,
    maxArtifactBytes: maxPageBytes,
    maxExecutionBytes: maxPageBytes,
    manifestLifecycle,
  });
  const { files } = await writer.execute({ executionId, signal }, (session) =>
    session.writeBytes({ ordinal: 0, bytes: Buffer.from(page), extension: '.html', mediaType: 'text/html' }),
  );
  const { itemId, absolutePath, size, sha256 } = files[0]!;
  // The title shapes only the name that is reported; the path comes from the writer. A title that
  // leaves no stem gets the fixed one.
  return {
    id: itemId,
    name: `${artifactFileStem(foldWhiteSpace(title), 100) || 'ambrel-page'}.html`,
    kind: 'html',
    localPath: absolutePath,
    size,
    contentHash: sha256,
    embeddedAssetCount: images.size,
  };
}

interface EmbeddedImage {
  mediaType: string;
  bytes: Uint8Array;
}

/**
 * Copies one picture after the other and keeps the ids. The media type is that of the copy, since
 * the address must fit the bytes that are embedded.
 */
async function copyImages(images: ReadonlyMap<string, LocalSourceImage>): Promise<Map<string, EmbeddedImage>> {
  const copies = new Map<string, EmbeddedImage>();
  for (const [id, { name, bytes }] of images) {
    const copy = await copyPictureForOthers(bytes, { name, purpose: 'web' });
    copies.set(id, { mediaType: copy!.contentType, bytes: copy!.bytes });
  }
  return copies;
}

function referencedImages(html: string, sources: readonly LocalSourceImage[]): Map<string, LocalSourceImage> {
  const ids = extractHtmlAssetIds(html);
  // Gathers all the missing ids, so that one message names them together.
  const missing = ids.filter((id) => !sources.some((source) => source.id === id));
  if (missing.length > 0) {
    throw new Error(`HTML references unauthorized or unavailable Vevavi images: ${missing.join(', ')}`);
  }
  let totalBytes = 0;
  return new Map(
    ids.map((id) => {
      const source = sources.find((known) => known.id === id)!;
      const { name, bytes } = source;
      // The bytes decide, whatever the name says: `<svg>` called cat.png is refused.
      if (!formatOfBytes('image', bytes)) throw new Error(`HTML can only embed PNG/JPEG/WebP/GIF/AVIF images: ${name}`);
      if (bytes.length > htmlEmbeddingLimits.imageBytes) throw new Error(`HTML embedded image exceeds 8 MB: ${name}`);
      // Adds up the sources, once for each id in the list. How often a picture stands in the page
      // is weighed in `embedImages`.
      totalBytes += bytes.length;
      if (totalBytes > htmlEmbeddingLimits.totalImageBytes) {
        throw new Error('Total HTML embedded image size exceeds 24 MB');
      }
      return [id, source];
    }),
  );
}

/**
 * Goes over the page twice: first to add up the length, then to fill in the addresses.
 */
function embedImages(page: string, images: ReadonlyMap<string, EmbeddedImage>): string {
  // Measured before any of the long texts is made: a picture of 8 MB may stand in 256 places.
  let embeddedLength = 0;
  const text = replaceHtmlAssets(page, (id) => {
    const { mediaType, bytes } = images.get(id)!;
    // Base64 writes four characters for every three bytes begun: 10 bytes become 4 × 4 = 16. This
    // runs once for each place, so repeated pictures count in full.
    embeddedLength += addressStart(mediaType).length + 4 * Math.ceil(bytes.length / 3);
    return '';
  });
  // The limit is 80,000 + 2 × 25,165,824 = 50,411,648 bytes. The addresses are ASCII, so their
  // characters can be added to bytes.
  if (Buffer.byteLength(text) + embeddedLength > maxPageBytes) {
    throw new Error('Expanded HTML file exceeds the 48 MB limit');
  }
  const addresses = new Map(
    [...images].map(([id, { mediaType, bytes }]) => [
      id,
      addressStart(mediaType) + Buffer.from(bytes).toString('base64'),
    ]),
  );
  return replaceHtmlAssets(page, (id) => addresses.get(id)!);
}

/**
 * Shared by the measuring and the filling in, so that the two agree on the length.
 */
const addressStart = (mediaType: string): string => `data:${mediaType};base64,`;
