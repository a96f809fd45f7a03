import type { VevaviNodeWork } from '../../../shared/contracts/agent-commands.js';
import { commandLimits } from '../../../shared/contracts/command-limits.js';
import { isRequestedKind } from '../../../shared/contracts/requested-kinds.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { promptForAgent } from '../../../shared/generation/prompt-references.js';
import { untitledNodeTitle, vevaviSelectionFootnoteToken } from '../../../shared/vevavi/vevavi-reference.js';
import { cloneToolJson } from '../../kernel/tool-json.js';
import { initialGoal } from '../conversation/session-creation-service.js';
import type { SessionRepository } from '../conversation/session-repository.js';
import type { VevaviDocumentIdentityService } from '../vevavi/application/vevavi-document-identity-service.js';
import type { VevaviNodeContentMutationService } from '../vevavi/application/vevavi-node-content-mutation-service.js';
import type { VevaviStateReadService } from '../vevavi/application/vevavi-state-read-service.js';
import { estimateVevaviNodeSize } from '../vevavi/layout/vevavi-node-size.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import { currentRevision, draftOf, nodeFrame } from './inspected-content.js';
import type { PendingVevaviExecution } from './pending-vevavi-execution.js';
import { resolveVevaviAgentAssets, type VevaviAgentAssetSources } from './vevavi-agent-assets.js';
import type {
  PreparedVevaviNodeWork,
  VevaviAgentItems,
  VevaviDraftContext,
  VevaviReferenceContext,
  VevaviTargetContext,
  VevaviTextFill,
} from './vevavi-agent-context.js';
import { agentTitle, normalizedVevaviGenerationProvenance, vevaviAgentAssetLimit } from './vevavi-agent-projection.js';
import { validVevaviNodeGenerationSpec } from './vevavi-generation-spec.js';
import { buildVevaviInspection, type VevaviInspection, type VevaviInspectOptions } from './vevavi-inspection.js';

export interface VevaviAgentContextDependencies extends VevaviAgentAssetSources {
  identity: Pick<VevaviDocumentIdentityService, 'resolveVevaviId' | 'validateNodeIds' | 'resolveSemanticSourceNodeIds'>;
  documents: Pick<VevaviDocumentRepository, 'findNodeRecord' | 'listNodeRelations' | 'listActiveGroupMembers'>;
  states: Pick<VevaviStateReadService, 'getVevavi'>;
  sessions: Pick<SessionRepository, 'listForVevavi'>;
  contentMutations: Pick<VevaviNodeContentMutationService, 'updateDraftIntent' | 'fillText'>;
  resolvePending(sessionId: string, nodeIds: readonly string[]): PendingVevaviExecution[];
}

type References = readonly { token: string; nodeId: string }[];

/**
 * What an agent is told of the canvas when it begins to work, and what it may ask for. It looks at the cards in question
 * alone, so a run on a large canvas starts as fast as on an empty one. A session id also stands for its canvas; only
 * where files of the project are named it must be that of a conversation.
 */
export class VevaviAgentContextService {
  readonly #deps: VevaviAgentContextDependencies;

  constructor(deps: VevaviAgentContextDependencies) {
    this.#deps = deps;
  }

  inspect(sessionId: string, options: VevaviInspectOptions = {}): VevaviInspection {
    const { identity, sessions, states } = this.#deps;
    const vevaviId = identity.resolveVevaviId(sessionId);
    const nodeIds = options.nodeIds?.length ? identity.validateNodeIds(vevaviId, options.nodeIds) : undefined;
    const session = sessions.listForVevavi(vevaviId).find(({ id }) => id === sessionId);
    if (!session) throw new Error('Session does not exist');
    const { nodes, edges, vevaviHistory, directory } = states.getVevavi(vevaviId, {
      accessSessionId: sessionId,
      includeStructureNodes: true,
    });
    // What every new conversation begins with is a hint for the user, which a model takes for an order.
    const goal = session.goal === initialGoal ? '' : session.goal;
    const inspected = { ...session, goal, nodes: nodes.map(withSize), edges, vevaviHistory, directory };
    return buildVevaviInspection(inspected, { ...options, nodeIds });
  }

  /** Refuses what the canvas does not have as the request says. Writes nothing. */
  validateNodeWork(sessionOrVevaviId: string, request: VevaviNodeWork, allowExistingNode = false): VevaviNodeWork {
    const vevaviId = this.#deps.identity.resolveVevaviId(sessionOrVevaviId);
    const { targetNodeId, action, requestedKind, generation, references } = request;
    const isDraft = draftOf(this.#requireTarget(vevaviId, targetNodeId)) !== undefined;
    if (!allowExistingNode && (action === 'fill') !== isDraft) {
      throw new Error(isDraft ? 'Draft Node has no content to revise' : 'Target node is not a Draft Node');
    }
    if (requestedKind && generation && requestedKind !== generation.kind) {
      throw new Error('Node generation type does not match the quick-generation configuration');
    }
    if (requestedKind && !isRequestedKind(requestedKind)) {
      throw new Error('Expected Node content type is invalid');
    }
    if (generation && !validVevaviNodeGenerationSpec(generation)) {
      throw new Error('Node quick-generation configuration is invalid');
    }
    this.#checkReferences(vevaviId, targetNodeId, references);
    return cloneToolJson<VevaviNodeWork>({
      targetNodeId,
      action,
      requestedKind: requestedKind || undefined,
      generation,
      displayPrompt: request.displayPrompt?.trim() || undefined,
      references: references.map(({ token, nodeId }) => ({ token, nodeId })),
    });
  }

  /** Resolves references in the order of the request. What a group frames follows it, under the same mark. */
  resolveReferences(sessionId: string, references: References): VevaviReferenceContext[] {
    const vevaviId = this.#deps.identity.resolveVevaviId(sessionId);
    return this.#withMembers(vevaviId, references).map(({ token, nodeId, ...group }) => {
      const node = this.#activeNode(vevaviId, nodeId) ?? this.#refuseReference(vevaviId, token, references);
      return cloneToolJson<VevaviReferenceContext>({
        token,
        nodeId,
        ...group,
        title: agentTitle(node.data.title, untitledNodeTitle),
        kind: node.kind,
        frame: nodeFrame(withSize(node)),
        contentKind: node.data.contentKind,
        description: node.data.description?.trim() || undefined,
        draft: this.#draftContext(vevaviId, node),
        ...this.#items(sessionId, vevaviId, node),
      });
    });
  }

  #withMembers(
    vevaviId: string,
    references: References,
  ): Pick<VevaviReferenceContext, 'token' | 'nodeId' | 'groupId' | 'omittedMemberCount'>[] {
    const referenceIds = references.map(({ nodeId }) => nodeId);
    const members = this.#deps.documents.listActiveGroupMembers(vevaviId, referenceIds);
    const others = members.filter(({ id }) => !referenceIds.includes(id));
    const told = others.slice(0, Math.max(0, commandLimits.selectedNodes - references.length));
    return references.flatMap(({ token, nodeId }) => {
      const ofGroup = (member: { groupId: string }) => member.groupId === nodeId;
      const omittedMemberCount = others.filter(ofGroup).length - told.filter(ofGroup).length;
      return [
        { token, nodeId, ...(omittedMemberCount > 0 && { omittedMemberCount }) },
        ...told.filter(ofGroup).map(({ id, groupId }) => ({ token, nodeId: id, groupId })),
      ];
    });
  }

  resolveTarget(sessionId: string, targetNodeId: string): VevaviTargetContext {
    const vevaviId = this.#deps.identity.resolveVevaviId(sessionId);
    const node = this.#requireTarget(vevaviId, targetNodeId);
    const { data, kind } = node;
    const draft = draftOf(node);
    const revision = currentRevision(node);
    return cloneToolJson<VevaviTargetContext>({
      nodeId: targetNodeId,
      title: agentTitle(data.title, untitledNodeTitle),
      kind,
      state: draft ? 'draft' : 'ready',
      frame: nodeFrame(withSize(node)),
      contentKind: data.contentKind ?? revision?.contentKind,
      description: data.description?.trim() || undefined,
      draft: draft && { requestedKind: draft.requestedKind, generation: draft.generation },
      currentContent: {
        revisionId: revision?.id,
        revisionNumber: revision?.number,
        contentKind: revision?.contentKind,
        ...this.#items(sessionId, vevaviId, node),
        previousGeneration: normalizedVevaviGenerationProvenance(revision?.recipe),
      },
    });
  }

  resolvePendingExecutions(sessionId: string, nodeIds: readonly string[]): PendingVevaviExecution[] {
    return this.#deps.resolvePending(sessionId, nodeIds).map(({ recoverable, requiresAttention, updatedAt, ...rest }) =>
      // In the order in which the model reads the members.
      ({ ...rest, recoverable, requiresAttention, updatedAt }),
    );
  }

  /** Checks the work, keeps on a draft what it is to become, and gathers what the agent must know for it. */
  prepareNodeWork(input: {
    sessionId: string;
    request: VevaviNodeWork;
    /** The prompt of the run. */
    prompt: string;
    /** True when a card is made anew: drafts and finished cards both pass. */
    allowExistingNode?: boolean;
  }): PreparedVevaviNodeWork {
    const { sessionId, prompt } = input;
    const work = this.validateNodeWork(sessionId, input.request, input.allowExistingNode);
    const { targetNodeId, requestedKind, generation, displayPrompt } = work;
    const vevaviId = this.#deps.identity.resolveVevaviId(sessionId);
    if (draftOf(this.#requireTarget(vevaviId, targetNodeId))) {
      const intent = { nodeId: targetNodeId, prompt: displayPrompt ?? prompt, requestedKind, generation };
      this.#deps.contentMutations.updateDraftIntent(vevaviId, intent);
    }
    // After that write, so that it shows the new intent.
    return this.readNodeWork(sessionId, work);
  }

  /** The card and its sources as they are now. */
  readNodeWork(sessionId: string, work: VevaviNodeWork): PreparedVevaviNodeWork {
    const { targetNodeId, references } = work;
    const referenceAssets = this.resolvePresent(sessionId, references);
    const pendingExecutions = this.resolvePendingExecutions(sessionId, [targetNodeId]);
    return { ...work, targetContext: this.resolveTarget(sessionId, targetNodeId), referenceAssets, pendingExecutions };
  }

  /** Leaves out what was deleted since the message was written. The others keep their marks. */
  resolvePresent(sessionId: string, references: References): VevaviReferenceContext[] {
    const vevaviId = this.#deps.identity.resolveVevaviId(sessionId);
    return this.resolveReferences(
      sessionId,
      references.filter(({ nodeId }) => this.#activeNode(vevaviId, nodeId)),
    );
  }

  /** The sources must be connected to the card already. */
  fillText(
    sessionId: string,
    { targetNodeId, text, title, prompt, sourceNodeIds, agentRunId, orderedAtNodeId }: VevaviTextFill,
  ): { nodeId: string; status: 'filled' } {
    const vevaviId = this.#deps.identity.resolveVevaviId(sessionId);
    const draft = draftOf(this.#requireTarget(vevaviId, targetNodeId));
    const { references } = this.validateNodeWork(vevaviId, {
      targetNodeId,
      action: draft ? 'fill' : 'revise',
      requestedKind: 'text',
      references: sourceNodeIds.map((nodeId, index) => ({ token: vevaviSelectionFootnoteToken(index), nodeId })),
    });
    const fill = {
      nodeId: targetNodeId,
      text,
      title,
      agentRunId,
      orderedAtNodeId,
      prompt: prompt ?? draft?.prompt,
      generation: draft?.generation,
      sourceNodeIds: references.map(({ nodeId }) => nodeId),
    };
    return this.#deps.contentMutations.fillText(vevaviId, fill);
  }

  resolveSemanticSourceNodeIds(sessionOrVevaviId: string, nodeIds: readonly string[]): string[] {
    return this.#deps.identity.resolveSemanticSourceNodeIds(sessionOrVevaviId, nodeIds);
  }

  #checkReferences(vevaviId: string, targetNodeId: string, references: References): void {
    const { documents, identity } = this.#deps;
    const incoming = new Set(
      documents.listNodeRelations(vevaviId, targetNodeId).flatMap(({ source, target }) =>
        // The other relations lead away from it.
        target === targetNodeId ? source : [],
      ),
    );
    const tokens = new Set<string>();
    const nodeIds = new Set<string>();
    for (const { token, nodeId } of references) {
      if (tokens.has(token) || nodeIds.has(nodeId)) throw new Error('Node references cannot be duplicated');
      if (!incoming.has(nodeId)) {
        throw new Error(`Reference ${token} is not an incoming edge of the target Node`);
      }
      tokens.add(token);
      nodeIds.add(nodeId);
    }
    // Cards of earlier agent work have no content of their own. Whoever refuses them goes through the whole canvas, so it
    // is asked only when there is one.
    const isWork = (nodeId: string) => documents.findNodeRecord(vevaviId, nodeId)?.kind === 'operation';
    if ([...nodeIds].some(isWork)) identity.resolveSemanticSourceNodeIds(vevaviId, [...nodeIds]);
  }

  /** Ids that the canvas never had are worse than a card in the trash, and all of them are named. */
  #refuseReference(vevaviId: string, token: string, references: References): never {
    this.#deps.identity.validateNodeIds(
      vevaviId,
      references.map(({ nodeId }) => nodeId),
    );
    throw new Error(`Source Node for reference ${token} is unavailable`);
  }

  #requireTarget(vevaviId: string, nodeId: string): VevaviNode {
    const node = this.#activeNode(vevaviId, nodeId);
    if (!node) throw new Error('Target Node does not exist');
    return node;
  }

  #activeNode(vevaviId: string, nodeId: string): VevaviNode | undefined {
    const node = this.#deps.documents.findNodeRecord(vevaviId, nodeId);
    return node?.trashedAt ? undefined : node;
  }

  #draftContext(vevaviId: string, node: VevaviNode): VevaviDraftContext | undefined {
    const draft = draftOf(node);
    if (!draft) return undefined;
    const { requestedKind, prompt, generation } = draft;
    const sourceIds = this.#deps.documents
      .listNodeRelations(vevaviId, node.id)
      .flatMap(({ source, target }) => (target === node.id && this.#activeNode(vevaviId, source) ? source : []));
    return { requestedKind, prompt: prompt && promptForAgent(prompt, sourceIds), generation };
  }

  #items(sessionId: string, vevaviId: string, { data, file }: VevaviNode): VevaviAgentItems {
    const { items = [] } = data;
    return {
      itemCount: items.length,
      omittedAssetCount: Math.max(0, items.length - vevaviAgentAssetLimit),
      assets: resolveVevaviAgentAssets(this.#deps, { sessionId, vevaviId, items, filePath: file?.vevaviRelativePath }),
    };
  }
}

/** Pages have not measured every card yet, and whoever arranges them must know how much room each takes. */
function withSize(node: VevaviNode): VevaviNode {
  return node.size ? node : { ...node, size: estimateVevaviNodeSize(node) };
}
