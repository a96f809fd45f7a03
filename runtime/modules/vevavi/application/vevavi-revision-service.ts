import type { VevaviHistoryEntry } from '../../../../shared/contracts/vevavi.js';
import type {
  StoredVevaviHistoryEntry,
  VevaviHistoryDirection,
  VevaviHistoryReadRepository,
  VevaviHistorySnapshot,
} from '../ports/vevavi-history-repository.js';
import type { VevaviHost } from '../ports/vevavi-host.js';
import type { VevaviStateReadRepository } from '../ports/vevavi-state-read-repository.js';
import type { ChangeVevavi } from './change-vevavi.js';
import { restoreVevaviSnapshot, type SnapshotRestoreDeps } from './restore-vevavi-snapshot.js';
import { vevaviDocumentReplacement } from './vevavi-document-replacement.js';
import type { VevaviHistoryStacks } from './vevavi-history-stacks.js';
import { takeHistoryStep } from './vevavi-history-step.js';

export interface VevaviRevisionServiceDependencies extends SnapshotRestoreDeps {
  historyStacks: VevaviHistoryStacks;
  changeVevavi: ChangeVevavi;
  historyReads: VevaviHistoryReadRepository;
  stateReads: VevaviStateReadRepository;
  now: () => string;
  host: SnapshotRestoreDeps['host'] & Pick<VevaviHost, 'getVevaviId'>;
}

/** The changes that undo or redo goes over at once. */
interface HistorySteps {
  /** In the order in which they are gone over. */
  entries: readonly StoredVevaviHistoryEntry[];
  /** Answers whether the stack still had just these. */
  takeFromStack(): boolean;
  conflict: string;
}

/** Undo and redo. */
export class VevaviRevisionService {
  readonly #deps: VevaviRevisionServiceDependencies;

  constructor(deps: VevaviRevisionServiceDependencies) {
    this.#deps = deps;
  }

  /** One step of undo or redo. */
  restoreLatest(
    sessionOrVevaviId: string,
    direction: VevaviHistoryDirection,
  ): { restored: false } | { restored: true; reason: string; direction: VevaviHistoryDirection } {
    const { history, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionOrVevaviId);
    const target = history.findLatest(vevaviId, direction);
    if (!target) return { restored: false };
    this.#restore(vevaviId, direction, {
      entries: [target],
      takeFromStack: () => history.deleteById(target.id),
      conflict: 'Vevavi History stack changed; retry the operation',
    });
    return { restored: true, reason: target.reason, direction };
  }

  /** Every step up to the named one. */
  restoreHistoryRevision(
    sessionOrVevaviId: string,
    revisionId: string,
    direction: VevaviHistoryDirection,
  ): { restored: true; revisionId: string; direction: VevaviHistoryDirection; stepCount: number; reason: string } {
    const { history, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionOrVevaviId);
    const target = history.findById(vevaviId, direction, revisionId);
    if (!target) throw new Error('Vevavi History checkpoint does not exist');
    const made = history.listFromRow(vevaviId, direction, target.rowNumber);
    const entries = direction === 'undo' ? made.toReversed() : made;
    this.#restore(vevaviId, direction, {
      entries,
      takeFromStack: () => history.deleteFromRow(vevaviId, direction, target.rowNumber) === entries.length,
      conflict: 'Vevavi History stack changed; reopen History',
    });
    return { restored: true, revisionId, direction, stepCount: entries.length, reason: target.reason };
  }

  listHistory(sessionOrVevaviId: string): VevaviHistoryEntry[] {
    return this.#deps.historyReads.list(this.#deps.host.getVevaviId(sessionOrVevaviId));
  }

  /** One revision of the canvas, whatever the number of steps. */
  #restore(vevaviId: string, direction: VevaviHistoryDirection, steps: HistorySteps): void {
    const { changeVevavi } = this.#deps;
    changeVevavi({
      vevaviId,
      // They will all be replaced, whatever they are.
      read: () => ({ nodes: [] }),
      plan: (document) => document.revise(),
      isUse: false,
      write: (_plan, { moveFiles }) => {
        if (!steps.takeFromStack()) throw new Error(steps.conflict);
        const snapshot = this.#goOver(steps.entries, vevaviId, direction === 'undo' ? 'redo' : 'undo');
        restoreVevaviSnapshot(this.#deps, vevaviId, snapshot, moveFiles);
        return [vevaviDocumentReplacement(this.#deps, vevaviId)];
      },
    });
  }

  /** Answers where the steps lead. The other stack gets them, so that each can be taken back alone. */
  #goOver(
    entries: readonly StoredVevaviHistoryEntry[],
    vevaviId: string,
    otherStack: VevaviHistoryDirection,
  ): VevaviHistorySnapshot {
    const { historyStacks, now, host } = this.#deps;
    const options = {
      timestamp: now(),
      hasText: (nodeId: string, revisionId: string) => host.findNodeText(vevaviId, nodeId, revisionId) !== undefined,
    };
    let present = historyStacks.snapshot(vevaviId);
    for (const { reason, snapshotJson } of entries) {
      const { next, back } = takeHistoryStep(present, JSON.parse(snapshotJson), options);
      historyStacks.push(vevaviId, otherStack, reason, back);
      present = next;
    }
    return present;
  }
}
