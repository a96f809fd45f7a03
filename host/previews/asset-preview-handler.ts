/*
 * Turns a preview address into a response: it takes the token from the address, claims the grant
 * and resolves the file behind it. A small copy is tried first; otherwise films and large pictures
 * are streamed from disk, and the rest is sent from memory. Each of these ways waits for
 * something, so each checks the grant and the page's address again before it answers. Errors on
 * the way end in one plain 403, while a range that cannot be met gets its own status.
 */
import { openVerifiedAssetRange } from '../../platform/asset-file-broker.js';
import type { AssetAccessDescriptor } from '../../shared/contracts/assets.js';
import { isStreamedAssetPreviewKind } from '../../shared/files/asset-size-policy.js';
import { requestedPictureCopy } from '../../shared/files/picture-copy.js';
import type { AssetAccessClaim, AssetAccessGrantRegistry } from '../asset-access/asset-access-grant-registry.js';
import type { AssetDescriptorResolver } from '../asset-access/asset-descriptor-resolver.js';
import type { AssetGrantSession } from '../asset-access/asset-grant-session.js';
import { decodeAssetToken } from '../asset-access/asset-preview-address.js';
import { BoundedCache } from '../asset-access/bounded-cache.js';
import type { WindowAccess } from '../windows/desktop-window-manager.js';
import { parseAssetByteRange } from './asset-byte-range.js';
import type { AssetPreviewBytes } from './asset-preview-bytes.js';
import {
  assetPreviewFrameAncestor,
  createAssetPreviewRangeNotSatisfiableResponse,
  createAssetPreviewResponse,
  createAssetPreviewStreamResponse,
} from './asset-preview-response.js';
import type { PictureCopies } from './picture-copies.js';

export interface AssetPreviewHandlerDependencies {
  registry: AssetAccessGrantRegistry;
  grants: AssetGrantSession;
  descriptors: AssetDescriptorResolver;
  previewBytes: AssetPreviewBytes;
  pictureCopies: PictureCopies;
  windows: WindowAccess;
}

/** Larger pictures are checked and then read again: to hold them in memory costs more than that. */
const maxPictureInMemory = 4 * 1024 ** 2;

interface GrantedRequest {
  request: Request;
  /**
   * Kept beside the claim because the later check has to present the token again.
   */
  token: string;
  claim: AssetAccessClaim;
  descriptor: AssetAccessDescriptor;
}

/** Answers the `ambrel-asset` addresses of the main window's page. */
export class AssetPreviewHandler {
  readonly #dependencies: AssetPreviewHandlerDependencies;
  /** Where the players of the latest films go on, by their grants. */
  readonly #nextBytes = new BoundedCache<number>(100);

  constructor(dependencies: AssetPreviewHandlerDependencies) {
    this.#dependencies = dependencies;
  }

  /** Never rejects. */
  async handleAssetPreviewRequest(request: Request): Promise<Response> {
    if (!['GET', 'HEAD'].includes(request.method)) {
      return new Response('Method Not Allowed', { status: 405, headers: { Allow: 'GET, HEAD' } });
    }
    try {
      // Without await a rejection would pass by the catch below and reach the caller.
      return await this.#answer(request);
    } catch {
      // The reason could tell a page of files that it may not see.
      const headers = { 'Cache-Control': 'no-store', 'X-Content-Type-Options': 'nosniff' };
      return new Response('Forbidden', { status: 403, headers });
    }
  }

  async #answer(request: Request): Promise<Response> {
    const token = decodeAssetToken(request.url);
    if (!token) throw new Error('Asset capability is missing');
    // Claimed before the file is looked up, so a request that fails later has still cost its use.
    const claim = this.#claim(request, token);
    const descriptor = await this.#dependencies.descriptors.resolveClaimDescriptor(claim);
    const granted = { request, token, claim, descriptor };
    // Comes before the choice below, so a tile of a large picture can be answered without opening
    // the original.
    const copy = await this.#copyFor(granted);
    if (copy) return copy;
    return isStreamed(descriptor) ? this.#stream(granted) : this.#sendWhole(granted);
  }

  /** A film comes in parts of 2 MiB. Playing on is no new use, or none over 1 GiB could be seen to its end. */
  #claim(request: Request, token: string): AssetAccessClaim {
    const { registry, grants } = this.#dependencies;
    const use = { ...grants.activeGrantAudience(), purpose: 'preview', token } as const;
    const claim = registry.validatePreviewGrant(use);
    // After bytes 0 to 2097151 were sent, a range that starts with "bytes=2097152-" plays on. The
    // hyphen belongs to the comparison, or position 10 would also match 100. With no position
    // remembered the text holds "undefined", which matches no real range, and the request costs a
    // use.
    const playsOn = rangeHeader(request)?.startsWith(`bytes=${this.#nextBytes.get(claim.grantId)}-`);
    return playsOn ? claim : registry.claim(use);
  }

  /** What cards and tiles show of a large picture. */
  async #copyFor(granted: GrantedRequest): Promise<Response | undefined> {
    const { request, descriptor } = granted;
    // For anything but an image this is false, and the copies are not asked at all.
    const side = descriptor.kind === 'image' && requestedPictureCopy(request.url);
    const copy = side && (await this.#dependencies.pictureCopies.find(descriptor, side));
    if (!copy) return undefined;
    this.#assertStillGranted(granted);
    this.#trustedPageUrl();
    const range = rangeHeader(request);
    return createAssetPreviewResponse(descriptor, copy, { method: request.method, ...(range && { range }) });
  }

  async #stream(granted: GrantedRequest): Promise<Response> {
    const { request, claim, descriptor } = granted;
    const range = parseAssetByteRange(rangeHeader(request), descriptor.totalBytes);
    if (!range) return createAssetPreviewRangeNotSatisfiableResponse(descriptor.totalBytes);
    // A HEAD request opens no body, but the range is still resolved for its headers.
    const { header, body } = await openVerifiedAssetRange(descriptor, { ...range, body: request.method === 'GET' });
    try {
      this.#assertStillGranted(granted);
      this.#trustedPageUrl();
      // Remembered after the checks, so a refused request does not move the position. The end is
      // inclusive, hence one more: after bytes 0 to 9 the player goes on at 10.
      this.#nextBytes.set(claim.grantId, range.end + 1);
      return createAssetPreviewStreamResponse({ descriptor, header, range, ...(body && { body }) });
    } catch (error) {
      // The response that would have taken over the body is not made, so it has to be ended here.
      await body?.cancel();
      throw error;
    }
  }

  async #sendWhole(granted: GrantedRequest): Promise<Response> {
    const { request, claim, descriptor } = granted;
    const { previewBytes } = this.#dependencies;
    const { bytes, cacheMiss } = await previewBytes.waitForPreviewBytes(claim, descriptor);
    // Stands before the caching, or bytes of a grant revoked during the read would be put into the
    // cache afterwards.
    this.#assertStillGranted(granted);
    if (cacheMiss) previewBytes.cachePreviewBytes(claim, descriptor, bytes);
    // HTML also needs this address in its response, which names the page that may frame it.
    const pageUrl = this.#trustedPageUrl();
    const range = rangeHeader(request);
    return createAssetPreviewResponse(descriptor, bytes, {
      method: request.method,
      ...(range && { range }),
      ...(descriptor.kind === 'html' && { frameAncestor: assetPreviewFrameAncestor(pageUrl) }),
    });
  }

  /** The session may have changed while the file was read. */
  #assertStillGranted({ token, claim }: GrantedRequest): void {
    const { registry, grants } = this.#dependencies;
    // Takes the audience anew, so a change of session shows here. It validates and does not claim,
    // so the second look costs no use.
    const { grantId } = registry.validatePreviewGrant({ ...grants.activeGrantAudience(), purpose: 'preview', token });
    if (grantId !== claim.grantId) throw new Error('Asset preview capability identity changed');
  }

  #trustedPageUrl(): string {
    const { windows } = this.#dependencies;
    const url = windows.mainWindow?.page.url;
    // A closed main window is refused like a strange page.
    if (!url || !windows.isTrustedRendererUrl(url)) throw new Error('Asset preview Renderer source is invalid');
    return url;
  }
}

function isStreamed({ kind, totalBytes }: AssetAccessDescriptor): boolean {
  // A picture of exactly 4 MiB is still sent from memory; one byte more and it is streamed.
  return isStreamedAssetPreviewKind(kind) || (kind === 'image' && totalBytes > maxPictureInMemory);
}

function rangeHeader(request: Request): string | undefined {
  return request.headers.get('range') ?? undefined;
}
