import type { AggregateRevision } from '../../../kernel/aggregate-revision.js';
import { DomainError } from '../../../kernel/domain-error.js';
import type { VevaviFileJournal } from '../ports/vevavi-file-binding.js';
import type { VevaviHost } from '../ports/vevavi-host.js';
import { type VevaviFileChange, VevaviFileMoves } from './vevavi-file-moves.js';

export type ChangeFilesHost = Pick<
  VevaviHost,
  'vevaviWorkspace' | 'commitVevaviFileJournal' | 'rollbackVevaviFileJournal' | 'followArtifactFiles'
>;

/**
 * What a change of a canvas does to files. It is there together with the rows or not at all, also when the process ends in
 * between: notes in the project folder tell the next start.
 */
export class VevaviChangeFiles {
  /** Whoever writes the file of a card notes here what has to be put back. */
  readonly journal: VevaviFileJournal = { entries: [] };
  readonly #host: ChangeFilesHost;
  readonly #moves: VevaviFileMoves[] = [];

  constructor(host: ChangeFilesHost) {
    this.#host = host;
  }

  get isEmpty(): boolean {
    return this.journal.entries.length === 0 && this.#moves.length === 0;
  }

  /** Moves the files in the order given. `toRevision` is the one that the canvas has once the change is committed. */
  move(vevaviId: string, toRevision: AggregateRevision, changes: readonly VevaviFileChange[]): void {
    if (changes.length === 0) return;
    const workspace = this.#host.vevaviWorkspace(vevaviId);
    if (!workspace) {
      const message = 'Project working directory is unavailable, so Node files cannot be moved';
      throw new DomainError('project_folder_unavailable', message);
    }
    const moves = new VevaviFileMoves({ projectRoot: workspace.projectRoot, vevaviId, toRevision });
    this.#moves.push(moves);
    moves.apply(changes);
    this.#host.followArtifactFiles(changes.filter((change) => 'source' in change));
  }

  /** Call it after the commit: what was replaced goes. */
  keep(): void {
    for (const moves of this.#moves) moves.commit();
    this.#host.commitVevaviFileJournal(this.journal);
  }

  /** Call it after a rollback. */
  putBack(): void {
    for (const moves of this.#moves.toReversed()) moves.rollback();
    this.#host.rollbackVevaviFileJournal(this.journal);
  }
}
