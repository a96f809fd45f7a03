import type { VevaviChange, VevaviDocumentDelta } from '../../../../shared/contracts/vevavi-document.js';
import type { Clock } from '../../../kernel/clock.js';
import type { DomainEventCollector } from '../../../kernel/domain-event.js';
import type { TransactionalDomainEventService } from '../../../kernel/transactional-domain-event-service.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import type { WorkspaceCatalogRepository } from '../../workspace/workspace-catalog-repository.js';
import { VevaviDocument, type VevaviMutationPlan } from '../domain/vevavi-document.js';
import type { StoredVevaviDocument } from '../domain/vevavi-document-state.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import type { VevaviFileJournal } from '../ports/vevavi-file-binding.js';
import type { VevaviHost } from '../ports/vevavi-host.js';
import { type ChangeFilesHost, VevaviChangeFiles } from './vevavi-change-files.js';
import { commitVevaviDocumentDelta } from './vevavi-document-delta-commit.js';
import type { VevaviFileChange } from './vevavi-file-moves.js';
import type { VevaviHistoryStacks } from './vevavi-history-stacks.js';

/** What the rule of a change sees of the canvas. */
export type VevaviContent = Pick<StoredVevaviDocument, 'nodes' | 'edges'>;

export interface VevaviChangeContext {
  /** The content as it was read for the plan. */
  before: VevaviContent;
  /**
   * The journal for whoever writes the files of cards, such as `bindTextNodeFile`: what is noted here is put back after
   * a failure.
   */
  fileJournal: VevaviFileJournal;
  /** Moves or exchanges files of the project, which return to their places after a failure. */
  moveFiles(changes: readonly VevaviFileChange[]): void;
}

export interface VevaviChangeSteps<Plan extends VevaviMutationPlan> {
  vevaviId: string;
  /** What the rule has to see; all cards unless given. */
  read?: () => VevaviContent;
  /** Asks the document for a plan, or refuses. One that leaves the revision as it is ends the change here. */
  plan: (document: VevaviDocument, before: VevaviContent) => Plan;
  /** What the list of changes shows. Without one, nobody can undo the change. */
  reason?: string | ((plan: Plan) => string | undefined);
  /**
   * One undo takes back all changes that have the same: pieces of one work that arrive one after the other. Only those join
   * the first of them that do no more than add.
   */
  undoneWith?: string;
  /** What is entered at new cards for the first time. Undo takes it back with these, if the user has not left them since. */
  isFirstEntry?: boolean;
  /** Undo keeps the steps of the agent apart from those of the user. Its tools say so themselves. */
  isByAgent?: boolean;
  /**
   * What the user has ordered earlier leaves all steps to redo that it has not touched, as do the changes of the agent.
   * Without a reason, it only takes away those that would change nothing any more.
   */
  comesByItself?: boolean;
  /** When the user has ordered it: what they have done since, undo takes back before it. */
  orderedAt?: string;
  /** What has to be there in the state that undo goes back to. */
  prepare?: (plan: Plan, context: VevaviChangeContext) => void;
  /** Writes the rows and files, and answers what pages are to hear of them. Whatever rows it touches, undo takes back. */
  write: (plan: Plan, context: VevaviChangeContext) => readonly VevaviChange[];
  /** What fails after the commit is logged, not thrown: whoever heard of a failure would do the same once more. */
  isNeverRepeated?: boolean;
  /** False for what nobody did, such as measuring cards: it does not bring the project to the top of the list. */
  isUse?: boolean;
  /** False for what only follows from the files or from looking. See `withoutNews`. */
  isNews?: boolean;
}

export interface VevaviChangeResult<Plan> {
  plan: Plan;
  /** Absent when the canvas stays as it was. */
  delta?: VevaviDocumentDelta;
}

/**
 * The one way to change what is on a canvas. The caller says what to read, which plan to ask for and what to write; this
 * adds the transaction, the undo entry, the next revision with its event, the canvas folder and the delta for pages.
 *
 * - Rows and files are changed together or not at all, whatever fails, and also when the process ends half-way.
 * - Everything is synchronous. Copy and hash large files before.
 * - Inside `unitOfWork.run` it joins, so several changes, or a change and other rows, are one. Pages and folder hear of it
 *   once that has committed. Let a failure end the whole unit of work: if it is caught there, what was written until then
 *   is committed.
 * - A failure after the commit, as when the folder cannot be written, is thrown if the change has written files, and
 *   logged otherwise. The change stays, and pages have heard of it. With `isNeverRepeated` it is logged in any case.
 */
export type MutateVevavi = <Plan extends VevaviMutationPlan>(
  steps: VevaviChangeSteps<Plan>,
) => VevaviChangeResult<Plan>;

export interface VevaviMutationCoordinatorDependencies {
  documents: VevaviDocumentRepository;
  unitOfWork: UnitOfWork;
  domainEvents: TransactionalDomainEventService;
  historyStacks: Pick<VevaviHistoryStacks, 'record'>;
  catalog: Pick<WorkspaceCatalogRepository, 'touchVevaviAndProject'>;
  clock: Clock;
  createEventId: () => string;
  host: ChangeFilesHost & Pick<VevaviHost, 'persistVevaviWorkspace' | 'publishVevaviDocumentDelta'>;
}

export function createVevaviMutationCoordinator(deps: VevaviMutationCoordinatorDependencies): MutateVevavi {
  const { unitOfWork, domainEvents, host } = deps;
  return (steps) => {
    const { vevaviId } = steps;
    const files = new VevaviChangeFiles(host);
    const failures: unknown[] = [];
    let isBegun = true;
    const noteFailure = (error: unknown) => {
      // Within a larger unit of work, nobody waits for this change any more when it is committed.
      if (isBegun && !files.isEmpty && !steps.isNeverRepeated) failures.push(error);
      else console.error(`Vevavi ${vevaviId} has changed, but not everybody was told`, error);
    };
    const result = domainEvents.run((events) => {
      unitOfWork.afterCommit(() => files.keep(), noteFailure);
      unitOfWork.afterRollback(
        () => files.putBack(),
        // The caller must hear of the cause. What is under way stays noted for the next start.
        (error) => console.error('Could not put every file of a failed Vevavi change back', error),
      );
      const mutate = () => mutateVevaviDatabase(deps, steps, files, events);
      return steps.isNews === false ? deps.documents.withoutNews(vevaviId, mutate) : mutate();
    });
    const { delta } = result;
    if (delta) unitOfWork.afterCommit(() => publish(host, delta), noteFailure);
    isBegun = false;
    if (failures.length > 0) throw failures[0];
    return result;
  };
}

function mutateVevaviDatabase<Plan extends VevaviMutationPlan>(
  deps: VevaviMutationCoordinatorDependencies,
  steps: VevaviChangeSteps<Plan>,
  files: VevaviChangeFiles,
  events: DomainEventCollector,
): VevaviChangeResult<Plan> {
  const { documents, historyStacks, catalog, clock, createEventId } = deps;
  const { vevaviId, read, prepare, reason, write, isUse = true } = steps;
  const before = read?.() ?? { nodes: documents.listActiveDocumentNodes(vevaviId) };
  const revision = documents.getDocumentRevision(vevaviId);
  const plan = steps.plan(VevaviDocument.rehydrate({ id: vevaviId, revision, ...before }), before);
  const { fromRevision, toRevision } = plan;
  if (toRevision === fromRevision) return { plan };

  const context: VevaviChangeContext = {
    before,
    fileJournal: files.journal,
    moveFiles: (changes) => files.move(vevaviId, toRevision, changes),
  };
  prepare?.(plan, context);
  const shownReason = typeof reason === 'function' ? reason(plan) : reason;
  const { result: changes, isRecorded } =
    shownReason === undefined && !steps.comesByItself
      ? { result: write(plan, context), isRecorded: false }
      : historyStacks.record(vevaviId, { ...steps, reason: shownReason }, () => write(plan, context));
  if (isUse) catalog.touchVevaviAndProject(vevaviId, clock.now().toISOString());
  if (changes.length === 0 && !isRecorded) return { plan };
  const delta = commitVevaviDocumentDelta({
    vevaviDocuments: documents,
    events,
    clock,
    eventId: createEventId,
    vevaviId,
    fromRevision,
    toRevision,
    changes,
    withHistory: isRecorded,
  });
  return { plan, delta };
}

/** The folder first. Pages hear of the change also when that cannot be written. */
function publish(
  host: Pick<VevaviHost, 'persistVevaviWorkspace' | 'publishVevaviDocumentDelta'>,
  delta: VevaviDocumentDelta,
): void {
  try {
    host.persistVevaviWorkspace(delta.vevaviId);
  } finally {
    host.publishVevaviDocumentDelta(delta);
  }
}
