import { isRecord } from '../../../../shared/values/is-record.js';
import { parseJson } from '../../../../shared/values/parse-json.js';
import type { VevaviHistoryNode, VevaviRows } from '../domain/vevavi-history-difference.js';
import type { NodeRevisionRepository } from '../ports/node-revision-repository.js';
import type { StoredVevaviHistoryEntry, VevaviHistoryRepository } from '../ports/vevavi-history-repository.js';
import type { VevaviHost } from '../ports/vevavi-host.js';
import { historyAuthor, isDifference, takeHistoryStep, type VevaviHistoryStep } from './vevavi-history-step.js';

export interface VevaviStepEffectsDependencies {
  history: Pick<VevaviHistoryRepository, 'readRows'>;
  nodeRevisions: Pick<NodeRevisionRepository, 'find'>;
  now: () => string;
  host: Pick<VevaviHost, 'findNodeText'>;
}

/** What steps of undo and redo would lead to, as things are now. */
export class VevaviStepEffects {
  readonly #deps: VevaviStepEffectsDependencies;

  constructor(deps: VevaviStepEffectsDependencies) {
    this.#deps = deps;
  }

  /** The rows that the steps touch. */
  readTouched(vevaviId: string, entries: readonly StoredVevaviHistoryEntry[]): VevaviRows {
    const nodeIds = new Set<string>();
    const edgeIds = new Set<string>();
    for (const { step } of entries) {
      if (!isDifference(step)) return this.#deps.history.readRows(vevaviId);
      for (const id of [...step.nodes.map(idOf), ...step.addedNodeIds]) nodeIds.add(id);
      for (const id of [...step.edges.map(idOf), ...step.addedEdgeIds]) edgeIds.add(id);
    }
    return this.#deps.history.readRows(vevaviId, { nodeIds, edgeIds });
  }

  /** Cards that an abandoned step has filled are empty again. */
  take(
    vevaviId: string,
    { id: entryId, step }: Pick<StoredVevaviHistoryEntry, 'id' | 'step'>,
    present: VevaviRows,
    isAbandoned = false,
  ): VevaviHistoryStep {
    const { now, host } = this.#deps;
    return takeHistoryStep(present, step, {
      timestamp: now(),
      isPaidFor: (node) => this.#isPaidFor(node, entryId),
      isEmptied: (node) => isAbandoned || this.#isFree(node),
      hasText: (nodeId, revisionId) => host.findNodeText(vevaviId, nodeId, revisionId) !== undefined,
    });
  }

  /** Whether the user would see a difference. Relations are seen where both of their cards are. */
  isSeen(vevaviId: string, { next, back }: VevaviHistoryStep): boolean {
    if (back.nodes.length > 0 || back.addedNodeIds.length > 0) return true;
    const edges = [...back.edges, ...back.addedEdgeIds.flatMap((id) => next.edges.get(id) ?? [])];
    const nodeIds = edges.flatMap(({ source, target }) => [source, target]);
    const { nodes } = this.#deps.history.readRows(vevaviId, { nodeIds, edgeIds: [] });
    const isThere = (id: string) => {
      const node = next.nodes.get(id) ?? nodes.get(id);
      return node !== undefined && !node.trashedAt;
    };
    return edges.some(({ source, target }) => isThere(source) && isThere(target));
  }

  /** Cards that have got another picture, film or sound with this step, as they were before. */
  earlierMedia(
    vevaviId: string,
    { step }: StoredVevaviHistoryEntry,
  ): { id: string; currentRevisionId: string; title: string }[] {
    if (!isDifference(step)) return [];
    return step.nodes.flatMap(({ id, currentRevisionId, trashedAt, dataJson }) => {
      if (step.rewrittenTexts[id] === undefined || !currentRevisionId || trashedAt) return [];
      if (this.#deps.host.findNodeText(vevaviId, id, currentRevisionId)) return [];
      const data = parseJson(dataJson);
      return [{ id, currentRevisionId, title: isRecord(data) ? String(data.title ?? '') : '' }];
    });
  }

  #isPaidFor(node: VevaviHistoryNode | undefined, entryId: string): boolean {
    if (!node?.currentRevisionId) return false;
    const { recipe, agentRunId } = this.#deps.nodeRevisions.find(node.id, node.currentRevisionId) ?? {};
    if (!isRecord(recipe)) return false;
    // A text that the agent has written on a card of its own goes with it.
    const isOrderedText = recipe.output === 'text' && agentRunId !== undefined && historyAuthor(entryId) === 'user';
    return isOrderedText || recipe.externalExecutionId !== undefined;
  }

  /** Tracks of the music package cost nothing, and can be put on the card again. Redo writes again what the user has written. */
  #isFree({ id, currentRevisionId }: VevaviHistoryNode): boolean {
    const revision = currentRevisionId === undefined ? undefined : this.#deps.nodeRevisions.find(id, currentRevisionId);
    if (!revision) return false;
    const { recipe, origin, agentRunId, contentKind } = revision;
    const isWritten = contentKind === 'text' && origin === 'user' && agentRunId === undefined;
    return isWritten || (isRecord(recipe) && recipe.provider === 'local.music-package');
  }
}

const idOf = ({ id }: { id: string }) => id;
