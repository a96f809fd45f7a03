/*
 * Turns the preview address of a picture into a small WebP data URL. The address gives a token,
 * the token a claim on a grant, and the claim a descriptor and the bytes, which sharp then turns,
 * crops and encodes. The grant is checked again after the bytes have been read, because it can
 * change during the awaits.
 */
import type { AssetAccessGrantRegistry } from '../asset-access/asset-access-grant-registry.js';
import type { AssetDescriptorResolver } from '../asset-access/asset-descriptor-resolver.js';
import type { AssetGrantSession } from '../asset-access/asset-grant-session.js';
import { decodeAssetToken } from '../asset-access/asset-preview-address.js';
import type { AssetPreviewBytes } from '../previews/asset-preview-bytes.js';

export interface ProjectCoverImageDependencies {
  registry: AssetAccessGrantRegistry;
  grants: AssetGrantSession;
  descriptors: AssetDescriptorResolver;
  previewBytes: AssetPreviewBytes;
}

const maxAddressLength = 4_096;
const coverSize = { width: 960, height: 540 };

/** Makes covers of projects from pictures that the page can see. */
export class ProjectCoverImage {
  readonly #dependencies: ProjectCoverImageDependencies;

  constructor(dependencies: ProjectCoverImageDependencies) {
    this.#dependencies = dependencies;
  }

  async createProjectCoverDataUrl(previewUrl: unknown): Promise<string> {
    if (typeof previewUrl !== 'string' || previewUrl.length > maxAddressLength) {
      throw new Error('Project cover asset is invalid');
    }
    const token = decodeAssetToken(previewUrl);
    if (!token) throw new Error('Project cover asset grant is missing');
    const picture = await this.#readPicture(token);
    // Imported on use, so that loading this module does not load sharp as well.
    const { default: sharp } = await import('sharp');
    // The turn comes before the resize, so width and height are those the viewer sees. A picture
    // of 4000 by 1000 is scaled to 2160 by 540 and cut to 960 by 540; one of 500 by 300 keeps its
    // size.
    const cover = await sharp(picture)
      .rotate() // as the picture's own orientation says
      .resize({ ...coverSize, fit: 'cover', withoutEnlargement: true })
      .webp({ quality: 82 })
      .toBuffer();
    return `data:image/webp;base64,${cover.toString('base64')}`;
  }

  async #readPicture(token: string): Promise<Uint8Array> {
    const { registry, grants, descriptors, previewBytes } = this.#dependencies;
    // A function, so that the second check asks for the audience of that moment and not for the
    // one at the claim.
    const use = () => ({ ...grants.activeGrantAudience(), purpose: 'preview' as const, token });
    const claim = registry.claim(use());
    const descriptor = await descriptors.resolveClaimDescriptor(claim);
    if (descriptor.kind !== 'image') throw new Error('Project cover must use an image asset');
    const { bytes } = await previewBytes.previewBytesForClaim(claim, descriptor);
    if (registry.validatePreviewGrant(use()).grantId !== claim.grantId) {
      throw new Error('Project cover asset grant changed');
    }
    return bytes;
  }
}
