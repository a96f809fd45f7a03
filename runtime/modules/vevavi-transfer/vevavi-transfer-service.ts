import type { VevaviTransferDocument } from '../../../shared/contracts/vevavi.js';
import type { Clock } from '../../kernel/clock.js';
import { DomainError } from '../../kernel/domain-error.js';
import { projectVevaviContentEdges } from '../vevavi/domain/project-vevavi-content-edges.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import type { VevaviHost } from '../vevavi/ports/vevavi-host.js';
import type { VevaviFragmentPasteService } from './vevavi-fragment-paste-service.js';
import { readTransferDocument, writeTransferDocument } from './vevavi-transfer-document.js';

export interface VevaviTransferDependencies {
  documents: Pick<
    VevaviDocumentRepository,
    'getVevaviTitle' | 'listActiveDocumentNodes' | 'listDocumentEdges' | 'countNodes'
  >;
  pastes: Pick<VevaviFragmentPasteService, 'paste'>;
  clock: Clock;
  host: Pick<VevaviHost, 'getVevaviId' | 'copy'>;
}

/**
 * How far an import is moved, so that it does not hide what lies there already, as a canvas that is imported twice
 * would.
 */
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
    const { documents, pastes, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionId);
    const content = readDocument(document);
    if (content.nodes.length === 0) return { importedNodeIds: [] };
    const { nodeIds } = await pastes.paste({
      sessionId,
      vevaviId,
      reason: host.copy('vevavi.reason.importJson', { count: content.nodes.length }),
      fragment: content,
      chooseOrigin() {
        const offset = documents.countNodes(vevaviId) > 0 ? shift : 0;
        return { x: offset, y: offset };
      },
      sourceFiles: new Map(),
    });
    return { importedNodeIds: nodeIds };
  }
}

function readDocument(document: unknown): ReturnType<typeof readTransferDocument> {
  try {
    return readTransferDocument(document);
  } catch (cause) {
    if (cause instanceof DomainError) throw cause;
    const reason = cause instanceof Error ? cause.message : String(cause);
    throw new DomainError('vevavi_file_unreadable', reason, undefined, { cause });
  }
}
