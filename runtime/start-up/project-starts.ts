import { setImmediate as nextTurn } from 'node:timers/promises';
import { activeProjectKey } from '../modules/conversation/session-selection.js';
import type { WorkspaceStore } from '../store/store.js';

export interface ProjectStartsDependencies {
  store: Pick<WorkspaceStore, 'startProject'> & {
    services: Pick<WorkspaceStore['services'], 'workspaceCatalog'>;
  };
  /** Settles once those folders that do not answer count as away. */
  foldersAsked: Promise<void>;
  /** Counts the rows that were ever written. */
  countChanges(): number;
  /** Called when the pages may show something that is no longer so. */
  onChanged(): void;
}

/**
 * Looks after the folders of projects once the host has heard of this process: together they may take minutes, as in a slow
 * network. Whoever wants to work in one does not wait for the others.
 */
export class ProjectStarts {
  readonly #deps: ProjectStartsDependencies;
  readonly #waiting: Set<string>;

  constructor(deps: ProjectStartsDependencies) {
    this.#deps = deps;
    const folders = deps.store.services.workspaceCatalog.listProjectFolders();
    this.#waiting = new Set(folders.map(({ projectId }) => projectId));
  }

  /** Called before a request is carried out, with all that it says. The project in front is always meant, too. */
  startNamed(request: object): void {
    if (this.#waiting.size === 0) return;
    const { workspaceCatalog } = this.#deps.store.services;
    const texts = Object.values(request).filter((value) => typeof value === 'string');
    const active = workspaceCatalog.getMetadata(activeProjectKey);
    for (const projectId of workspaceCatalog.findProjectsOf([...texts, ...(active ? [active] : [])])) {
      this.#start(projectId);
    }
  }

  /** Called before interrupted tasks go on, which write into their projects. */
  async startThoseAtWork(): Promise<void> {
    await this.#deps.foldersAsked;
    if (this.#waiting.size === 0) return;
    for (const projectId of this.#deps.store.services.workspaceCatalog.listProjectsAtWork()) this.#start(projectId);
  }

  async startAll(signal: AbortSignal): Promise<void> {
    await this.#deps.foldersAsked;
    const before = this.#deps.countChanges();
    for (const projectId of this.#waiting) {
      // Requests that have come meanwhile are carried out first.
      await nextTurn();
      if (signal.aborted) return;
      this.#start(projectId);
    }
    if (this.#deps.countChanges() !== before) this.#deps.onChanged();
  }

  /** Called when a folder answers that was silent at the start. */
  startReturned(path: string): void {
    const { startProject, services } = this.#deps.store;
    for (const folder of services.workspaceCatalog.listProjectFolders()) {
      if (folder.path === path) startProject(folder.projectId);
    }
    this.#deps.onChanged();
  }

  #start(projectId: string): void {
    if (this.#waiting.delete(projectId)) this.#deps.store.startProject(projectId);
  }
}
