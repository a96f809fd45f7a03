import type { VevaviHistoryEntry } from '../../../../shared/contracts/vevavi.js';
import { isRecord } from '../../../../shared/values/is-record.js';
import { parseJson } from '../../../../shared/values/parse-json.js';
import { agentsEntryPrefix, madeAt, maskPrefix } from '../../../../shared/vevavi/history-entries.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import { unseenStep, type VevaviRows } from '../domain/vevavi-history-difference.js';
import type {
  StoredVevaviHistoryEntry,
  VevaviHistoryDirection,
  VevaviHistoryReadRepository,
} from '../ports/vevavi-history-repository.js';
import type { VevaviHost } from '../ports/vevavi-host.js';
import { listedHistory } from './listed-history.js';
import { type RowRestoreDeps, restoreVevaviRows } from './restore-vevavi-rows.js';
import type { VevaviHistoryStacks } from './vevavi-history-stacks.js';
import { historyAuthor, isDifference, isUnseenStep, orderOf, prefixOf } from './vevavi-history-step.js';
import type { MutateVevavi } from './vevavi-mutation-coordinator.js';
import type { VevaviStepEffects } from './vevavi-step-effects.js';

export interface VevaviRevisionServiceDependencies extends RowRestoreDeps {
  historyStacks: VevaviHistoryStacks;
  stepEffects: VevaviStepEffects;
  unitOfWork: UnitOfWork;
  mutateVevavi: MutateVevavi;
  historyReads: VevaviHistoryReadRepository;
  host: RowRestoreDeps['host'] & Pick<VevaviHost, 'getVevaviId' | 'showNodeRevision' | 'rebuildNodeText'>;
}

/** The changes that undo or redo goes over at once. */
interface HistorySteps {
  /** The entries in the order in which they are gone over. */
  entries: readonly StoredVevaviHistoryEntry[];
  /** Answers whether the stack still had just these. */
  takeFromStack(): boolean;
  conflict: string;
  /**
   * True for steps that did not come to their end: cards that they have filled are empty again, and nobody can redo
   * them.
   */
  isAbandoned?: boolean;
}

interface CardContent {
  nodeId: string;
  revisionId: string;
}

/** Undo and redo. */
export class VevaviRevisionService {
  readonly #deps: VevaviRevisionServiceDependencies;
  /** What undo has left on its cards. The steps that made and described these come later, and the user knows by then. */
  readonly #toldRevisionIds = new Set<string>();

  constructor(deps: VevaviRevisionServiceDependencies) {
    this.#deps = deps;
  }

  /**
   * One step of undo or redo: a change of the user, or all that the agent has done for one order, as far as no change of the
   * user lies between. What changes nothing is gone over, before it and after it, because nobody would see a difference: a
   * picture that was paid for stays in the card that it has filled, and a card in the trash cannot go there again. Undo that
   * has left such a picture ends before the next step that would be seen, so that the user hears of it first: then it answers
   * that it `keepsContent`. So does redo that only takes such an undo back. The mask with which the picture was made goes with
   * that undo: both were ordered at once.
   */
  restoreLatest(
    sessionOrVevaviId: string,
    direction: VevaviHistoryDirection,
  ): { restored: false } | { restored: true; reason: string; direction: VevaviHistoryDirection; keepsContent?: true } {
    const { history, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionOrVevaviId);
    let taken: StoredVevaviHistoryEntry | undefined;
    let isStep = false;
    let hasLeftContent = false;
    let keepsContent = false;
    const filledNodeIds = new Set<string>();
    let order: string | undefined;
    // After a step, only what undo has left on its card before can have steps that change nothing.
    while (!isStep || order || this.#toldRevisionIds.size > 0) {
      const target = history.findLatest(vevaviId, direction);
      if (!target) break;
      const isOver = isStep && (!order || orderOf(target.id) !== order);
      this.#rebuildTexts(vevaviId, [target]);
      const isUnseen = isUnseenStep(target.step);
      const isEnd = isOver || (hasLeftContent && !isMaskFor(target, filledNodeIds));
      if (isEnd && (isUnseen || this.#wouldBeSeen(vevaviId, target))) break;
      const staying = direction === 'undo' ? this.#untoldContent(vevaviId, target) : [];
      if (isOver && staying.length > 0) break;
      const steps: HistorySteps = {
        entries: [target],
        takeFromStack: () => history.deleteById(target.id),
        conflict: 'Vevavi History stack changed; retry the operation',
      };
      const isTaken =
        this.#showEarlierMedia(sessionOrVevaviId, direction, target) || this.#restore(vevaviId, direction, steps);
      if (!isStep && !hasLeftContent) taken = target;
      hasLeftContent ||= isUnseen;
      // Undo brings back an earlier text or picture, and otherwise leaves what the step itself has brought.
      const left = staying.length > 0 ? this.#untoldContent(vevaviId, target) : [];
      keepsContent ||= left.some((content) => isBroughtBy(target, content));
      if (!isTaken && staying.length > 0) {
        hasLeftContent = true;
        for (const { nodeId, revisionId } of staying) {
          this.#toldRevisionIds.add(revisionId);
          filledNodeIds.add(nodeId);
        }
      }
      if (isTaken && !isStep) order = orderOf(target.id);
      isStep ||= isTaken;
    }
    if (!taken) return { restored: false };
    if (!isStep) this.#leaveUnseenStep(vevaviId, oppositeOf(direction), taken);
    return {
      restored: true,
      reason: taken.reason,
      direction,
      ...((keepsContent || hasLeftContent || !isStep) && { keepsContent: true }),
    };
  }

  /** Every step up to the named one. Where all of them change nothing, it answers and can be taken back as `restoreLatest`. */
  restoreHistoryRevision(
    sessionOrVevaviId: string,
    revisionId: string,
    direction: VevaviHistoryDirection,
  ): {
    restored: true;
    revisionId: string;
    direction: VevaviHistoryDirection;
    stepCount: number;
    reason: string;
    keepsContent?: true;
  } {
    const { history, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionOrVevaviId);
    const target = history.findById(vevaviId, direction, revisionId);
    if (!target) throw new Error('Vevavi History checkpoint does not exist');
    const made = history.listFrom(vevaviId, direction, target);
    const entries = direction === 'undo' ? made.toReversed() : made;
    this.#rebuildTexts(vevaviId, entries);
    let isStep = false;
    // Changes of rows go together, as far as no other content lies between them.
    for (let next = 0; next < entries.length; ) {
      if (this.#showEarlierMedia(sessionOrVevaviId, direction, entries[next]!)) {
        isStep = true;
        next += 1;
        continue;
      }
      const media = entries.findIndex(
        (entry, index) => index > next && this.#deps.stepEffects.earlierMedia(vevaviId, entry).length > 0,
      );
      const together = entries.slice(next, media < 0 ? undefined : media);
      const isTaken = this.#restore(vevaviId, direction, {
        entries: together,
        takeFromStack: () => together.every(({ id }) => history.deleteById(id)),
        conflict: 'Vevavi History stack changed; reopen History',
      });
      isStep ||= isTaken;
      next += together.length;
    }
    const left = direction === 'undo' ? entries.flatMap((entry) => this.#untoldContent(vevaviId, entry)) : [];
    for (const content of left) this.#toldRevisionIds.add(content.revisionId);
    if (!isStep) this.#leaveUnseenStep(vevaviId, oppositeOf(direction), target);
    return {
      restored: true,
      revisionId,
      direction,
      stepCount: entries.length,
      reason: target.reason,
      ...(!isStep && { keepsContent: true }),
    };
  }

  /** Takes back the beginning of a work that has failed, whatever was done since. `entryId` is what its changes share. */
  takeBack(sessionOrVevaviId: string, entryId: string): void {
    const { history, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionOrVevaviId);
    const begun = history.findById(vevaviId, 'undo', entryId);
    if (!begun) return;
    this.#restore(vevaviId, 'undo', {
      entries: [begun],
      takeFromStack: () => history.deleteById(entryId),
      conflict: 'Vevavi History stack changed; retry the operation',
      isAbandoned: true,
    });
  }

  /** Takes back the making of cards by the agent, as if it had never been, unless something was done to them since. */
  takeBackCards(sessionOrVevaviId: string, nodeIds: ReadonlySet<string>): void {
    const { history, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionOrVevaviId);
    const hasAny = (ids: readonly string[]) => ids.some((id) => nodeIds.has(id));
    const steps = history
      .listFrom(vevaviId, 'undo')
      .filter(({ step }) => hasAny(step.nodes.map(idOf)) || (isDifference(step) && hasAny(step.addedNodeIds)));
    const isMaking = ({ id, step }: StoredVevaviHistoryEntry) =>
      historyAuthor(id) === 'agent' &&
      isDifference(step) &&
      !hasAny(step.nodes.map(idOf)) &&
      step.addedNodeIds.every((added) => nodeIds.has(added));
    if (steps.every(isMaking)) for (const { id } of steps.toReversed()) this.takeBack(vevaviId, id);
  }

  /** Undo keeps what is changed meanwhile apart from the steps of the user. `orderedAt`: see `VevaviChangeSteps`. */
  asAgent<T>(change: () => T, orderedAt?: string): T {
    return this.#deps.historyStacks.asAgent(change, orderedAt);
  }

  /** The user has gone on from the card: undo takes back what they enter there later without what was done before. */
  leaveNode(nodeId: string): void {
    this.#deps.historyStacks.leave(nodeId);
  }

  isChangedByUserSince(vevaviId: string, time: string): boolean {
    const since = this.#deps.history.listFrom(vevaviId, 'undo', { createdAt: time });
    return since.some(({ id }) => historyAuthor(id) === 'user');
  }

  listHistory(sessionOrVevaviId: string): VevaviHistoryEntry[] {
    return this.#deps.historyReads.list(this.#deps.host.getVevaviId(sessionOrVevaviId));
  }

  /** The steps know what cards have said, also when the versions of their files were deleted. */
  #rebuildTexts(vevaviId: string, entries: readonly StoredVevaviHistoryEntry[]): void {
    const { host } = this.#deps;
    for (const { id, currentRevisionId, dataJson } of entries.flatMap(({ step }) => step.nodes)) {
      if (!currentRevisionId || host.findNodeText(vevaviId, id, currentRevisionId)) continue;
      const data = parseJson(dataJson);
      if (isRecord(data)) host.rebuildNodeText(vevaviId, id, currentRevisionId, { title: '', ...data });
    }
  }

  #leaveUnseenStep(vevaviId: string, direction: VevaviHistoryDirection, entry: StoredVevaviHistoryEntry): void {
    const { documents, historyStacks, mutateVevavi } = this.#deps;
    mutateVevavi({
      vevaviId,
      read: () => ({ nodes: [] }),
      plan: (document) => document.revise(),
      isUse: false,
      write: () => {
        historyStacks.insertRevision(vevaviId, direction, {
          reason: entry.reason,
          step: unseenStep,
          // It is no change of the user, and stands alone among those of an order.
          idPrefix: agentsEntryPrefix,
          madeAt: madeAt(entry),
        });
        return [{ type: 'history.replaced', vevaviHistory: listedHistory(documents, vevaviId) }];
      },
    });
  }

  /** One revision of the canvas, whatever the number of steps. False when all of them were gone over. */
  #restore(vevaviId: string, direction: VevaviHistoryDirection, steps: HistorySteps): boolean {
    const { documents, mutateVevavi, stepEffects } = this.#deps;
    let isStep = false;
    mutateVevavi({
      vevaviId,
      // No rule has to see them: they have been there before.
      read: () => ({ nodes: [] }),
      plan: (document) => document.revise(),
      isUse: false,
      write: (_plan, { moveFiles }) => {
        if (!steps.takeFromStack()) throw new Error(steps.conflict);
        const present = stepEffects.readTouched(vevaviId, steps.entries);
        const { next, stepCount } = this.#takeSteps(steps, vevaviId, present, oppositeOf(direction));
        isStep = stepCount > 0;
        const [since = ''] = steps.entries.map(({ createdAt }) => createdAt).toSorted();
        const changes = restoreVevaviRows(this.#deps, vevaviId, { present, next, since }, moveFiles);
        return [...changes, { type: 'history.replaced', vevaviHistory: listedHistory(documents, vevaviId) }];
      },
    });
    return isStep;
  }

  /**
   * A picture, film or sound that was made anew in its card gives way to the one before, and stays as a version. What else
   * the step has touched goes back with it. False when the step is another one, or the earlier content is lost.
   */
  #showEarlierMedia(
    sessionOrVevaviId: string,
    direction: VevaviHistoryDirection,
    entry: StoredVevaviHistoryEntry,
  ): boolean {
    const { id: entryId, reason, step } = entry;
    const { documents, history, historyStacks, mutateVevavi, stepEffects, unitOfWork, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionOrVevaviId);
    const rewritten = stepEffects.earlierMedia(vevaviId, entry);
    if (!isDifference(step) || rewritten.length === 0) return false;
    const { nodes: present } = history.readRows(vevaviId, { nodeIds: rewritten.map(idOf), edgeIds: [] });
    const earlier = rewritten.filter(({ id }) => {
      const shown = present.get(id);
      return shown && (shown.currentRevisionId ?? '') === step.rewrittenTexts[id] && !shown.trashedAt;
    });
    if (earlier.length === 0) return false;
    const earlierIds = new Set(earlier.map(idOf));
    try {
      unitOfWork.run(() => {
        for (const { id, currentRevisionId, title } of earlier)
          host.showNodeRevision(sessionOrVevaviId, id, currentRevisionId, title);
        mutateVevavi({
          vevaviId,
          read: () => ({ nodes: [] }),
          plan: (document) => document.revise(),
          isUse: false,
          write: (_plan, { moveFiles }) => {
            history.deleteById(entryId);
            const touched = stepEffects.readTouched(vevaviId, [entry]);
            const { next, back } = stepEffects.take(vevaviId, entry, touched);
            const rows = { present: touched, next, since: entry.createdAt };
            const changes = restoreVevaviRows(this.#deps, vevaviId, rows, moveFiles);
            historyStacks.insertRevision(vevaviId, oppositeOf(direction), {
              reason,
              step: {
                ...back,
                // As they were before the exchange of their files.
                nodes: [
                  ...earlier.map(({ id }) => present.get(id)!),
                  ...back.nodes.filter(({ id }) => !earlierIds.has(id)),
                ],
                rewrittenTexts: {
                  ...back.rewrittenTexts,
                  ...Object.fromEntries(earlier.map(({ id, currentRevisionId }) => [id, currentRevisionId])),
                },
              },
              idPrefix: prefixOf(entryId),
              madeAt: madeAt(entry),
            });
            return [...changes, { type: 'history.replaced', vevaviHistory: listedHistory(documents, vevaviId) }];
          },
        });
      });
      return true;
    } catch (error) {
      console.error(`Undo leaves the content of Vevavi ${vevaviId} as it is, because the earlier one is lost`, error);
      return false;
    }
  }

  /** The revisions that cards on the canvas have got with this step or since, but for those that undo has left before. */
  #untoldContent(vevaviId: string, entry: StoredVevaviHistoryEntry): CardContent[] {
    const before = new Map(entry.step.nodes.map(({ id, currentRevisionId }) => [id, currentRevisionId]));
    return [...this.#deps.stepEffects.readTouched(vevaviId, [entry]).nodes.values()].flatMap(
      ({ id, currentRevisionId, trashedAt }) =>
        trashedAt ||
        !currentRevisionId ||
        currentRevisionId === before.get(id) ||
        this.#toldRevisionIds.has(currentRevisionId)
          ? []
          : [{ nodeId: id, revisionId: currentRevisionId }],
    );
  }

  #wouldBeSeen(vevaviId: string, entry: StoredVevaviHistoryEntry): boolean {
    const { stepEffects } = this.#deps;
    const present = stepEffects.readTouched(vevaviId, [entry]);
    return (
      stepEffects.earlierMedia(vevaviId, entry).length > 0 ||
      stepEffects.isSeen(vevaviId, stepEffects.take(vevaviId, entry, present))
    );
  }

  /** Answers where the steps lead. The other stack gets them, so that each can be taken back alone. */
  #takeSteps(
    { entries, isAbandoned = false }: HistorySteps,
    vevaviId: string,
    start: VevaviRows,
    otherStack: VevaviHistoryDirection,
  ): { next: VevaviRows; stepCount: number } {
    const { historyStacks, stepEffects } = this.#deps;
    let next = start;
    let stepCount = 0;
    for (const entry of entries) {
      const { id, reason } = entry;
      const taken = stepEffects.take(vevaviId, entry, next, isAbandoned);
      if (!stepEffects.isSeen(vevaviId, taken)) continue;
      if (!isAbandoned) {
        historyStacks.insertRevision(vevaviId, otherStack, {
          reason,
          step: taken.back,
          idPrefix: prefixOf(id),
          madeAt: madeAt(entry),
        });
      }
      next = taken.next;
      stepCount += 1;
    }
    return { next, stepCount };
  }
}

/** Whether the step has filled the card with it, or made the card. */
const isBroughtBy = ({ step }: StoredVevaviHistoryEntry, { nodeId, revisionId }: CardContent): boolean =>
  isDifference(step) && (step.rewrittenTexts[nodeId] === revisionId || step.addedNodeIds.includes(nodeId));

const isMaskFor = ({ id, step }: StoredVevaviHistoryEntry, nodeIds: ReadonlySet<string>): boolean =>
  id.startsWith(maskPrefix) && isDifference(step) && step.addedNodeIds.some((added) => nodeIds.has(added));

const oppositeOf = (direction: VevaviHistoryDirection) => (direction === 'undo' ? 'redo' : 'undo');

const idOf = ({ id }: { id: string }) => id;
