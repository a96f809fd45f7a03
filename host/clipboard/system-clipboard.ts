import type { AssetAccessDescriptor } from '../../shared/contracts/assets.js';
import type { VevaviPasteboardMarker } from './vevavi-pasteboard.js';

/** What the user wants to paste. */
export type DesktopClipboardTransfer =
  | { kind: 'vevavi'; marker: VevaviPasteboardMarker }
  | { kind: 'files'; filePaths: string[] }
  | { kind: 'image'; png: Uint8Array };

export interface ClipboardPublishRequest {
  /** For other programs, under these names. */
  files: readonly AssetAccessDescriptor[];
  /** For programs in which one writes. */
  text?: string;
  /** For us: cards were copied. */
  marker?: VevaviPasteboardMarker;
}

export interface SystemClipboard {
  readDesktopClipboardTransfer(): Promise<DesktopClipboardTransfer>;
  /** In place of whatever the clipboard held. */
  publish(publication: ClipboardPublishRequest): Promise<void>;
}
