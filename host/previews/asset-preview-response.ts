/*
 * Builds the HTTP responses for asset previews, either from bytes in memory or from a stream that
 * the caller has opened. Both ways recognise the content type from the file's first bytes and end
 * in the same helper, which picks 200 or 206 and the length headers. On the in-memory way the
 * range is parsed here, and an HTML page also has its link elements disarmed and gets a content
 * security policy.
 */
import type { AssetAccessDescriptor } from '../../shared/contracts/assets.js';
import { type AssetByteRange, parseAssetByteRange } from './asset-byte-range.js';
import { detectAssetPreviewContentType } from './asset-preview-content-type.js';
import { withoutLinks } from './without-links.js';

const commonHeaders = {
  'Accept-Ranges': 'bytes',
  'Cache-Control': 'private, no-store, max-age=0',
  'Cross-Origin-Resource-Policy': 'cross-origin',
  'X-Content-Type-Options': 'nosniff',
};

export function createAssetPreviewResponse(
  descriptor: Pick<AssetAccessDescriptor, 'kind'>,
  bytes: Uint8Array,
  request: { method: string; range?: string; frameAncestor?: string },
): Response {
  const contentType = detectAssetPreviewContentType(descriptor, bytes);
  // Measured on the original bytes, which fits the rewritten page only as long as withoutLinks
  // keeps the length.
  const range = parseAssetByteRange(request.range, bytes.length);
  if (!range) return createAssetPreviewRangeNotSatisfiableResponse(bytes.length);
  // The whole page is rewritten before it is cut, so a link element that straddles the start of
  // the range is changed, too.
  const shown = descriptor.kind === 'html' ? withoutLinks(bytes) : bytes;
  // The end is inclusive, hence the + 1. HEAD gets no body but the same headers as GET.
  const body = request.method === 'HEAD' ? null : inPieces(shown.subarray(range.start, range.end + 1));
  const response = rangeResponse(body, { range, total: bytes.length, contentType });
  if (descriptor.kind === 'html') {
    response.headers.set('Content-Security-Policy', inertPagePolicy(request.frameAncestor ?? "'none'"));
  }
  return response;
}

export function createAssetPreviewStreamResponse(input: {
  descriptor: Pick<AssetAccessDescriptor, 'kind' | 'totalBytes'>;
  /** The first bytes of the file, whatever the range. */
  header: Uint8Array;
  /**
   * The body must already be cut to this range: here it only fills the headers, and nothing is
   * skipped or trimmed.
   */
  range: AssetByteRange;
  body?: ReadableStream<Uint8Array>;
}): Response {
  const { descriptor, header, range, body = null } = input;
  const contentType = detectAssetPreviewContentType(descriptor, header);
  return rangeResponse(body, { range, total: descriptor.totalBytes, contentType });
}

export function createAssetPreviewRangeNotSatisfiableResponse(total: number): Response {
  return new Response(null, { status: 416, headers: { ...commonHeaders, 'Content-Range': `bytes */${total}` } });
}

/** The source that a policy names for the page at this address. */
export function assetPreviewFrameAncestor(pageUrl: string): string {
  const url = URL.canParse(pageUrl) ? new URL(pageUrl) : undefined;
  // The origin of a file URL is the string "null", which no policy could use, so the scheme stands
  // in for it.
  if (url?.protocol === 'file:') return 'file:';
  const isWebPage = url && ['http:', 'https:'].includes(url.protocol) && !url.username && !url.password;
  if (isWebPage) return url.origin;
  throw new Error('Asset preview Renderer origin is invalid');
}

function rangeResponse(
  body: ReadableStream<Uint8Array> | null,
  { range, total, contentType }: { range: AssetByteRange; total: number; contentType: string },
): Response {
  const { start, end, partial } = range;
  // Bytes 6 to 13 of 14 give a length of 8 and the range "bytes 6-13/14".
  const headers = {
    ...commonHeaders,
    'Content-Length': String(end - start + 1),
    'Content-Type': contentType,
    ...(partial && { 'Content-Range': `bytes ${start}-${end}/${total}` }),
  };
  return new Response(body, { status: partial ? 206 : 200, headers });
}

const pieceBytes = 2 ** 20;

/** A response copies the bytes that it is given, and for a large picture that would hold up the whole host. */
function inPieces(bytes: Uint8Array): ReadableStream<Uint8Array> {
  let sent = 0;
  return new ReadableStream({
    // Runs when the reader wants more, so the copying is spread out: 2.5 MiB go out as three
    // pieces. The stream closes together with the last piece, and empty input yields one empty
    // piece.
    pull(controller) {
      controller.enqueue(bytes.subarray(sent, sent + pieceBytes));
      sent += pieceBytes;
      if (sent >= bytes.length) controller.close();
    },
  });
}

/** The agent's pages run nothing and load nothing, and only our own page may frame them. */
function inertPagePolicy(frameAncestor: string): string {
  // Only a value that comes back unchanged is a bare source. One with a path is shortened and so
  // differs, and one with a semicolon and further directives does not parse.
  if (frameAncestor !== "'none'" && frameAncestor !== assetPreviewFrameAncestor(frameAncestor)) {
    throw new Error('Asset preview frame ancestor is invalid');
  }
  return [
    "default-src 'none'",
    "script-src 'none'",
    'img-src data: blob:',
    'media-src data: blob:',
    "style-src 'unsafe-inline'",
    'font-src data:',
    "frame-src 'none'",
    "object-src 'none'",
    "connect-src 'none'",
    `frame-ancestors ${frameAncestor}`,
    "base-uri 'none'",
    "form-action 'none'",
  ].join('; ');
}
