import type { ProjectFolderInput } from '../../shared/contracts/workspace.js';

interface StoredSelection {
  pageId: number;
  createdAt: number;
  folder: ProjectFolderInput;
  inFlight: boolean;
}

/** Folders that the user chose in a dialog. The page names its choice by an id, so it cannot name any other folder. */
export class ProjectFolderSelectionRegistry {
  readonly #lifetimeMs: number;
  readonly #now: () => number;
  readonly #selections = new Map<string, StoredSelection>();

  constructor(lifetimeMs: number, now: () => number = Date.now) {
    this.#lifetimeMs = lifetimeMs;
    this.#now = now;
  }

  register(selectionId: string, selection: { pageId: number; folder: ProjectFolderInput }): void {
    this.prune();
    this.#selections.set(selectionId, { ...selection, createdAt: this.#now(), inFlight: false });
  }

  /** A selection is good for one success: when the operation fails, the user can try again with it. */
  async consumeOnSuccess<Result>(
    selectionId: string,
    pageId: number,
    operation: (folder: ProjectFolderInput) => Promise<Result>,
  ): Promise<Result> {
    this.prune();
    const selection = this.#selections.get(selectionId);
    if (selection?.pageId !== pageId || selection.inFlight) throw new Error('Project working-folder grant expired');
    selection.inFlight = true;
    try {
      const result = await operation(selection.folder);
      if (this.#selections.get(selectionId) === selection) this.#selections.delete(selectionId);
      return result;
    } finally {
      selection.inFlight = false;
    }
  }

  revokeWindow(pageId: number): void {
    this.#deleteWhere((selection) => selection.pageId === pageId);
  }

  clear(): void {
    this.#selections.clear();
  }

  prune(): void {
    const now = this.#now();
    this.#deleteWhere(({ inFlight, createdAt }) => !inFlight && now - createdAt > this.#lifetimeMs);
  }

  #deleteWhere(test: (selection: StoredSelection) => boolean): void {
    for (const [id, selection] of this.#selections) if (test(selection)) this.#selections.delete(id);
  }
}
