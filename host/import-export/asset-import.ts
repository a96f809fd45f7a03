/*
 * Brings files into the runtime as assets, from a file dialog, from a drop or from a PNG that a
 * page has drawn. Each way first ties the request to the active session, then checks the rest of
 * the input, and ends in an "asset.addMany" command. Chosen and dropped files share one path that
 * inspects them, adds them and then starts on picture copies. Library imports are sent in batches,
 * with the number of files left pushed to the main window. A drawn PNG is written to a staged file
 * first.
 */
import { join } from 'node:path';
import { replaceForbiddenCharacters } from '../../platform/file-names.js';
import type { ExactFile } from '../../platform/verified-asset-source.js';
import type { LocalAssetImport } from '../../shared/contracts/assets.js';
import { commandLimits } from '../../shared/contracts/command-limits.js';
import type { Point } from '../../shared/contracts/foundation.js';
import type { RuntimeCommandCompleted } from '../../shared/contracts/runtime-commands.js';
import { mediaFormats } from '../../shared/files/media-formats.js';
import { mayHavePictureCopy, smallestPictureCopy } from '../../shared/files/picture-copy.js';
import { isRecord } from '../../shared/values/is-record.js';
import type { NativeActionDependencies } from '../asset-access/native-action.js';
import type { RuntimeLink } from '../asset-access/runtime-link.js';
import type { PictureCopies } from '../previews/picture-copies.js';
import { desktopHostCopy } from '../windows/desktop-host-copy.js';
import { pushToWindows } from '../windows/push-to-windows.js';
import { takeSessionAudience } from './action-audience.js';
import type { CopiesUnderWay } from './copies-under-way.js';
import { addLocalAssets, collectImportedAssetFiles } from './local-asset-inspection.js';
import { withStagedFile } from './staged-file.js';

const maxSourceNodes = 40;
const maxNodeIdLength = 200;
const maxNameLength = 120;
/** After each of these, the user hears how far an import into the library has come. */
const libraryFilesAtOnce = 20;

/** Dialogs name them without the dot. */
const mediaExtensions = [...mediaFormats.flatMap(({ extensions }) => extensions), '.pdf'].map((extension) =>
  extension.slice(1),
);

interface AssetImportDependencies extends NativeActionDependencies {
  scratchRoot: string;
  copies: CopiesUnderWay;
  pictureCopies: PictureCopies;
}

/** Brings files of the user onto the canvas or into the material library. Its arguments come from a page as they are. */
export class AssetImport {
  readonly #dependencies: AssetImportDependencies;

  constructor(dependencies: AssetImportDependencies) {
    this.#dependencies = dependencies;
  }

  /** Nothing when the user changes their mind. */
  async selectAssets(input: {
    sessionId: unknown;
    sourceNodeIds?: unknown;
    destination?: unknown;
    position?: unknown;
  }): Promise<RuntimeCommandCompleted | null> {
    const { getRuntime, windows, dialogs, grants } = this.#dependencies;
    const runtime = getRuntime();
    // A missing runtime or window gives the same null as a cancelled dialog.
    if (!runtime || !windows.mainWindow) return null;
    const audience = takeSessionAudience(grants, input.sessionId);
    const { sessionId } = audience;
    // The target is checked before the dialog, so the user is not asked for files that could not
    // be placed. The source nodes are split off because only the canvas command takes them.
    const { sourceNodeIds, ...target } = importTarget(input);

    const text = (key: Parameters<typeof desktopHostCopy>[1]) => desktopHostCopy(windows.locale, key);
    const paths = await dialogs.open({
      owner: windows.mainWindow,
      title: text(target.destination === 'library' ? 'dialog.asset.library' : 'dialog.asset.vevavi'),
      choose: 'files',
      placeName: 'files',
      filters: [
        { name: text('dialog.asset.mediaFilter'), extensions: mediaExtensions },
        { name: text('dialog.asset.allFiles'), extensions: ['*'] },
      ],
    });
    if (!paths.length) return null;
    // The user may have switched session or page while the dialog was open. Without this check the
    // files would be added for a page that no longer shows them.
    audience.assertUnchanged('Session or window grant changed during asset selection');
    this.#tellLeft(paths.length);
    return this.#add(paths, (assets) =>
      target.destination === 'library'
        ? this.#addToLibrary(runtime, sessionId, assets)
        : runtime.invoke({ type: 'asset.addMany', sessionId, assets, ...target, sourceNodeIds }),
    );
  }

  async importDroppedAssets(
    sessionId: unknown,
    paths: unknown,
    place: unknown,
  ): Promise<RuntimeCommandCompleted | null> {
    const { getRuntime, grants } = this.#dependencies;
    const runtime = getRuntime();
    if (!runtime) return null;
    const { sessionId: ownId } = takeSessionAudience(grants, sessionId);
    // The place is the word "library", the word "message" or a point on the canvas. Anything else
    // throws before a file is looked at.
    if (place === 'library') {
      // The number reported is that of the files collected, not of the paths handed in.
      const files = await collectImportedAssetFiles(paths);
      this.#tellLeft(files.length);
      return this.#add(files, (assets) => this.#addToLibrary(runtime, ownId, assets));
    }
    const isForMessage = place === 'message';
    if (!isForMessage && !isImportPosition(place)) throw new Error('Drop position is invalid');
    const target = isForMessage ? { isForMessage } : { position: place };
    return this.#add(await collectImportedAssetFiles(paths), (assets) =>
      runtime.invoke({ type: 'asset.addMany', sessionId: ownId, assets, ...target }),
    );
  }

  async #add(
    paths: string[],
    add: (assets: LocalAssetImport[]) => Promise<RuntimeCommandCompleted>,
  ): Promise<RuntimeCommandCompleted> {
    const { copies, pictureCopies } = this.#dependencies;
    // The inspected assets are known only inside the callback below, so the pictures are carried
    // out through this variable.
    let pictures: ExactFile[] = [];
    const added = await copies.finish(() =>
      addLocalAssets(paths, (assets) => {
        pictures = picturesOf(assets);
        return add(assets);
      }),
    );
    // Not awaited: the import is done, and the caller need not wait for copies that are made in
    // advance. When adding fails, this line is not reached.
    void pictureCopies.makeAhead(pictures);
    return added;
  }

  async #addToLibrary(
    runtime: RuntimeLink,
    sessionId: string,
    assets: LocalAssetImport[],
  ): Promise<RuntimeCommandCompleted> {
    const add = (some: LocalAssetImport[]) =>
      runtime.invoke({ type: 'asset.addMany', sessionId, assets: some, destination: 'library' });
    // The library shows the newest first. So the last one goes first, and they stand there as they were chosen.
    const left = assets.toReversed();
    // With 45 files, 20 are added and 25 reported left, then 20 more and 5 left, and the last 5 go
    // out after the loop. Exactly 20 files skip the loop, so the final batch is empty only if
    // there were no files at all.
    while (left.length > libraryFilesAtOnce) {
      await add(left.splice(0, libraryFilesAtOnce));
      this.#tellLeft(left.length);
    }
    // The caller gets the result of the last batch only. If a batch fails, the ones before it have
    // already been sent.
    return add(left);
  }

  #tellLeft(fileCount: number): void {
    pushToWindows([this.#dependencies.windows.mainWindow], 'desktop:assetImport.left', fileCount);
  }

  /** The mask that the user has painted over a picture, next to that. */
  async importGeneratedImage(input: {
    sessionId: unknown;
    name: unknown;
    dataUrl: unknown;
    sourceNodeIds: unknown;
  }): Promise<RuntimeCommandCompleted | null> {
    const { getRuntime, grants, scratchRoot } = this.#dependencies;
    const runtime = getRuntime();
    if (!runtime || typeof input.sessionId !== 'string') return null;
    const audience = takeSessionAudience(grants, input.sessionId);
    const { sessionId } = audience;
    // Name, source nodes and picture data are all checked before a file is staged, so refused
    // input writes nothing.
    const name = generatedImageName(input.name);
    const sourceNodeIds = parseSourceNodeIds(input.sourceNodeIds, 'Generated image source node is invalid');
    const bytes = decodeGeneratedPngDataUrl(input.dataUrl);
    const folder = join(scratchRoot, 'managed-imports');
    return withStagedFile({ folder, extension: '.png', bytes }, (path) =>
      addLocalAssets([path], (pictures) => {
        // Staging and inspecting take time, so the session is compared once more right before the
        // command.
        audience.assertUnchanged('Session or window grant changed during generated-image import');
        // The asset would otherwise carry a name that comes from the staged file; the page's name
        // replaces it.
        const assets = pictures.map((asset) => ({ ...asset, name }));
        return runtime.invoke({ type: 'asset.addMany', sessionId, assets, sourceNodeIds, isMask: true });
      }),
    );
  }
}

/**
 * Keeps only images for which the smallest copy is possible, and renames their fields to the form
 * that the copy maker takes.
 */
function picturesOf(assets: readonly LocalAssetImport[]): ExactFile[] {
  return assets
    .filter(({ kind, width, height }) => kind === 'image' && mayHavePictureCopy({ width, height }, smallestPictureCopy))
    .map(({ localPath, size, contentHash }) => ({ runtimeLocator: localPath, totalBytes: size, contentHash }));
}

function importTarget({
  destination = 'vevavi',
  position,
  sourceNodeIds = [],
}: {
  destination?: unknown;
  position?: unknown;
  sourceNodeIds?: unknown;
}): { destination: 'vevavi' | 'library'; position?: Point; sourceNodeIds: string[] } {
  if (destination !== 'vevavi' && destination !== 'library') throw new Error('Asset import target is invalid');
  // Both null and undefined mean that no position was given. The defaults above stand in for
  // undefined only, so a destination or source list of null is refused.
  const isPlaced = position !== undefined && position !== null;
  // The library has no positions, so even a valid point is refused there.
  if (isPlaced && (destination === 'library' || !isImportPosition(position))) {
    throw new Error('Invalid Vevavi import position');
  }
  const sources = parseSourceNodeIds(sourceNodeIds, 'Asset import source node is invalid');
  if (destination === 'library' && sources.length) {
    throw new Error('Asset library imports cannot bind a Vevavi source node');
  }
  // Spreading false adds nothing, so without a position the key is absent from the result.
  return { destination, ...(isPlaced && { position: position as Point }), sourceNodeIds: sources };
}

function parseSourceNodeIds(value: unknown, refusal: string): string[] {
  const isNodeId = (id: unknown) => typeof id === 'string' && id !== '' && id.length <= maxNodeIdLength;
  // The limit applies before duplicates are removed: 41 entries are refused even if they all name
  // one node.
  if (!Array.isArray(value) || value.length > maxSourceNodes || !value.every(isNodeId)) throw new Error(refusal);
  // Each ID stays once, in the order of its first appearance.
  return [...new Set<string>(value)];
}

function isImportPosition(value: unknown): value is Point {
  // The limit itself is allowed in both directions. NaN fails, because every comparison with it is
  // false.
  const isCoordinate = (part: unknown) => typeof part === 'number' && Math.abs(part) <= commandLimits.farthestPoint;
  return isRecord(value) && isCoordinate(value.x) && isCoordinate(value.y);
}

function generatedImageName(value: unknown): string {
  // Anything but text becomes an empty name and is refused below. The cut comes before the ending
  // is added, so a name of 120 characters can grow to 124.
  const name = typeof value === 'string' ? replaceForbiddenCharacters(value).trim().slice(0, maxNameLength) : '';
  if (!name) throw new Error('Generated image name is invalid');
  return name.toLowerCase().endsWith('.png') ? name : `${name}.png`;
}

/**
 * 20 MiB are 20,971,520 bytes, which makes 27,962,028 characters of padded base64. The limit on
 * the address comes to 27,962,091, enough for that and the 22 characters of the prefix.
 */
const maxBytes = 20 * 1024 ** 2;
/** The longest address: base64, with what stands before it. */
const maxLength = Math.ceil((maxBytes * 4) / 3) + 64;
const prefix = 'data:image/png;base64,';
const pngSignature = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);

/** The picture that a page has drawn, such as a mask. */
function decodeGeneratedPngDataUrl(dataUrl: unknown): Buffer {
  // The length is tested before decoding, so an oversized text does not cost a buffer.
  if (typeof dataUrl !== 'string' || dataUrl.length > maxLength) {
    throw new Error('Generated image data is invalid or exceeds the 20 MiB limit');
  }
  // The slice is taken before the prefix has been confirmed. That does no harm, since the check
  // below refuses a wrong prefix before the bytes are used.
  const base64 = dataUrl.slice(prefix.length);
  const png = Buffer.from(base64, 'base64');
  // What the decoder skips or mends does not come back the same.
  if (!dataUrl.startsWith(prefix) || png.toString('base64') !== base64) {
    throw new Error('Generated image must be a standard PNG data URL');
  }
  // The limit on the text leaves room for a few bytes too many, so the decoded size is tested as
  // well. Data shorter than the signature fails the comparison, which covers an empty picture.
  if (png.length > maxBytes || !png.subarray(0, pngSignature.length).equals(pngSignature)) {
    throw new Error('Generated image PNG data is invalid or exceeds the 20 MiB limit');
  }
  return png;
}
