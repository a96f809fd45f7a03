import type { ArtifactItem, AssetAccessDescriptor } from '../../../shared/contracts/assets.js';
import type { Point } from '../../../shared/contracts/foundation.js';
import type { VevaviTransferDocument } from '../../../shared/contracts/vevavi.js';
import { isSha256 } from '../../../shared/values/is-sha256.js';
import { messageOf } from '../../../shared/values/message-of.js';
import type { Clock } from '../../kernel/clock.js';
import { DomainError } from '../../kernel/domain-error.js';
import type { MaterialLibraryService } from '../artifact-delivery/material-library-service.js';
import type { AssetFabricGateway } from '../asset-fabric/asset-fabric.js';
import type { SessionRepository } from '../conversation/session-repository.js';
import { projectVevaviContentEdges } from '../vevavi/domain/project-vevavi-content-edges.js';
import { boundsOf } from '../vevavi/layout/rectangles.js';
import { chooseNearestFreeVevaviPosition } from '../vevavi/layout/vevavi-fragment-placement.js';
import { resolveVevaviNodeSize } from '../vevavi/layout/vevavi-node-size.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import type { VevaviHost } from '../vevavi/ports/vevavi-host.js';
import { showsTextFile } from './texts-of-files.js';
import type { VevaviFragmentImportService } from './vevavi-fragment-import-service.js';
import { readTransferDocument, writeTransferDocument } from './vevavi-transfer-document.js';

export interface VevaviTransferDependencies {
  documents: Pick<
    VevaviDocumentRepository,
    'getVevaviTitle' | 'listActiveDocumentNodes' | 'listDocumentEdges' | 'countNodes'
  >;
  imports: Pick<VevaviFragmentImportService, 'importFragment'>;
  sessions: Pick<SessionRepository, 'findLatestVevaviSessionId'>;
  assetFabric: Pick<AssetFabricGateway, 'findFileVersionByDigest'>;
  materialLibrary: Pick<MaterialLibraryService, 'resolveAccess'>;
  clock: Clock;
  host: Pick<VevaviHost, 'getVevaviId' | 'measuredVevaviNodeSizes' | 'copy'>;
}

/** How far an import is moved at least, so that it can be told from what lies there already. */
const shift = 80;

/** Writes a canvas into a document, and reads one. */
export class VevaviTransferService {
  readonly #deps: VevaviTransferDependencies;

  constructor(deps: VevaviTransferDependencies) {
    this.#deps = deps;
  }

  exportDocument(sessionId: string): VevaviTransferDocument {
    const { documents, clock, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionId);
    const nodes = documents.listActiveDocumentNodes(vevaviId);
    return writeTransferDocument({
      title: documents.getVevaviTitle(vevaviId) ?? '',
      exportedAt: clock.now().toISOString(),
      nodes: nodes.filter(({ kind }) => kind !== 'operation'),
      edges: projectVevaviContentEdges(nodes, documents.listDocumentEdges(vevaviId)),
    });
  }

  /** All of the document, or nothing. Of its files, those come along that a library here holds; the others are counted. */
  async importDocument(
    sessionId: string,
    document: unknown,
  ): Promise<{ importedNodeIds: string[]; missingFileCount: number }> {
    const { imports, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionId);
    const content = readDocument(document);
    if (content.nodes.length === 0) return { importedNodeIds: [], missingFileCount: 0 };
    // The texts of files are in the document itself.
    const items = content.nodes.flatMap((node) => (showsTextFile(node) ? [] : (node.data.items ?? [])));
    const sourceFiles = this.#findFiles(vevaviId, items);
    const { nodeIds } = await imports.importFragment({
      sessionId,
      vevaviId,
      reason: host.copy('vevavi.reason.importJson', { count: content.nodes.length }),
      fragment: content,
      chooseOrigin: () => this.#origin(vevaviId, content.nodes),
      sourceFiles,
    });
    return { importedNodeIds: nodeIds, missingFileCount: items.filter(({ id }) => !sourceFiles.has(id)).length };
  }

  /** The files that a library here holds, by the id of their item. */
  #findFiles(vevaviId: string, items: readonly ArtifactItem[]): Map<string, AssetAccessDescriptor> {
    const { sessions, assetFabric, materialLibrary } = this.#deps;
    const reader = sessions.findLatestVevaviSessionId(vevaviId);
    const files = new Map<string, AssetAccessDescriptor>();
    if (reader === undefined) return files;
    for (const { id: itemId, kind, contentHash } of items) {
      const version = isSha256(contentHash) && assetFabric.findFileVersionByDigest(reader, contentHash);
      if (!version) continue;
      try {
        const file = materialLibrary.resolveAccess(reader, version.versionId);
        if (file.kind === kind) files.set(itemId, { ...file, itemId });
      } catch {
        // The library lists it, but its file is gone.
      }
    }
    return files;
  }

  /** What to add to the places in the document. As one block, the cards cover nothing that is there. */
  #origin(vevaviId: string, imported: ReturnType<typeof readTransferDocument>['nodes']): Point {
    const { documents, host } = this.#deps;
    const offset = documents.countNodes(vevaviId) > 0 ? shift : 0;
    const shown = documents.listActiveDocumentNodes(vevaviId).filter(({ kind }) => kind !== 'operation');
    const sizes = host.measuredVevaviNodeSizes(vevaviId, shown);
    const block = boundsOf(
      imported.map(({ sourceNodeId: id, kind, position, size, data }) => ({
        ...position,
        ...(size ?? resolveVevaviNodeSize({ id, kind, data })),
      })),
    );
    const place = chooseNearestFreeVevaviPosition({
      preferredPosition: { x: block.x + offset, y: block.y + offset },
      nodeSize: block,
      occupiedBounds: shown.map((node) => ({ x: node.x, y: node.y, ...resolveVevaviNodeSize(node, sizes) })),
    });
    return { x: place.x - block.x, y: place.y - block.y };
  }
}

function readDocument(document: unknown): ReturnType<typeof readTransferDocument> {
  try {
    return readTransferDocument(document);
  } catch (cause) {
    if (cause instanceof DomainError) throw cause;
    const reason = messageOf(cause);
    throw new DomainError('vevavi_file_unreadable', reason, undefined, { cause });
  }
}
