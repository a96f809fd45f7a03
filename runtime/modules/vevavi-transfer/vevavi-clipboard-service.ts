/*
 * Keeps the last copied cards as JSON under one metadata key, and gives them out again for pasting
 * or for other programs. Copying exports a fragment and notes where its files lie. Later calls
 * must present the same clipboard id, or they fail because another copy has taken its place.
 * Pasting hands the fragment to the import and may go to another canvas, while the files and text
 * for other programs are given just for the canvas of the copy. Finding the file behind a single
 * card is separate and does not use the clipboard.
 */
import { lstatSync } from 'node:fs';
import { extname, posix } from 'node:path';
import type { AssetAccessDescriptor } from '../../../shared/contracts/assets.js';
import type {
  VevaviClipboardFileSet,
  VevaviNodeFileLocation,
  VevaviPastePlacement,
} from '../../../shared/contracts/vevavi.js';
import { isNodeText } from '../../../shared/files/node-text-files.js';
import { withoutFileEnding } from '../../../shared/files/without-file-ending.js';
import { messageOf } from '../../../shared/values/message-of.js';
import { DomainError } from '../../kernel/domain-error.js';
import { resolveVevaviPath } from '../../project-folder/project-paths.js';
import { readTextFile } from '../../project-folder/read-text-file.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import type { VevaviHost } from '../vevavi/ports/vevavi-host.js';
import type { WorkspaceCatalogRepository } from '../workspace/workspace-catalog-repository.js';
import {
  clipboardSchema,
  isClipboardId,
  parseVevaviClipboard,
  type VevaviClipboard,
  vevaviClipboardMetadataKey,
} from './vevavi-clipboard.js';
import type { VevaviFragment } from './vevavi-fragment.js';
import type { VevaviFragmentImportResult } from './vevavi-fragment-import-service.js';
import type { VevaviFragmentService } from './vevavi-fragment-service.js';

export interface VevaviClipboardDependencies {
  fragments: VevaviFragmentService;
  documents: Pick<VevaviDocumentRepository, 'findActiveDocumentNode' | 'findNodeFileState'>;
  catalog: Pick<WorkspaceCatalogRepository, 'getMetadata' | 'setMetadata'>;
  host: Pick<VevaviHost, 'getVevaviId' | 'vevaviWorkspace' | 'vevaviPlaceOfCopies' | 'copy'>;
}

/** Copies cards from canvas to canvas. There is one clipboard for the whole workspace. */
export class VevaviClipboardService {
  readonly #deps: VevaviClipboardDependencies;

  constructor(deps: VevaviClipboardDependencies) {
    this.#deps = deps;
  }

  /**
   * The caller supplies the id, which later calls use to show that they mean this copy. Storing it
   * replaces whatever was copied before, from whichever canvas.
   */
  copy(sessionId: string, nodeIds: readonly string[], clipboardId: string): void {
    const { fragments, catalog, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionId);
    // Parsing demands the same shape of id, so a copy stored with another one could not be read
    // back.
    if (!isClipboardId(clipboardId)) throw new Error('Vevavi Clipboard identity is invalid');
    const title = host.copy('vevavi.clipboardTitle');
    const { fragment, origin: sourceOrigin } = fragments.exportFragment(vevaviId, { title, nodeIds });
    const clipboard: VevaviClipboard = {
      schema: clipboardSchema,
      vevaviId,
      sourceSessionId: sessionId,
      clipboardId,
      sourceOrigin,
      fragment,
      files: [...fragments.findFiles(fragment, sessionId).values()],
    };
    catalog.setMetadata(vevaviClipboardMetadataKey, JSON.stringify(clipboard));
  }

  /** What other programs get of the copy. Files that cannot be had now are left out. */
  resolveFiles(sessionId: string, clipboardId: string): VevaviClipboardFileSet {
    const vevaviId = this.#deps.host.getVevaviId(sessionId);
    const { fragment, ...clipboard } = this.#read(clipboardId);
    if (clipboard.vevaviId !== vevaviId) throw new Error('Vevavi Clipboard does not belong to the current Vevavi');
    // Files are looked up anew instead of being taken from the `files` noted when copying, which
    // are meant for `paste`.
    const found = this.#deps.fragments.findFiles(fragment, sessionId);
    const files = new Map<string, AssetAccessDescriptor>();
    for (const { data } of fragment.nodes) {
      for (const { id } of data.items ?? []) {
        const file = found.get(id);
        // Two cards that show the same version give one file, named after the card that comes
        // first in the fragment.
        if (!file || files.has(file.assetRef.versionId)) continue;
        files.set(file.assetRef.versionId, { ...file, name: readableName(data.title, file.name) });
      }
    }
    return { vevaviId, clipboardId, files: [...files.values()], text: writtenText(fragment, found) };
  }

  resolveNodeFile(sessionId: string, nodeId: string): VevaviNodeFileLocation {
    return locateNodeFile(this.#deps, sessionId, nodeId);
  }

  /** Everything that was copied, or nothing. It can be pasted again and again. */
  async paste(
    sessionId: string,
    clipboardId: string,
    placement?: VevaviPastePlacement,
  ): Promise<VevaviFragmentImportResult> {
    const { fragments, host } = this.#deps;
    // A clipboard in the earlier schema may lack the session in which it was copied. Such a copy
    // can be pasted on its own canvas alone.
    const { fragment, vevaviId, sourceSessionId, files: knownFiles } = this.#read(clipboardId);
    const isSameVevavi = vevaviId === host.getVevaviId(sessionId);
    if (sourceSessionId === undefined && !isSameVevavi) {
      throw new Error('Vevavi Clipboard does not belong to the current Vevavi');
    }
    // Groups are nodes as well, but are not counted as cards. For a group around three cards, the
    // reason counts 3, and 3 < 4 nodes tells the placement that a group is among them.
    const cards = fragment.nodes.filter(({ kind }) => kind !== 'group');
    return fragments.importFragment({
      sessionId,
      reason: host.copy('vevavi.reason.paste', { count: cards.length }),
      fragment,
      knownFiles,
      source: { vevaviId, sessionId: sourceSessionId },
      ...(placement && {
        // Passed on just when a placement was given, and called by the import once it knows the
        // cards. The original ids are named just on the same canvas, since they mean nothing on
        // another.
        chooseOrigin(drawnCards) {
          return host.vevaviPlaceOfCopies(sessionId, {
            cards: drawnCards,
            originalIds: isSameVevavi ? fragment.nodes.map(({ sourceNodeId }) => sourceNodeId) : [],
            hand: placement.type === 'point' ? placement.point : undefined,
            isGroup: cards.length < fragment.nodes.length,
            isForMessage: placement.type === 'viewport' && placement.isForMessage,
          });
        },
      }),
    });
  }

  /**
   * The text is parsed before the ids are compared, so unreadable data are reported as unreadable
   * even if the id would not have matched. An empty clipboard counts as replaced.
   */
  #read(clipboardId: string): VevaviClipboard {
    const text = this.#deps.catalog.getMetadata(vevaviClipboardMetadataKey);
    const clipboard = text ? readClipboard(text) : undefined;
    if (clipboard?.clipboardId === clipboardId) return clipboard;
    throw new DomainError('vevavi_clipboard_replaced', 'Vevavi Clipboard was replaced');
  }
}

function readClipboard(text: string): VevaviClipboard {
  try {
    return parseVevaviClipboard(text);
  } catch (cause) {
    // The message of the parser becomes that of the domain error, whose code lets callers tell
    // damaged data from a replaced copy.
    const reason = messageOf(cause);
    throw new DomainError('vevavi_clipboard_unreadable', reason, undefined, { cause });
  }
}

/**
 * Joins the texts in reading order, from top to bottom and then from left to right. Cards at (400,
 * 0), (0, 100) and (0, 0) come out as (0, 0), (400, 0), (0, 100). Empty texts are left out, so
 * they leave no blank paragraphs.
 */
function writtenText({ nodes }: VevaviFragment, files: ReadonlyMap<string, AssetAccessDescriptor>): string {
  return nodes
    .toSorted((one, other) => one.position.y - other.position.y || one.position.x - other.position.x)
    .flatMap(({ kind, data }) => {
      // An instruction card gives its description and nothing else, so the text of a file it shows
      // is not added a second time.
      if (kind === 'instruction') return data.description?.trim() || [];
      return (data.items ?? []).flatMap(({ id }) => textOf(files.get(id)) || []);
    })
    .join('\n\n');
}

/** The text of a file that was brought in, as far as it is one. */
function textOf(file: AssetAccessDescriptor | undefined): string | undefined {
  // Name and size are checked first, so that a file which does not count as text is not read at
  // all.
  if (!file || !isNodeText(file.name, file.totalBytes)) return undefined;
  return readTextFile(file.runtimeLocator).trim();
}

/** The title of the card, with the extension of the file. */
function readableName(title: string, fileName: string): string {
  // Just the last part of a title with slashes is used: 'shots/cover' on the file 'a1.png' gives
  // 'cover.png'. If no title is left, the file keeps its own name.
  const stem = withoutFileEnding(posix.basename(title.trim())) || posix.basename(fileName, extname(fileName));
  return stem + extname(fileName);
}

/** The file that a card shows, for the file manager of the system. */
function locateNodeFile(
  deps: {
    documents: Pick<VevaviDocumentRepository, 'findActiveDocumentNode' | 'findNodeFileState'>;
    host: Pick<VevaviHost, 'getVevaviId' | 'vevaviWorkspace'>;
  },
  sessionId: string,
  nodeId: string,
): VevaviNodeFileLocation {
  const { documents, host } = deps;
  const vevaviId = host.getVevaviId(sessionId);
  const workspace = host.vevaviWorkspace(vevaviId);
  if (!workspace) throw new Error('Vevavi working directory is unavailable');
  // The stored path is relative to the folder of the canvas and is resolved against it below.
  const filePath = documents.findNodeFileState(vevaviId, nodeId)?.filePath;
  if (!filePath) throw new Error('Node has no current file to reveal in a folder');
  const runtimeLocator = resolveVevaviPath(workspace.vevaviRoot, filePath);
  // `lstatSync` does not follow symbolic links, so a link does not count as a file. A missing
  // entry gives undefined instead of an exception.
  const isFile = lstatSync(runtimeLocator, { throwIfNoEntry: false })?.isFile();
  // A recorded file is not enough: the card must also still be active on the canvas.
  if (!isFile || !documents.findActiveDocumentNode(vevaviId, nodeId)) {
    throw new Error('The current Node file is unavailable');
  }
  return { sessionId, vevaviId, nodeId, runtimeLocator };
}
