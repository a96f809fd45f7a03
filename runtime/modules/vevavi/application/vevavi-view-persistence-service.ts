import type { VevaviView } from '../../../../shared/contracts/vevavi.js';
import { parseVevaviViewport } from '../../../../shared/vevavi/vevavi-viewport.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import type { VevaviHost } from '../ports/vevavi-host.js';
import type { VevaviDocumentIdentityService } from './vevavi-document-identity-service.js';

export interface VevaviViewPersistenceServiceDependencies {
  identity: Pick<VevaviDocumentIdentityService, 'resolveVevaviId'>;
  documents: Pick<VevaviDocumentRepository, 'readView' | 'writeView' | 'withoutNews'>;
  unitOfWork: UnitOfWork;
  host: Pick<VevaviHost, 'persistVevaviWorkspace'>;
}

/** The part of the canvas that a page shows. Looking around is no change of the document, so nobody can undo it. */
export class VevaviViewPersistenceService {
  readonly #deps: VevaviViewPersistenceServiceDependencies;

  constructor(deps: VevaviViewPersistenceServiceDependencies) {
    this.#deps = deps;
  }

  persistViewport(sessionOrVevaviId: string, input: unknown): VevaviView {
    const { identity, documents, unitOfWork, host } = this.#deps;
    const viewport = parseVevaviViewport(input);
    const vevaviId = identity.resolveVevaviId(sessionOrVevaviId);
    const stored = documents.readView(vevaviId);
    const { x, y, zoom } = stored.viewport ?? {};
    // Pages report at each stop of a movement, and each write would rewrite the canvas folder.
    if (x === viewport.x && y === viewport.y && zoom === viewport.zoom) return stored;
    const view = { ...stored, viewport };
    unitOfWork.run(() => {
      documents.withoutNews(vevaviId, () => documents.writeView(vevaviId, view));
      unitOfWork.afterCommit(
        () => host.persistVevaviWorkspace(vevaviId),
        (error) => console.error(`The folder of Vevavi ${vevaviId} does not have its latest view`, error),
      );
    });
    return view;
  }
}
