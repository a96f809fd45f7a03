import { readVerifiedAssetHeader } from '../../platform/asset-file-broker.js';
import { decodeText, holdsText } from '../../platform/decode-text.js';
import { sha256Hex } from '../../platform/sha256-hex.js';
import type { AssetAccessDescriptor } from '../../shared/contracts/assets.js';
import { isCodePreviewFile, MAX_CODE_PREVIEW_BYTES } from '../../shared/files/code-preview.js';
import { BoundedCache } from './bounded-cache.js';

const excerptBytes = 16 * 1024;
const maxHeldBytes = 32 * 1024 ** 2;

/** What cards of code files show. Checking a file reads all of it, so each content is read once, not at every change. */
export class CodeExcerpts {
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
