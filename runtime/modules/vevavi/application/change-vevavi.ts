import type { VevaviChange, VevaviDocumentDelta } from '../../../../shared/contracts/vevavi-document.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import { VevaviDocument, type VevaviMutationPlan } from '../domain/vevavi-document.js';
import type { StoredVevaviDocument } from '../domain/vevavi-document-state.js';
import type { VevaviMutationHost } from '../ports/vevavi-document-host.js';
import { applyVevaviPlan, runVevaviChange } from './run-vevavi-change.js';
import type { VevaviCommitDeps } from './vevavi-document-delta-commit.js';

export interface VevaviChangeDeps extends VevaviCommitDeps {
  unitOfWork: UnitOfWork;
  host: VevaviMutationHost;
}

export interface VevaviChangeSteps<Plan> {
  vevaviId: string;
  /** What the rule has to see; all cards unless given. */
  read?: () => Pick<StoredVevaviDocument, 'nodes' | 'edges'>;
  plan: (document: VevaviDocument) => Plan;
  /** What the list of changes shows. */
  reason: string | ((plan: Plan) => string);
  /** Writes the rows, and answers what pages are to hear of them. */
  write: (plan: Plan) => readonly VevaviChange[];
}

/**
 * One change of a canvas, with its undo entry, revision, event and delta. A plan that changes nothing is not carried out,
 * and has no delta.
 */
export function changeVevavi<Plan extends VevaviMutationPlan>(
  deps: VevaviChangeDeps,
  { vevaviId, read, plan: makePlan, reason, write }: VevaviChangeSteps<Plan>,
): { plan: Plan; delta?: VevaviDocumentDelta } {
  const { documents } = deps;
  return runVevaviChange<{ plan: Plan; delta?: VevaviDocumentDelta }>(deps, (events) => {
    const content = read?.() ?? { nodes: documents.listActiveDocumentNodes(vevaviId) };
    const revision = documents.getDocumentRevision(vevaviId);
    const plan = makePlan(VevaviDocument.rehydrate({ id: vevaviId, revision, ...content }));
    if (plan.toRevision === plan.fromRevision) return { result: { plan } };
    const delta = applyVevaviPlan(deps, events, {
      plan,
      reason: typeof reason === 'string' ? reason : reason(plan),
      write: () => write(plan),
    });
    return { result: { plan, delta }, delta };
  });
}
