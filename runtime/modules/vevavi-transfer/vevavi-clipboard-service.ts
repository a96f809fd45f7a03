import { extname, posix } from 'node:path';
import type { AssetAccessDescriptor } from '../../../shared/contracts/assets.js';
import type { Point } from '../../../shared/contracts/foundation.js';
import type {
  PastePlacement,
  VevaviClipboardFileSet,
  VevaviNodeFileLocation,
} from '../../../shared/contracts/vevavi.js';
import type { Clock } from '../../kernel/clock.js';
import { DomainError } from '../../kernel/domain-error.js';
import { withCopiesAhead } from '../../project-folder/copies-ahead.js';
import type { ProjectArtifactDeliveryService } from '../artifact-delivery/project-artifact-delivery-service.js';
import type { RuntimeAssetAccessService } from '../assets/runtime-asset-access-service.js';
import type { SessionRepository } from '../conversation/session-repository.js';
import { projectVevaviContentEdges } from '../vevavi/domain/project-vevavi-content-edges.js';
import type { VevaviDocumentNode } from '../vevavi/domain/vevavi-document.js';
import { farthestCoordinate, wholeCoordinate } from '../vevavi/domain/vevavi-position.js';
import { boundsOf } from '../vevavi/layout/rectangles.js';
import { chooseVevaviFragmentPasteOrigin } from '../vevavi/layout/vevavi-fragment-placement.js';
import { resolveVevaviNodeSize } from '../vevavi/layout/vevavi-node-size.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import type { VevaviHost } from '../vevavi/ports/vevavi-host.js';
import type { WorkspaceCatalogRepository } from '../workspace/workspace-catalog-repository.js';
import {
  clipboardMetadataKey,
  clipboardSchema,
  isClipboardId,
  parseVevaviClipboard,
  type VevaviClipboard,
} from './vevavi-clipboard.js';
import { takeVevaviFragment, upperLeft, type VevaviFragment } from './vevavi-fragment.js';
import type { VevaviFragmentPasteService } from './vevavi-fragment-paste-service.js';
import { locateNodeFile } from './vevavi-node-file-location.js';

export interface VevaviClipboardDependencies {
  documents: VevaviDocumentRepository;
  catalog: Pick<WorkspaceCatalogRepository, 'getMetadata' | 'setMetadata' | 'resolveVevaviId'>;
  sessions: Pick<SessionRepository, 'findLatestVevaviSessionId'>;
  assetAccess: Pick<RuntimeAssetAccessService, 'findArtifactAccesses'>;
  projectFiles: Pick<ProjectArtifactDeliveryService, 'syncGeneratedArtifactsToProject'>;
  pastes: Pick<VevaviFragmentPasteService, 'paste'>;
  clock: Clock;
  host: Pick<VevaviHost, 'getVevaviId' | 'validateNodeIds' | 'measuredVevaviNodeSizes' | 'vevaviWorkspace' | 'copy'>;
}

/** The card's own file, and the revision that is kept of it. */
const copiesOfEach = 2;

/** Copies cards from canvas to canvas. There is one clipboard for the whole workspace. */
export class VevaviClipboardService {
  readonly #deps: VevaviClipboardDependencies;

  constructor(deps: VevaviClipboardDependencies) {
    this.#deps = deps;
  }

  /** Groups with all that is in them. What is in the trash stays there. */
  copy(sessionId: string, nodeIds: readonly string[], clipboardId: string): void {
    const { documents, catalog, clock, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionId);
    if (!isClipboardId(clipboardId)) throw new Error('Vevavi Clipboard identity is invalid');
    const nodes = this.#selected(vevaviId, nodeIds);
    const clipboard: VevaviClipboard = {
      schema: clipboardSchema,
      vevaviId,
      sourceSessionId: sessionId,
      clipboardId,
      sourceOrigin: upperLeft(nodes),
      fragment: takeVevaviFragment({
        title: host.copy('vevavi.clipboardTitle'),
        nodes,
        edges: projectVevaviContentEdges(
          documents.listActiveNodeKinds(vevaviId),
          documents.listDocumentEdges(vevaviId),
        ),
        measuredSizes: host.measuredVevaviNodeSizes(vevaviId, nodes),
        createdAt: clock.now().toISOString(),
      }),
    };
    catalog.setMetadata(clipboardMetadataKey, JSON.stringify(clipboard));
  }

  /** What other programs get of the copy. Files that cannot be had now are left out. */
  resolveFiles(sessionId: string, clipboardId: string): VevaviClipboardFileSet {
    const vevaviId = this.#deps.host.getVevaviId(sessionId);
    const clipboard = this.#read(clipboardId);
    if (clipboard.vevaviId !== vevaviId) throw new Error('Vevavi Clipboard does not belong to the current Vevavi');
    const found = this.#findFiles(clipboard.fragment, sessionId);
    const files = new Map<string, AssetAccessDescriptor>();
    for (const { data } of clipboard.fragment.nodes) {
      for (const { id } of data.items ?? []) {
        const file = found.get(id);
        if (!file || files.has(file.assetRef.versionId)) continue;
        files.set(file.assetRef.versionId, { ...file, name: readableName(data.title, file.name) });
      }
    }
    return { vevaviId, clipboardId, files: [...files.values()] };
  }

  resolveNodeFile(sessionId: string, nodeId: string): VevaviNodeFileLocation {
    return locateNodeFile(this.#deps, sessionId, nodeId);
  }

  /** Everything that was copied, or nothing. It can be pasted again and again. */
  async paste(
    sessionId: string,
    clipboardId: string,
    placement?: PastePlacement,
  ): Promise<{ nodeIds: string[]; groupIds: string[] }> {
    const { pastes, projectFiles, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionId);
    const clipboard = this.#read(clipboardId);
    if (clipboard.sourceSessionId === undefined && clipboard.vevaviId !== vevaviId) {
      throw new Error('Vevavi Clipboard does not belong to the current Vevavi');
    }
    const { fragment, vevaviId: sourceVevaviId } = clipboard;
    const sourceFiles = this.#requireFiles(clipboard);
    const work = () => {
      const origin = this.#origin(vevaviId, clipboard, placement);
      const reason = host.copy('vevavi.reason.insertFragment', { title: fragment.title });
      return pastes.paste({ sessionId, vevaviId, reason, fragment, origin, sourceVevaviId, sourceFiles });
    };
    const workspace = host.vevaviWorkspace(vevaviId);
    const files = [...sourceFiles.values()].map(({ runtimeLocator }) => runtimeLocator);
    const pasted = workspace
      ? await withCopiesAhead({ files, projectRoot: workspace.projectRoot, copiesOfEach }, work)
      : work();
    const { nodeIds, groupIds, withoutOwnFile } = pasted;
    if (withoutOwnFile.length > 0) {
      await projectFiles.syncGeneratedArtifactsToProject(sessionId, withoutOwnFile, { role: 'source', strict: false });
    }
    return { nodeIds, groupIds };
  }

  #selected(vevaviId: string, nodeIds: readonly string[]): VevaviDocumentNode[] {
    const { documents, host } = this.#deps;
    const requested = host.validateNodeIds(vevaviId, nodeIds);
    const members = documents.listActiveGroupMembers(vevaviId, requested).map(({ id }) => id);
    const nodes = documents
      .findDocumentNodes(vevaviId, [...new Set([...requested, ...members])])
      // The cards of finished work are its history, and pages do not show them.
      .filter(({ kind, trashedAt }) => kind !== 'operation' && !trashedAt);
    if (nodes.length === 0) throw new Error('Select at least one Vevavi node');
    return nodes;
  }

  #read(clipboardId: string): VevaviClipboard {
    const text = this.#deps.catalog.getMetadata(clipboardMetadataKey);
    const clipboard = text ? parseVevaviClipboard(text) : undefined;
    if (clipboard?.clipboardId === clipboardId) return clipboard;
    throw new DomainError('vevavi_clipboard_replaced', 'Vevavi Clipboard was replaced');
  }

  /** By the id of their item. */
  #findFiles({ nodes }: VevaviFragment, sessionId: string): Map<string, AssetAccessDescriptor> {
    const questions = nodes.flatMap(({ data }) =>
      (data.items ?? []).flatMap(({ id, assetRef }) =>
        assetRef?.shape === 'file' ? [{ sessionId, itemId: id, assetRef }] : [],
      ),
    );
    const found = this.#deps.assetAccess.findArtifactAccesses(questions);
    return new Map(found.flatMap((file) => (file ? [[file.itemId, file]] : [])));
  }

  #requireFiles({ fragment, vevaviId, sourceSessionId = '' }: VevaviClipboard): Map<string, AssetAccessDescriptor> {
    const { catalog, sessions } = this.#deps;
    const isThere = catalog.resolveVevaviId(sourceSessionId) === vevaviId;
    // Any conversation of the canvas will do when the one in which it was copied has been deleted.
    const reader = isThere ? sourceSessionId : sessions.findLatestVevaviSessionId(vevaviId);
    const files = reader === undefined ? new Map<string, never>() : this.#findFiles(fragment, reader);
    for (const { data } of fragment.nodes) {
      const lost = data.items?.find(({ id, assetRef }) => assetRef?.shape === 'file' && !files.has(id));
      if (lost)
        throw new DomainError('vevavi_clipboard_source_lost', `The file of "${data.title}" is not there any more`);
    }
    return files;
  }

  #origin(vevaviId: string, { fragment, sourceOrigin }: VevaviClipboard, placement?: PastePlacement): Point {
    const { documents, host } = this.#deps;
    const fragmentBounds = boundsOf(
      fragment.nodes.map(({ sourceNodeId: id, kind, position, size, data }) => ({
        ...position,
        ...(size ?? resolveVevaviNodeSize({ id, kind, data })),
      })),
    );
    const shown = documents.listActiveDocumentNodes(vevaviId).filter(({ kind }) => kind !== 'operation');
    const measured = host.measuredVevaviNodeSizes(vevaviId, shown);
    const occupiedBounds = shown.map((node) => ({ x: node.x, y: node.y, ...resolveVevaviNodeSize(node, measured) }));
    const origin = placement
      ? chooseVevaviFragmentPasteOrigin({ fragmentBounds, sourceOrigin, occupiedBounds, placement })
      : besideAll(shown);
    // As one block, so that no card is pushed onto another one at the edge of the canvas.
    const within = (start: number, length: number) =>
      wholeCoordinate(Math.max(-farthestCoordinate, Math.min(farthestCoordinate - length, start)));
    return { x: within(origin.x, fragmentBounds.width), y: within(origin.y, fragmentBounds.height) };
  }
}

function besideAll(nodes: readonly Point[]): Point {
  if (nodes.length === 0) return { x: 170, y: 140 };
  return { x: Math.max(...nodes.map(({ x }) => x)) + 460, y: upperLeft(nodes).y };
}

/** The title of the card, with the extension of the file. */
function readableName(title: string, fileName: string): string {
  const name = posix.basename(title.trim());
  const stem = name.slice(0, name.length - extname(name).length) || posix.basename(fileName, extname(fileName));
  return stem + extname(fileName);
}
