/*
 * Opens a download over HTTP and hands on its body as a stream, with the media type and extension
 * that the answer suggests. A failed status, a missing body or a declared length over the limit is
 * refused before anything is read. The bytes that really arrive are not counted here, so whoever
 * reads the stream has to keep the limit too.
 */
import { extname } from 'node:path/posix';
import { mediaFormats } from '../../../shared/files/media-formats.js';
import type { FetchFunction } from '../../infrastructure/network/network-functions.js';
import { ArtifactLimitError, ArtifactRefusedError, ArtifactWriterError } from './artifact-writer-error.js';

/** The extensions of the files that we store. */
export const extensionOfMediaType: Readonly<Record<string, string>> = {
  'application/json': '.json',
  'application/pdf': '.pdf',
  'application/zip': '.zip',
  ...Object.fromEntries(
    mediaFormats.flatMap(({ contentType, extensions: [usual] }) => (usual ? [[contentType, usual]] : [])),
  ),
};

export interface ArtifactDownload {
  url: string;
  headers?: Record<string, string>;
  fetchImpl: FetchFunction;
  maxBytes: number;
  signal: AbortSignal;
}

/** Asks for the file, and refuses one that says itself that it is too large. */
export async function openDownload({
  url,
  headers,
  fetchImpl,
  maxBytes,
  signal,
}: ArtifactDownload): Promise<{ stream: AsyncIterable<Uint8Array>; mediaType?: string; extension?: string }> {
  const { protocol, pathname } = new URL(url);
  if (protocol !== 'https:' && protocol !== 'http:') {
    throw new ArtifactWriterError('Artifact download address is unsafe');
  }
  const response = await fetchImpl(url, { headers, signal });
  const { body } = response;
  if (!response.ok) {
    // An unread body would hold its connection; an error while cancelling must not hide the
    // status.
    await body?.cancel().catch(() => {});
    throw new ArtifactRefusedError(response.status);
  }
  if (!body) throw new ArtifactWriterError('Artifact download response has no content');
  // Without the header this is Number(null), so 0, and the download goes on.
  if (Number(response.headers.get('content-length')) > maxBytes) {
    await body.cancel().catch(() => {});
    throw new ArtifactLimitError(maxBytes);
  }
  const mediaType = response.headers.get('content-type')?.split(';')[0]?.trim() || undefined;
  const ofAddress = extname(pathname).toLowerCase();
  // A known media type wins over the address. Otherwise "/a/Photo.JPG" gives ".jpg", and an ending
  // with other characters gives nothing.
  const extension =
    extensionOfMediaType[mediaType?.toLowerCase() ?? ''] ??
    (/^\.[a-z0-9]{1,12}$/.test(ofAddress) ? ofAddress : undefined);
  // Breaking off the reading, as on a limit, cancels the download.
  return { stream: body as unknown as AsyncIterable<Uint8Array>, mediaType, extension };
}
