import { readFile, rm } from 'node:fs/promises';
import type { ShellClipboard } from '../../packages/desktop-shell/index.js';
import { writeStateFile } from '../../platform/state-file.js';
import type { AssetAccessDescriptor } from '../../shared/contracts/assets.js';
import { MAX_GENERATED_IMAGE_BYTES } from '../../shared/files/asset-size-policy.js';
import { ActionRefusal } from '../import-export/action-refusal.js';
import type { ClipboardPublishRequest, DesktopClipboardTransfer, SystemClipboard } from './system-clipboard.js';
import { readVerifiedFile } from './verified-file.js';
import {
  AMBREL_VEVAVI_PASTEBOARD_TYPE,
  decodeVevaviPasteboardMarker,
  encodeVevaviPasteboardMarker,
  type VevaviPasteboardMarker,
} from './vevavi-pasteboard.js';

/**
 * The clipboard of systems where only the browser knows it. It reads files there, but cannot write any: other programs
 * get a picture, and what is written on cards.
 */
export class BrowserClipboard implements SystemClipboard {
  readonly #clipboard: ShellClipboard;
  readonly #lastMarkerFile: string;

  /** The file keeps the marker of the last copy: many desktops forget what a program has copied when it ends. */
  constructor(clipboard: ShellClipboard, lastMarkerFile: string) {
    this.#clipboard = clipboard;
    this.#lastMarkerFile = lastMarkerFile;
  }

  async readDesktopClipboardTransfer(): Promise<DesktopClipboardTransfer> {
    const marker = await this.#clipboard.readBytes(AMBREL_VEVAVI_PASTEBOARD_TYPE);
    if (marker.length > 0) return { kind: 'vevavi', marker: decodeVevaviPasteboardMarker(marker) };
    const filePaths = await this.#clipboard.readFiles();
    if (filePaths.length > 0) return { kind: 'files', filePaths };
    const png = await this.#clipboard.readImage();
    if (png.length > 0) return { kind: 'image', png };
    const lastMarker = (await this.#clipboard.isEmpty()) ? await this.#readLastMarker() : undefined;
    if (lastMarker) return { kind: 'vevavi', marker: lastMarker };
    throw new ActionRefusal(
      'clipboard_empty',
      'System Clipboard has no Vevavi nodes, files, or images that can be pasted',
    );
  }

  async publish({ files, text, marker }: ClipboardPublishRequest): Promise<void> {
    const [file, ...others] = files;
    const picture = file && others.length === 0 ? await readPicture(file) : undefined;
    if (!marker && !picture) {
      throw new ActionRefusal('clipboard_takes_no_files', 'The current system does not support the file Clipboard');
    }
    const markerBytes = marker && encodeVevaviPasteboardMarker(marker);
    await this.#clipboard.write({
      ...(markerBytes && { [AMBREL_VEVAVI_PASTEBOARD_TYPE]: markerBytes }),
      ...(picture && { 'image/png': picture }),
      ...(text && { 'text/plain': Buffer.from(text) }),
    });
    await rm(this.#lastMarkerFile, { force: true });
    if (markerBytes) this.#keepMarker(markerBytes);
  }

  #keepMarker(marker: Uint8Array): void {
    try {
      writeStateFile(this.#lastMarkerFile, marker, { mode: 0o600 });
    } catch (error) {
      // The cards are in the clipboard, so this copy has not failed.
      console.warn('What was copied may be forgotten when the application ends', error);
    }
  }

  async #readLastMarker(): Promise<VevaviPasteboardMarker | undefined> {
    try {
      return decodeVevaviPasteboardMarker(await readFile(this.#lastMarkerFile));
    } catch {
      // Nothing was copied yet, or the file is damaged, and then there is nothing to paste.
      return undefined;
    }
  }
}

/** The picture in the one format that every program takes; nothing when the file is none or too large. */
async function readPicture(file: AssetAccessDescriptor): Promise<Uint8Array | undefined> {
  if (file.kind !== 'image' || file.totalBytes > MAX_GENERATED_IMAGE_BYTES) return undefined;
  const picture = await readVerifiedFile(file, MAX_GENERATED_IMAGE_BYTES);
  try {
    const { default: sharp } = await import('sharp');
    return await sharp(picture).autoOrient().png({ compressionLevel: 1 }).toBuffer();
  } catch {
    // Damaged, or in a format that only players know.
    return undefined;
  }
}
