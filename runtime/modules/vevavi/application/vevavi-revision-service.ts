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
import { takeHistoryStep } from './vevavi-history-step.js';

const entriesPerDirection = 30;

export interface VevaviRevisionServiceDependencies extends VevaviCommitDeps, SnapshotRestoreDeps {
  filesystemCheckpoint: FilesystemCheckpoint;
  historyReads: VevaviHistoryReadRepository;
  stateReads: VevaviStateReadRepository;
  createId: () => string;
  host: SnapshotRestoreDeps['host'] &
    Pick<VevaviHost, 'getVevaviId' | 'persistVevaviWorkspace' | 'publishVevaviDocumentDelta'>;
}

/** The changes that undo or redo goes over at once. */
interface HistorySteps {
  /** In the order in which they are gone over. */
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
  record(sessionOrVevaviId: string, reason: string, rewrittenTexts?: VevaviHistorySnapshot['rewrittenTexts']): string {
    const vevaviId = this.#deps.host.getVevaviId(sessionOrVevaviId);
    this.#deps.history.clearRedo(vevaviId);
    return this.#push(vevaviId, 'undo', reason, { ...this.snapshot(vevaviId), rewrittenTexts });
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
      const made = history.listFromRow(vevaviId, direction, target.rowNumber);
      const entries = direction === 'undo' ? made.toReversed() : made;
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
    const steps = runVevaviFileChange(this.#deps, (events, changeFiles) => {
      const steps = findSteps(vevaviId);
      if (!steps) return steps;
      const { fromRevision, toRevision } = VevaviDocument.rehydrate({
        id: vevaviId,
        revision: documents.getDocumentRevision(vevaviId),
        // They will all be replaced, whatever they are.
        nodes: [],
      }).restoreHistory();
      if (!steps.takeFromStack()) throw new Error(steps.conflict);
      const snapshot = this.#goOver(steps.entries, vevaviId, direction === 'undo' ? 'redo' : 'undo');
      restoreVevaviSnapshot(this.#deps, vevaviId, snapshot, (projectRoot, changes) =>
        changeFiles({ projectRoot, vevaviId, toRevision }, changes),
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

  /** Answers where the steps lead. The other stack gets them, so that each can be taken back alone. */
  #goOver(
    entries: readonly StoredVevaviHistoryEntry[],
    vevaviId: string,
    otherStack: VevaviHistoryDirection,
  ): VevaviHistorySnapshot {
    const { clock, host } = this.#deps;
    const options = {
      timestamp: clock.now().toISOString(),
      hasText: (nodeId: string, revisionId: string) => host.findNodeText(vevaviId, nodeId, revisionId) !== undefined,
    };
    let present = this.snapshot(vevaviId);
    for (const { reason, snapshotJson } of entries) {
      const { next, back } = takeHistoryStep(present, JSON.parse(snapshotJson), options);
      this.#push(vevaviId, otherStack, reason, back);
      present = next;
    }
    return present;
  }

  #push(vevaviId: string, direction: VevaviHistoryDirection, reason: string, snapshot: VevaviHistorySnapshot): string {
    const { history, clock, createId } = this.#deps;
    const id = createId();
    history.insert({
      id,
      vevaviId,
      direction,
      reason,
      snapshotJson: JSON.stringify(snapshot),
      nodeCount: snapshot.nodes.length,
      edgeCount: snapshot.edges.length,
      createdAt: clock.now().toISOString(),
    });
    history.prune(vevaviId, direction, entriesPerDirection);
    return id;
  }
}
