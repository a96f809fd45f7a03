import type { VevaviHistoryEntry } from '../../../../shared/contracts/vevavi.js';
import type { VevaviDocumentDelta } from '../../../../shared/contracts/vevavi-document.js';
import type { FilesystemCheckpoint } from '../../../kernel/filesystem-checkpoint.js';
import { VevaviDocument } from '../domain/vevavi-document.js';
import type {
  StoredVevaviHistoryEntry,
  VevaviHistoryDirection,
  VevaviHistoryReadRepository,
  VevaviHistorySnapshot,
} from '../ports/vevavi-history-repository.js';
import type { VevaviHost } from '../ports/vevavi-host.js';
import type { VevaviStateReadRepository } from '../ports/vevavi-state-read-repository.js';
import { publishVevaviChange } from './publish-vevavi-change.js';
import { restoreVevaviSnapshot, type SnapshotRestoreDeps } from './restore-vevavi-snapshot.js';
import { runVevaviFileChange } from './run-vevavi-file-change.js';
import { commitVevaviDocumentDelta, type VevaviCommitDeps } from './vevavi-document-delta-commit.js';
import { vevaviDocumentReplacement } from './vevavi-document-replacement.js';

const entriesPerDirection = 30;

export interface VevaviRevisionServiceDependencies extends VevaviCommitDeps, SnapshotRestoreDeps {
  filesystemCheckpoint: FilesystemCheckpoint;
  historyReads: VevaviHistoryReadRepository;
  stateReads: VevaviStateReadRepository;
  createId: () => string;
  host: SnapshotRestoreDeps['host'] &
    Pick<VevaviHost, 'getVevaviId' | 'persistVevaviWorkspace' | 'publishVevaviDocumentDelta'>;
}

/** A state of the canvas as its stack keeps it. */
interface StoredState {
  snapshotJson: string;
  nodeCount: number;
  edgeCount: number;
}

/** The changes that undo or redo goes over at once. */
interface HistorySteps {
  /** In the order in which they were made. */
  entries: readonly StoredVevaviHistoryEntry[];
  /** The one whose state the canvas goes to. */
  target: StoredVevaviHistoryEntry;
  /** Answers whether the stack still had just these. */
  takeFromStack(): boolean;
  conflict: string;
}

/**
 * Undo and redo. Each canvas has two stacks of whole states: an undo entry holds the state before its change, a redo entry
 * the state after it.
 */
export class VevaviRevisionService {
  readonly #deps: VevaviRevisionServiceDependencies;

  constructor(deps: VevaviRevisionServiceDependencies) {
    this.#deps = deps;
  }

  snapshot(sessionOrVevaviId: string): VevaviHistorySnapshot {
    const vevaviId = this.#deps.host.getVevaviId(sessionOrVevaviId);
    return { view: this.#deps.documents.readView(vevaviId), ...this.#deps.history.captureSnapshot(vevaviId) };
  }

  /** Called before a change writes anything, in its transaction. Answers the id of the undo entry. */
  record(sessionOrVevaviId: string, reason: string): string {
    const vevaviId = this.#deps.host.getVevaviId(sessionOrVevaviId);
    this.#deps.history.clearRedo(vevaviId);
    return this.#push(vevaviId, 'undo', reason, this.#presentState(vevaviId));
  }

  /** One step of undo or redo. */
  restoreLatest(
    sessionOrVevaviId: string,
    direction: VevaviHistoryDirection,
  ): { restored: false } | { restored: true; reason: string; direction: VevaviHistoryDirection } {
    const { history } = this.#deps;
    const steps = this.#restore(sessionOrVevaviId, direction, (vevaviId) => {
      const target = history.findLatest(vevaviId, direction);
      return (
        target && {
          entries: [target],
          target,
          takeFromStack: () => history.deleteById(target.id),
          conflict: 'Vevavi History stack changed; retry the operation',
        }
      );
    });
    return steps ? { restored: true, reason: steps.target.reason, direction } : { restored: false };
  }

  /** Every step up to the named one. */
  restoreHistoryRevision(
    sessionOrVevaviId: string,
    revisionId: string,
    direction: VevaviHistoryDirection,
  ): { restored: true; revisionId: string; direction: VevaviHistoryDirection; stepCount: number; reason: string } {
    const { history } = this.#deps;
    const { entries, target } = this.#restore(sessionOrVevaviId, direction, (vevaviId) => {
      const target = history.findById(vevaviId, direction, revisionId);
      if (!target) throw new Error('Vevavi History checkpoint does not exist');
      const entries = history.listFromRow(vevaviId, direction, target.rowNumber);
      return {
        entries,
        target,
        takeFromStack: () => history.deleteFromRow(vevaviId, direction, target.rowNumber) === entries.length,
        conflict: 'Vevavi History stack changed; reopen History',
      };
    });
    return { restored: true, revisionId, direction, stepCount: entries.length, reason: target.reason };
  }

  listHistory(sessionOrVevaviId: string): VevaviHistoryEntry[] {
    return this.#deps.historyReads.list(this.#deps.host.getVevaviId(sessionOrVevaviId));
  }

  /** One revision of the canvas, whatever the number of steps. Without steps nothing happens. */
  #restore<Steps extends HistorySteps | undefined>(
    sessionOrVevaviId: string,
    direction: VevaviHistoryDirection,
    findSteps: (vevaviId: string) => Steps,
  ): Steps {
    const { documents, clock, createEventId, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionOrVevaviId);
    let delta: VevaviDocumentDelta | undefined;
    const steps = runVevaviFileChange(this.#deps, (events, moveFiles) => {
      const steps = findSteps(vevaviId);
      if (!steps) return steps;
      const { fromRevision, toRevision } = VevaviDocument.rehydrate({
        id: vevaviId,
        revision: documents.getDocumentRevision(vevaviId),
        // They will all be replaced, whatever they are.
        nodes: [],
      }).restoreHistory();
      this.#moveToOppositeStack(vevaviId, direction, steps);
      const snapshot = JSON.parse(steps.target.snapshotJson) as VevaviHistorySnapshot;
      restoreVevaviSnapshot(this.#deps, vevaviId, snapshot, (projectRoot, moves) =>
        moveFiles({ projectRoot, vevaviId, toRevision }, moves),
      );
      delta = commitVevaviDocumentDelta({
        vevaviDocuments: documents,
        events,
        clock,
        eventId: createEventId,
        vevaviId,
        fromRevision,
        toRevision,
        changes: [vevaviDocumentReplacement(this.#deps, vevaviId)],
      });
      return steps;
    });
    if (delta) publishVevaviChange(host, delta);
    return steps;
  }

  /** So that each change can be redone, or undone again, one at a time. */
  #moveToOppositeStack(vevaviId: string, direction: VevaviHistoryDirection, steps: HistorySteps): void {
    const { entries } = steps;
    const states = this.#storedStates(vevaviId, entries);
    const present = this.#presentState(vevaviId);
    if (!steps.takeFromStack()) throw new Error(steps.conflict);
    if (direction === 'undo') {
      // The state after a change is the one before the next. The first to redo goes on top.
      const statesAfter = [...states.slice(1), present];
      for (let index = entries.length - 1; index >= 0; index -= 1) {
        this.#push(vevaviId, 'redo', entries[index]!.reason, statesAfter[index]!);
      }
    } else {
      const statesBefore = [present, ...states.slice(0, -1)];
      for (const [index, { reason }] of entries.entries()) this.#push(vevaviId, 'undo', reason, statesBefore[index]!);
    }
  }

  /** The counts come from the list, so that states need not be read only to be stored again. */
  #storedStates(vevaviId: string, entries: readonly StoredVevaviHistoryEntry[]): StoredState[] {
    const listed = new Map(this.#deps.historyReads.list(vevaviId).map((entry) => [entry.id, entry]));
    return entries.map(({ id, snapshotJson }) => {
      const { nodeCount = 0, edgeCount = 0 } = listed.get(id) ?? {};
      return { snapshotJson, nodeCount, edgeCount };
    });
  }

  #presentState(vevaviId: string): StoredState {
    const snapshot = this.snapshot(vevaviId);
    return {
      snapshotJson: JSON.stringify(snapshot),
      nodeCount: snapshot.nodes.length,
      edgeCount: snapshot.edges.length,
    };
  }

  #push(vevaviId: string, direction: VevaviHistoryDirection, reason: string, state: StoredState): string {
    const { history, clock, createId } = this.#deps;
    const id = createId();
    history.insert({ id, vevaviId, direction, reason, ...state, createdAt: clock.now().toISOString() });
    history.prune(vevaviId, direction, entriesPerDirection);
    return id;
  }
}
