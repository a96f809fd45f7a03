import type { VevaviHistoryEntry } from '../../../../shared/contracts/vevavi.js';
import { isEmptyDifference, type VevaviRows } from '../domain/vevavi-history-difference.js';
import type {
  StoredVevaviHistoryEntry,
  VevaviHistoryDirection,
  VevaviHistoryReadRepository,
} from '../ports/vevavi-history-repository.js';
import type { VevaviHost } from '../ports/vevavi-host.js';
import { type RowRestoreDeps, restoreVevaviRows } from './restore-vevavi-rows.js';
import type { VevaviHistoryStacks } from './vevavi-history-stacks.js';
import { isDifference, takeHistoryStep } from './vevavi-history-step.js';
import type { MutateVevavi } from './vevavi-mutation-coordinator.js';

export interface VevaviRevisionServiceDependencies extends RowRestoreDeps {
  historyStacks: VevaviHistoryStacks;
  mutateVevavi: MutateVevavi;
  historyReads: VevaviHistoryReadRepository;
  now: () => string;
  host: RowRestoreDeps['host'] & Pick<VevaviHost, 'getVevaviId'>;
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

  /**
   * One step of undo or redo. A picture that was paid for stays in the card that it has filled: its entry is gone over,
   * because nobody would see a difference. Only when the card was made just before, and would go with its picture, the step
   * ends there.
   */
  restoreLatest(
    sessionOrVevaviId: string,
    direction: VevaviHistoryDirection,
  ): { restored: false } | { restored: true; reason: string; direction: VevaviHistoryDirection } {
    const { history, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionOrVevaviId);
    let reason: string | undefined;
    let isStep = false;
    while (!isStep) {
      const target = history.findLatest(vevaviId, direction);
      if (!target) break;
      isStep = this.#restore(vevaviId, direction, {
        entries: [target],
        takeFromStack: () => history.deleteById(target.id),
        conflict: 'Vevavi History stack changed; retry the operation',
      });
      reason = target.reason;
      const before = isStep ? undefined : history.findLatest(vevaviId, direction);
      if (before && removesCardsOf(target.step, before.step)) break;
    }
    return reason === undefined ? { restored: false } : { restored: true, reason, direction };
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

  /** One revision of the canvas, whatever the number of steps. False when all of them were gone over. */
  #restore(vevaviId: string, direction: VevaviHistoryDirection, steps: HistorySteps): boolean {
    const { documents, mutateVevavi } = this.#deps;
    let isStep = false;
    mutateVevavi({
      vevaviId,
      // No rule has to see them: they have been there before.
      read: () => ({ nodes: [] }),
      plan: (document) => document.revise(),
      isUse: false,
      write: (_plan, { moveFiles }) => {
        if (!steps.takeFromStack()) throw new Error(steps.conflict);
        const present = this.#readTouched(vevaviId, steps.entries);
        const { next, stepCount } = this.#takeSteps(
          steps.entries,
          vevaviId,
          present,
          direction === 'undo' ? 'redo' : 'undo',
        );
        isStep = stepCount > 0;
        const changes = restoreVevaviRows(this.#deps, vevaviId, { present, next }, moveFiles);
        return [...changes, { type: 'history.replaced', vevaviHistory: documents.readHistory(vevaviId) }];
      },
    });
    return isStep;
  }

  #readTouched(vevaviId: string, entries: readonly StoredVevaviHistoryEntry[]): VevaviRows {
    const nodeIds = new Set<string>();
    const edgeIds = new Set<string>();
    for (const { step } of entries) {
      if (!isDifference(step)) return this.#deps.history.readRows(vevaviId);
      for (const id of [...step.nodes.map(idOf), ...step.addedNodeIds]) nodeIds.add(id);
      for (const id of [...step.edges.map(idOf), ...step.addedEdgeIds]) edgeIds.add(id);
    }
    return this.#deps.history.readRows(vevaviId, { nodeIds, edgeIds });
  }

  /** Answers where the steps lead. The other stack gets them, so that each can be taken back alone. */
  #takeSteps(
    entries: readonly StoredVevaviHistoryEntry[],
    vevaviId: string,
    start: VevaviRows,
    otherStack: VevaviHistoryDirection,
  ): { next: VevaviRows; stepCount: number } {
    const { historyStacks, now, host } = this.#deps;
    const options = {
      timestamp: now(),
      hasText: (nodeId: string, revisionId: string) => host.findNodeText(vevaviId, nodeId, revisionId) !== undefined,
    };
    let next = start;
    let stepCount = 0;
    for (const { reason, step } of entries) {
      const taken = takeHistoryStep(next, step, options);
      if (isEmptyDifference(taken.back) && hasOnlyFilled(step, next)) continue;
      historyStacks.insertRevision(vevaviId, otherStack, { reason, step: taken.back });
      next = taken.next;
      stepCount += 1;
    }
    return { next, stepCount };
  }
}

/** Whether the change gave content to empty cards, which nobody has written anew since. */
function hasOnlyFilled({ nodes, rewrittenTexts = {} }: StoredStep, present: VevaviRows): boolean {
  const isFilled = ({ id, currentRevisionId }: { id: string; currentRevisionId?: string }) =>
    !currentRevisionId && rewrittenTexts[id] && rewrittenTexts[id] === present.nodes.get(id)?.currentRevisionId;
  return nodes.length > 0 && nodes.every(isFilled);
}

type StoredStep = StoredVevaviHistoryEntry['step'];

function removesCardsOf({ nodes }: StoredStep, before: StoredStep): boolean {
  return isDifference(before) && nodes.some(({ id }) => before.addedNodeIds.includes(id));
}

const idOf = ({ id }: { id: string }) => id;
