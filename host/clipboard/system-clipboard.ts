import type { AssetAccessDescriptor } from '../../shared/contracts/assets.js';
import type { VevaviPasteboardMarker } from './vevavi-pasteboard.js';

/** What the user wants to paste. */
export type DesktopClipboardTransfer =
  | { kind: 'vevavi'; marker: VevaviPasteboardMarker }
  | { kind: 'files'; filePaths: string[] }
  | { kind: 'image'; png: Uint8Array };

export interface ClipboardPublishRequest {
  /** The files that other programs get, under these names. */
  files: readonly AssetAccessDescriptor[];
  /** What programs get in which one writes. */
  text?: string;
  /** Tells us that cards were copied. */
  marker?: VevaviPasteboardMarker;
}

export interface SystemClipboard {
  readDesktopClipboardTransfer(): Promise<DesktopClipboardTransfer>;
  /** Replaces whatever the clipboard held. */
  publish(publication: ClipboardPublishRequest): Promise<void>;
}
