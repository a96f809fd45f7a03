import type { WorkspaceCatalogDelta, WorkspaceCatalogSnapshot } from '../../../shared/contracts/application.js';
import type { WorkspaceCatalog, WorkspaceCatalogProjectionRepository } from './projection-repositories.js';
import { RevisionStream } from './revision-stream.js';

/** What pages list of projects and canvases. Reads the database when it is built. */
export class WorkspaceCatalogQueryService {
  readonly #repository: WorkspaceCatalogProjectionRepository;
  readonly #stream: RevisionStream;

  constructor({ repository, streamId }: { repository: WorkspaceCatalogProjectionRepository; streamId: string }) {
    this.#repository = repository;
    this.#stream = new RevisionStream(streamId, 'Workspace catalog stream ID');
    this.#stream.advance(repository.load());
  }

  /**
   * The snapshot for a page that takes everything anew: a change since the last reading goes into it, and makes no
   * delta.
   */
  snapshot(): WorkspaceCatalogSnapshot {
    const catalog = this.#repository.load();
    this.#stream.advance(catalog);
    return this.#snapshotOf(catalog);
  }

  refresh(): WorkspaceCatalogDelta | undefined {
    const catalog = this.#repository.load();
    if (!this.#stream.advance(catalog)) return undefined;
    return this.#stream.delta({ type: 'replace', value: this.#snapshotOf(catalog) });
  }

  #snapshotOf({ projects, canvases, archivedVevavies }: WorkspaceCatalog): WorkspaceCatalogSnapshot {
    const { id, revision } = this.#stream;
    return Object.freeze({
      workspaceCatalogStreamId: id,
      workspaceCatalogRevision: revision,
      projects,
      canvases,
      archivedVevavies,
    });
  }
}
