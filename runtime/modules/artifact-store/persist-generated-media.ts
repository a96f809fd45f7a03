import { readMediaSize } from '../../../platform/read-media-size.js';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import {
  MAX_GENERATED_IMAGE_BYTES,
  MAX_GENERATED_MEDIA_EXECUTION_BYTES,
  MAX_GENERATED_VIDEO_BYTES,
} from '../../../shared/files/asset-size-policy.js';
import { endedBySilence } from '../../infrastructure/network/ended-by-silence.js';
import type { ArtifactManifest, ArtifactManifestItem, ArtifactManifestLifecycle } from './artifact-manifest.js';
import { ArtifactWriter } from './artifact-writer.js';
import { extensionOfMediaType } from './download-artifact.js';
import { type GeneratedMediaKind, guardedMediaFetch, type MediaNetwork } from './guarded-media-fetch.js';

export interface GeneratedMedium {
  kind: GeneratedMediaKind;
  url: string;
}

export interface PersistMediaOptions {
  artifactRoot: string;
  sessionId: string;
  /** Together with the session it names the execution: asked for again, it gives the same files without a download. */
  executionId: string;
  media: readonly GeneratedMedium[];
  /** Downloads also what is there, because it is of no use. */
  anew?: boolean;
  network: MediaNetwork;
  manifestLifecycle?: ArtifactManifestLifecycle;
  signal?: AbortSignal;
  /** Ends a download that has got nothing for so long. */
  idleTimeoutMs?: number;
}

const maxAttempts = 3;

/** Brings what a generation service has made into the store, all of it or nothing. Gives the items in their order. */
export async function persistGeneratedMedia(options: PersistMediaOptions): Promise<ArtifactItem[]> {
  const { artifactRoot, media, anew, manifestLifecycle } = options;
  if (media.some(({ url }) => new URL(url).protocol !== 'https:')) {
    throw new Error('Ambrel returned an unsafe Artifact URL');
  }
  const writer = new ArtifactWriter({
    artifactRoot,
    maxArtifactBytes: MAX_GENERATED_VIDEO_BYTES,
    maxExecutionBytes: MAX_GENERATED_MEDIA_EXECUTION_BYTES,
    manifestLifecycle,
    replacesEarlierFiles: true,
  });
  const executionId = `${options.sessionId}:${options.executionId}`;
  const stored = anew ? undefined : await readStored(writer, executionId);
  // Somebody may have tidied up in the folder since, or a file is damaged.
  if (stored && isSameMedia(stored, media) && (await writer.holdsFiles(stored))) return itemsOf(writer, stored, media);
  return itemsOf(writer, await download(writer, executionId, options), media);
}

/** A damaged manifest must not keep us from fetching the same once more. */
async function readStored(writer: ArtifactWriter, executionId: string): Promise<ArtifactManifest | undefined> {
  try {
    return await writer.readPersistedManifest(executionId);
  } catch (error) {
    console.warn('[Agent Runtime] Generated media are fetched again, as their manifest cannot be read', error);
    return undefined;
  }
}

/** The service may have named fewer when it was asked before, or one of them twice. What it says now counts. */
function isSameMedia({ items }: ArtifactManifest, media: readonly GeneratedMedium[]): boolean {
  return (
    items.length === media.length &&
    items.every(({ ordinal, mediaType }) => !mediaType || mediaType.startsWith(`${media[ordinal]?.kind}/`))
  );
}

async function download(
  writer: ArtifactWriter,
  executionId: string,
  { media, network, signal, idleTimeoutMs = 120_000 }: PersistMediaOptions,
): Promise<ArtifactManifest> {
  const message = 'Ambrel Artifact download stopped: its server sends nothing more';
  const silenceLimit = { ms: idleTimeoutMs, message };
  for (let attempt = 1; ; attempt++) {
    try {
      const { manifest } = await writer.execute({ executionId, signal }, (session) =>
        Promise.all(
          media.map(({ kind, url }, ordinal) =>
            session.download({
              ordinal,
              url,
              fetchImpl: endedBySilence(guardedMediaFetch(network, kind), silenceLimit),
              maxBytes: kind === 'image' ? MAX_GENERATED_IMAGE_BYTES : MAX_GENERATED_VIDEO_BYTES,
            }),
          ),
        ),
      );
      return manifest;
    } catch (error) {
      if (signal?.aborted || attempt === maxAttempts || !isTransportFailure(error)) throw error;
    }
  }
}

/**
 * Whether the files are likely to be had later on: the network is away, or their server is busy or out of order. Where one
 * has to sign in first, as in a hotel, the network gives a local address for every name.
 */
export function isDownloadOutage(error: unknown): boolean {
  const outage = /hostname (?:could not be )?resolved|sends nothing more|\(HTTP (?:408|429|5\d\d)\)/;
  return isTransportFailure(error) || outage.test(textOf(error));
}

/** Something else has come in place of the file: the page of a network that wants a sign-in, or an error of the service. */
export const isOtherContent = (error: unknown): boolean =>
  /response is not a supported (?:image|video)/.test(textOf(error));

function isTransportFailure(error: unknown): boolean {
  const text = textOf(error);
  return (
    // "terminated" is what `fetch` says of a connection that breaks in the middle of a file.
    /fetch failed|terminated|network changed|socket hang up|\b(EAI_AGAIN|ECONNRESET|ETIMEDOUT)\b/i.test(text) ||
    /net::ERR_(CONNECTION_CLOSED|CONNECTION_RESET|HTTP2_PROTOCOL_ERROR|NETWORK_CHANGED|TIMED_OUT)/i.test(text)
  );
}

function textOf(error: unknown): string {
  const { message, cause } = error instanceof Error ? error : { message: String(error), cause: undefined };
  return cause instanceof Error ? `${message} ${cause.message}` : message;
}

function itemsOf(
  writer: ArtifactWriter,
  { items }: ArtifactManifest,
  media: readonly GeneratedMedium[],
): Promise<ArtifactItem[]> {
  return Promise.all(items.map((item) => itemOf(item, media[item.ordinal]!.kind, writer.resolveKey(item.relativeKey))));
}

async function itemOf(
  { itemId, ordinal, size, sha256, extension, mediaType }: ArtifactManifestItem,
  kind: GeneratedMediaKind,
  localPath: string,
): Promise<ArtifactItem> {
  return {
    id: itemId,
    name: `ambrel-${ordinal + 1}${extension ?? extensionOfMediaType[mediaType ?? ''] ?? '.png'}`,
    kind,
    localPath,
    size,
    contentHash: sha256,
    ...(kind === 'image' ? await imageSize(localPath) : readMediaSize(kind, localPath)),
  };
}

/** Nothing for an image that we cannot read; whoever shows it will say so. */
async function imageSize(path: string): Promise<{ width: number; height: number } | undefined> {
  const { default: sharp } = await import('sharp');
  try {
    const { width, height } = (await sharp(path).metadata()).autoOrient;
    const isLength = (length: number) => Number.isInteger(length) && length >= 1 && length <= 65_536;
    return isLength(width) && isLength(height) ? { width, height } : undefined;
  } catch {
    return undefined;
  }
}
