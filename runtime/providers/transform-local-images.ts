import { imageTransformLimits } from '../../shared/contracts/image-transform.js';
import { MAX_GENERATED_IMAGE_BYTES } from '../../shared/files/asset-size-policy.js';
import { mediaFormats } from '../../shared/files/media-formats.js';
import { DomainError } from '../kernel/domain-error.js';
import type { ArtifactManifestLifecycle } from '../modules/artifact-store/artifact-manifest.js';
import { ArtifactWriter } from '../modules/artifact-store/artifact-writer.js';
import { artifactFileStem } from './artifact-file-stem.js';
import { type ImageTransform, transformImage } from './transform-image.js';

export interface LocalSourceImage {
  id: string;
  name: string;
  bytes: Uint8Array;
}

export interface LocalImageTransformOptions extends ImageTransform {
  sources: readonly LocalSourceImage[];
  artifactRoot: string;
  /** The id of the execution: the same one gives the same images again. */
  executionId: string;
  /** What the names say after those of the sources. */
  nameEnd?: string;
  manifestLifecycle?: ArtifactManifestLifecycle;
  signal?: AbortSignal;
}

export interface LocalImageArtifact {
  id: string;
  name: string;
  kind: 'image';
  localPath: string;
  width: number;
  height: number;
  size: number;
  contentHash: string;
}

const maxImages = 20;

/** Crops, turns, mirrors, resizes and encodes images on this machine. One result for each source, or none at all. */
export async function transformLocalImages(options: LocalImageTransformOptions): Promise<LocalImageArtifact[]> {
  const { sources, signal } = options;
  assertSources(sources);
  return withImageProcessingSlot(() => transformBatch(options), signal);
}

function assertSources(sources: readonly LocalSourceImage[]): void {
  if (sources.length === 0) throw new Error('No local images are available for processing');
  if (sources.length > maxImages) throw new Error('At most 20 images can be processed in one batch');
  if (sources.reduce((total, { bytes }) => total + bytes.length, 0) > imageTransformLimits.maxSourceBytes) {
    throw new Error('The input images exceed 256 MB');
  }
}

async function transformBatch(options: LocalImageTransformOptions): Promise<LocalImageArtifact[]> {
  const { sources, artifactRoot, executionId, manifestLifecycle, signal, format, nameEnd = '-processed' } = options;
  const { contentType: mediaType, extensions } = mediaFormats.find(({ name }) => name === format)!;
  const extension = extensions[0]!;
  const writer = new ArtifactWriter({
    artifactRoot,
    maxArtifactBytes: MAX_GENERATED_IMAGE_BYTES,
    maxExecutionBytes: MAX_GENERATED_IMAGE_BYTES * Math.min(sources.length, 5),
    manifestLifecycle,
  });
  const { value: images, files } = await writer.execute({ executionId, signal }, async (session) => {
    const written: { name: string; width: number; height: number }[] = [];
    for (const [ordinal, { name, bytes: source }] of sources.entries()) {
      session.signal.throwIfAborted();
      const { bytes, width, height } = await transformImage(source, options);
      if (bytes.length > MAX_GENERATED_IMAGE_BYTES) {
        throw new DomainError('image_result_too_large', 'An output image exceeds the 50 MB limit');
      }
      await session.writeBytes({ ordinal, bytes, extension, mediaType });
      written.push({ name: `${artifactFileStem(name, 120) || 'image'}${nameEnd}${extension}`, width, height });
    }
    return written;
  });
  return files.map(({ itemId, absolutePath, size, sha256 }, index) => ({
    id: itemId,
    ...images[index]!,
    kind: 'image',
    localPath: absolutePath,
    size,
    contentHash: sha256,
  }));
}

let last: Promise<unknown> = Promise.resolve();

/**
 * One batch of images at a time in the whole process, in the order of asking: each may need hundreds of megabytes. Whoever is
 * cancelled goes on at once, although an image that is in hand cannot be stopped and keeps its place until it is done.
 */
async function withImageProcessingSlot<T>(work: () => Promise<T>, signal?: AbortSignal): Promise<T> {
  signal?.throwIfAborted();
  const turn = last.then(() => {
    signal?.throwIfAborted();
    return work();
  });
  last = turn.catch(() => {});
  return untilAborted(turn, signal);
}

function untilAborted<T>(work: Promise<T>, signal?: AbortSignal): Promise<T> {
  if (!signal) return work;
  return new Promise((resolve, reject) => {
    const leave = () => reject(signal.reason);
    signal.addEventListener('abort', leave, { once: true });
    void work.then(resolve, reject).finally(() => signal.removeEventListener('abort', leave));
  });
}
