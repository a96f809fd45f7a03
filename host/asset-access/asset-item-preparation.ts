import { readVerifiedAssetHeader } from '../../platform/asset-file-broker.js';
import { decodeText, holdsText } from '../../platform/decode-text.js';
import { forEachAtOnce } from '../../platform/for-each-at-once.js';
import { sha256Hex } from '../../platform/sha256-hex.js';
import type { ArtifactItem, AssetAccessDescriptor, AssetRef } from '../../shared/contracts/assets.js';
import type { VevaviNode } from '../../shared/contracts/vevavi.js';
import { canIssueAssetPreview } from '../../shared/files/asset-size-policy.js';
import { isCodePreviewFile, MAX_CODE_PREVIEW_BYTES } from '../../shared/files/code-preview.js';
import { assetAccessTarget, assetTargetKey } from './asset-access-grant-registry.js';
import { stripAssetCapabilityFields, stripVevaviNodeCapabilityFields } from './asset-capability-fields.js';
import type { AssetDescriptorResolver } from './asset-descriptor-resolver.js';
import type { AssetGrantSession } from './asset-grant-session.js';
import { assetUrl } from './asset-preview-address.js';
import { BoundedCache } from './bounded-cache.js';

export interface AssetPreparationRun {
  sessionId: string;
  generation: number;
  /** One file can lie on several cards, in the trash and among earlier versions. */
  cache: Map<string, Promise<AssetAccessDescriptor>>;
  /** True for what lies in the trash: it can be seen, but not saved. */
  previewOnly: boolean;
}

export type AssetCapabilityFields = Pick<ArtifactItem, 'exportToken' | 'downloadable' | 'previewUrl'>;

/** Turns the runtime's items into the page's: no paths, but tokens to see and save what may be seen and saved. */
export class AssetItemPreparation {
  readonly #descriptors: AssetDescriptorResolver;
  readonly #grants: AssetGrantSession;
  readonly #excerpts = new CodeExcerpts();

  constructor(dependencies: { descriptors: AssetDescriptorResolver; grants: AssetGrantSession }) {
    this.#descriptors = dependencies.descriptors;
    this.#grants = dependencies.grants;
  }

  /** `knownText` may be all that is in the file, as the card of a text has it. Then nobody reads the file. */
  async prepareItemForRenderer(item: ArtifactItem, run: AssetPreparationRun, knownText?: string): Promise<void> {
    stripAssetCapabilityFields(item);
    if (item.assetRef?.shape !== 'file') return;
    try {
      const descriptor = await this.#resolveOnce(item.id, item.assetRef, run);
      if (!this.#isCurrent(run)) return;
      // A file that cannot be read now may still be one that can be saved later.
      const previewText = await this.#excerpts.read(descriptor, knownText).catch(() => undefined);
      if (!this.#isCurrent(run)) return;
      if (previewText !== undefined) item.previewText = previewText;
      Object.assign(item, this.grantedFields(descriptor, run));
    } catch {
      // Offline, changed, or not ours any more: the card stays, without a preview.
    }
  }

  async prepareVevaviNodesForRenderer(nodes: readonly VevaviNode[], run: AssetPreparationRun): Promise<void> {
    for (const node of nodes) stripVevaviNodeCapabilityFields(node);
    const current = nodes.flatMap(({ data: { items = [], description } }) =>
      items.map((item) => ({ item, text: description })),
    );
    const earlier = run.previewOnly ? [] : current.flatMap(({ item }) => item.versionHistory ?? []);
    const all = [...current, ...earlier.flatMap(({ item }) => (item ? [{ item, text: undefined }] : []))];
    // All of them with one question; only the reading of files goes a few at a time.
    for (const { item } of all) {
      // Whoever prepares the item hears of the failure.
      if (item.assetRef?.shape === 'file') this.#resolveOnce(item.id, item.assetRef, run).catch(() => {});
    }
    await forEachAtOnce(all, ({ item, text }) => this.prepareItemForRenderer(item, run, text));
  }

  grantedFields(
    descriptor: AssetAccessDescriptor,
    { generation, previewOnly }: Pick<AssetPreparationRun, 'generation' | 'previewOnly'>,
  ): AssetCapabilityFields {
    const issue = (purpose: 'preview' | 'export') => this.#grants.issueAssetGrant(descriptor, purpose, generation);
    const exported = previewOnly ? undefined : issue('export');
    const preview = canIssueAssetPreview(descriptor.kind, descriptor.totalBytes) ? issue('preview') : undefined;
    return {
      ...(exported && { exportToken: exported.token, downloadable: true }),
      ...(preview && { previewUrl: assetUrl(preview.token) }),
    };
  }

  #resolveOnce(itemId: string, assetRef: AssetRef, { sessionId, cache }: AssetPreparationRun) {
    const key = assetTargetKey(assetAccessTarget(itemId, assetRef));
    const known = cache.get(key);
    if (known) return known;
    const descriptor = this.#descriptors.resolveAssetDescriptor(sessionId, itemId, assetRef);
    cache.set(key, descriptor);
    return descriptor;
  }

  #isCurrent({ sessionId, generation }: AssetPreparationRun): boolean {
    return this.#grants.isCurrent(sessionId, generation);
  }
}

const excerptBytes = 16 * 1024;
const maxHeldBytes = 32 * 1024 ** 2;

/** What cards of code files show. Checking a file reads all of it, so each content is read once, not at every change. */
class CodeExcerpts {
  readonly #held = new BoundedCache<{ text?: string }>(maxHeldBytes);

  /** Nothing when the file is not code, whatever its name says. `knownText` spares the reading if it is the file's. */
  async read(descriptor: AssetAccessDescriptor, knownText?: string): Promise<string | undefined> {
    const { name, kind, totalBytes, contentHash } = descriptor;
    if (!isCodePreviewFile(name) || (kind !== 'html' && totalBytes > MAX_CODE_PREVIEW_BYTES)) return undefined;
    const held = this.#held.get(contentHash);
    if (held) return held.text;
    const bytes =
      knownText !== undefined && sha256Hex(knownText) === contentHash
        ? Buffer.from(knownText).subarray(0, excerptBytes)
        : await readVerifiedAssetHeader(descriptor, excerptBytes);
    const isCut = bytes.length < totalBytes;
    const excerpt = holdsText(bytes) ? { text: decodeText(bytes, { isCut }).replace(/\r\n?/g, '\n') } : {};
    this.#held.set(contentHash, excerpt, bytes.length);
    return excerpt.text;
  }
}
