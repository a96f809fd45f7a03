import { rm } from 'node:fs/promises';
import { isDeepStrictEqual } from 'node:util';
import type { ShellClipboard } from '../../packages/desktop-shell/index.js';
import type { AssetAccessDescriptor } from '../../shared/contracts/assets.js';
import { isRecord } from '../../shared/values/is-record.js';
import { ActionRefusal } from '../import-export/action-refusal.js';
import type { ClipboardHelper } from './clipboard-helper.js';
import { leaseFiles, removeStaleLeases } from './clipboard-lease.js';
import type { ClipboardPublishRequest, DesktopClipboardTransfer, SystemClipboard } from './system-clipboard.js';
import {
  decodeVevaviPasteboardMarker,
  encodeVevaviPasteboardMarker,
  AMBREL_VEVAVI_PASTEBOARD_TYPE as markerType,
  type VevaviPasteboardMarker,
} from './vevavi-pasteboard.js';

const maxFiles = 100;
const longestPasteMs = 3_600_000;

interface SystemFileClipboardSnapshot {
  filePaths: string[];
  markerValue?: string;
}

interface CopiedCards {
  filePaths: string[];
  marker: VevaviPasteboardMarker;
}

/** The clipboard of systems where it holds files: other programs get copies of them under the titles of their cards. */
export class SystemFileClipboard implements SystemClipboard {
  readonly #options: { helper: ClipboardHelper; shell: ShellClipboard; leaseRoot: string; fallbackName(): string };
  /** The folder with the files that the clipboard names. */
  #lease: string | undefined;
  /** What lies there together with these files, and with no others: each copy has a folder of its own. */
  #copied: CopiedCards | undefined;

  constructor(options: { helper: ClipboardHelper; shell: ShellClipboard; leaseRoot: string; fallbackName(): string }) {
    this.#options = options;
    void removeStaleLeases(options.leaseRoot);
  }

  async readDesktopClipboardTransfer(): Promise<DesktopClipboardTransfer> {
    const { helper, shell } = this.#options;
    const ownMarker = await this.#readOwnMarker();
    if (ownMarker) return { kind: 'vevavi', marker: decodeVevaviPasteboardMarker(ownMarker) };
    const { filePaths, markerValue } = readContent(helper, await helper.read({ markerType }));
    if (markerValue) return { kind: 'vevavi', marker: decodeVevaviPasteboardMarker(Buffer.from(markerValue)) };
    if (filePaths.length > 0) return { kind: 'files', filePaths };
    const png = await shell.readImage();
    if (png.length > 0) return { kind: 'image', png };
    throw new ActionRefusal(
      'clipboard_empty',
      'System Clipboard has no Vevavi nodes, files, or images that can be pasted',
    );
  }

  /** Cards of our own are known to the page at once, while programs of the system take up to a second to start. */
  async #readOwnMarker(): Promise<Uint8Array | undefined> {
    const { shell } = this.#options;
    try {
      const marker = await shell.readBytes(markerType);
      if (marker.length > 0) return marker;
      if (!this.#copied || !isDeepStrictEqual(await shell.readFiles(), this.#copied.filePaths)) return undefined;
      return encodeVevaviPasteboardMarker(this.#copied.marker);
    } catch {
      return undefined; // browsers refuse some of what other programs copy, and the program of the system reads it all
    }
  }

  async publish({ files, text, marker }: ClipboardPublishRequest): Promise<void> {
    const { helper, shell, leaseRoot, fallbackName } = this.#options;
    if (files.length === 0 && marker) {
      await shell.write({
        [markerType]: encodeVevaviPasteboardMarker(marker),
        ...(text && { 'text/plain': Buffer.from(text) }),
      });
      return this.#replaceLease(undefined);
    }
    const lease = await leaseFiles(leaseRoot, filesToCopy(files), fallbackName());
    const { filePaths } = lease;
    try {
      const markerValue = marker && Buffer.from(encodeVevaviPasteboardMarker(marker)).toString();
      const written = readContent(helper, await helper.write({ markerType, markerValue, filePaths }));
      const isWhole = written.markerValue === markerValue && written.filePaths.join('\0') === filePaths.join('\0');
      if (!isWhole) throw new Error(`${helper.label} did not write the complete requested content`);
    } catch (error) {
      await rm(lease.folder, { recursive: true, force: true });
      throw error;
    }
    this.#replaceLease(lease.folder, marker && { filePaths, marker });
  }

  #replaceLease(folder: string | undefined, copied?: CopiedCards): void {
    const previous = this.#lease;
    this.#lease = folder;
    this.#copied = copied;
    if (!previous) return;
    // Another program may be in the middle of pasting films from there. A later start removes what stays.
    const remove = () => void rm(previous, { recursive: true, force: true }).catch(() => {});
    setTimeout(remove, longestPasteMs).unref();
  }
}

/** Cards may share a file; it is copied once. */
function filesToCopy(files: readonly AssetAccessDescriptor[]): AssetAccessDescriptor[] {
  if (files.length > maxFiles) {
    throw new ActionRefusal('clipboard_too_many_files', 'Vevavi Clipboard contains too many resource files');
  }
  return files.filter(
    ({ runtimeLocator }, index) => files.findIndex((other) => other.runtimeLocator === runtimeLocator) === index,
  );
}

/** PowerShell writes a list of one as its only entry, and nothing as null. */
function readContent({ label }: ClipboardHelper, value: unknown): SystemFileClipboardSnapshot {
  const { filePaths, markerValue } = isRecord(value) ? value : {};
  const paths = [filePaths ?? []].flat() as unknown[];
  const isContent =
    paths.every((path) => typeof path === 'string') && (markerValue == null || typeof markerValue === 'string');
  if (!isContent) throw new Error(`${label} returned an invalid result`);
  return { filePaths: paths as string[], markerValue: (markerValue as string | null) ?? undefined };
}
