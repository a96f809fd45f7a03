import type { Point } from '../../../shared/contracts/foundation.js';
import type { VevaviTransferDocument } from '../../../shared/contracts/vevavi.js';
import { messageOf } from '../../../shared/values/message-of.js';
import type { Clock } from '../../kernel/clock.js';
import { DomainError } from '../../kernel/domain-error.js';
import { projectVevaviContentEdges } from '../vevavi/domain/project-vevavi-content-edges.js';
import { boundsOf } from '../vevavi/layout/rectangles.js';
import { chooseNearestFreeVevaviPosition } from '../vevavi/layout/vevavi-fragment-placement.js';
import { resolveVevaviNodeSize } from '../vevavi/layout/vevavi-node-size.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import type { VevaviHost } from '../vevavi/ports/vevavi-host.js';
import type { VevaviFragmentImportService } from './vevavi-fragment-import-service.js';
import { readTransferDocument, writeTransferDocument } from './vevavi-transfer-document.js';

export interface VevaviTransferDependencies {
  documents: Pick<
    VevaviDocumentRepository,
    'getVevaviTitle' | 'listActiveDocumentNodes' | 'listDocumentEdges' | 'countNodes'
  >;
  imports: Pick<VevaviFragmentImportService, 'importFragment'>;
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

  /** All of the document, or nothing. */
  async importDocument(sessionId: string, document: unknown): Promise<{ importedNodeIds: string[] }> {
    const { imports, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionId);
    const content = readDocument(document);
    if (content.nodes.length === 0) return { importedNodeIds: [] };
    const { nodeIds } = await imports.importFragment({
      sessionId,
      vevaviId,
      reason: host.copy('vevavi.reason.importJson', { count: content.nodes.length }),
      fragment: content,
      chooseOrigin: () => this.#origin(vevaviId, content.nodes),
      sourceFiles: new Map(),
    });
    return { importedNodeIds: nodeIds };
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
