import type { WorkspaceCatalogDelta, WorkspaceCatalogSnapshot } from '../../../shared/contracts/application.js';
import { listChange } from '../../../shared/replica/list-change.js';
import type { WorkspaceCatalog, WorkspaceCatalogProjectionRepository } from './projection-repositories.js';
import { RevisionStream } from './revision-stream.js';

/** What pages list of projects and canvases. Reads the database when it is built. */
export class WorkspaceCatalogQueryService {
  readonly #repository: WorkspaceCatalogProjectionRepository;
  readonly #stream: RevisionStream;
  /** What the present revision stands for. */
  #catalog: WorkspaceCatalog;

  constructor({ repository, streamId }: { repository: WorkspaceCatalogProjectionRepository; streamId: string }) {
    this.#repository = repository;
    this.#stream = new RevisionStream(streamId, 'Workspace catalog stream ID');
    this.#catalog = repository.load();
  }

  /**
   * The snapshot for a page that takes everything anew: a change since the last reading goes into it, and makes no
   * delta.
   */
  snapshot(): WorkspaceCatalogSnapshot {
    this.#advance();
    const { id, revision } = this.#stream;
    return Object.freeze({ workspaceCatalogStreamId: id, workspaceCatalogRevision: revision, ...this.#catalog });
  }

  refresh(): WorkspaceCatalogDelta | undefined {
    const earlier = this.#catalog;
    if (!this.#advance()) return undefined;
    const { projects, canvases, archivedVevavies } = this.#catalog;
    return this.#stream.delta({
      type: 'entries',
      projects: listChange(earlier.projects, projects),
      canvases: listChange(earlier.canvases, canvases),
      archivedVevavies: listChange(earlier.archivedVevavies, archivedVevavies),
    });
  }

  #advance(): boolean {
    const { projects, canvases, archivedVevavies } = this.#repository.load();
    const known = this.#catalog;
    if (projects === known.projects && canvases === known.canvases && archivedVevavies === known.archivedVevavies) {
      return false;
    }
    this.#catalog = { projects, canvases, archivedVevavies };
    this.#stream.step();
    return true;
  }
}
