import type { VevaviNodeData, VevaviNodeDraft } from '../../shared/contracts/vevavi.js';
import { promptForAgent } from '../../shared/generation/prompt-references.js';
import { DomainError } from '../kernel/domain-error.js';
import { hashToolJson } from '../kernel/tool-json.js';
import type { VevaviDocumentNode } from '../modules/vevavi/domain/vevavi-document.js';
import type { Services } from '../store/store-services.js';
import type { AmbrelCliExecuteInput, OrderBasis } from './ambrel-cli-execute-contract.js';

type Documents = Services<'vevaviDocuments'>;

/** What an order is made from, as the canvas is now. */
export function readOrderBasis(
  services: Documents,
  vevaviId: string,
  { targetNodeId, sourceNodeIds, assetVersionIds }: AmbrelCliExecuteInput,
): OrderBasis[] {
  const cards = services.vevaviDocuments.listActiveDocumentNodes(vevaviId);
  const isNamed = ({ id }: VevaviDocumentNode) => id === targetNodeId || sourceNodeIds.includes(id);
  const ofNamed = new Set(cards.filter(isNamed).flatMap(versionsOf));
  // What a named card has may change on copies of it.
  const isSent = (card: VevaviDocumentNode) =>
    versionsOf(card).some((versionId) => assetVersionIds.includes(versionId) && !ofNamed.has(versionId));
  return cards.flatMap((card) => {
    const isTarget = card.id === targetNodeId;
    if (!isNamed(card) && !isSent(card)) return [];
    // The words of other cards are not sent. The user has agreed to those of the order.
    const aspects: OrderBasis['aspect'][] = isTarget ? ['content', 'sources', 'request'] : ['files'];
    return aspects.map((aspect) => ({ nodeId: card.id, aspect, state: stateOf(services, vevaviId, card, aspect) }));
  });
}

const versionsOf = ({ data }: VevaviDocumentNode): string[] =>
  data.items?.flatMap(({ assetRef }) => assetRef?.versionId ?? []) ?? [];

/**
 * Refuses an order when what it was made from has changed: somebody has made the picture meanwhile, a card shows another
 * version, or asks for something else. Every way to spend points asks this before the question, while it stands, and right
 * before the order is placed.
 */
export function assertOrderBasis(
  services: Documents,
  { vevaviId, agentRunId, input }: { vevaviId: string; agentRunId: string; input: AmbrelCliExecuteInput },
): void {
  const { basis = [], targetNodeId } = input;
  for (const { nodeId, aspect, state } of basis) {
    const card = services.vevaviDocuments.findActiveDocumentNode(vevaviId, nodeId);
    if (card && stateOf(services, vevaviId, card, aspect) === state) continue;
    const isTarget = nodeId === targetNodeId;
    // Two orders of one answer for the same card are meant.
    if (card && isTarget && currentRevision(services, card)?.agentRunId === agentRunId) continue;
    const isMade = isTarget && aspect === 'content' && card?.data.items?.length;
    const asked =
      card && aspect === 'request' ? ` ${JSON.stringify(promptForAgent(requestOf(card).prompt ?? ''))}` : '';
    throw outdatedOrder(
      isMade ? madeMeanwhile : `${changes[card ? aspect : 'card']}:${asked} ${nodeId}. Read it again`,
    );
  }
}

/**
 * What a card asks for, if that was changed after it was ordered: the result was not made from these words, so they are what
 * comes next.
 */
export function askedSince(
  services: Documents,
  { vevaviId, input: { basis = [], targetNodeId } }: { vevaviId: string; input: AmbrelCliExecuteInput },
): Pick<VevaviNodeData, 'prompt' | 'nextGeneration'> {
  const card = targetNodeId && services.vevaviDocuments.findActiveDocumentNode(vevaviId, targetNodeId);
  const ordered = basis.find(({ nodeId, aspect }) => nodeId === targetNodeId && aspect === 'request');
  if (!card || stateOf(services, vevaviId, card, 'request') === ordered?.state) return {};
  const { prompt, generation } = requestOf(card);
  return { ...(prompt && { prompt, ...(generation && { nextGeneration: generation }) }) };
}

export const outdatedOrder = (message: string) => new DomainError('ambrel_order_outdated', message);

export const madeMeanwhile = 'The user has made this picture meanwhile';

const changes = {
  card: 'This card has been deleted meanwhile',
  content: 'This card shows something else now',
  files: 'This card shows something else now',
  sources: 'This card has other sources now',
  request: 'This card asks for something else now',
} as const;

export function currentRevision({ vevaviDocuments }: Documents, { id, currentRevisionId }: VevaviDocumentNode) {
  return vevaviDocuments
    .listNodeRevisions([id])
    .get(id)
    ?.find((revision) => revision.id === currentRevisionId);
}

function requestOf({ data }: Pick<VevaviDocumentNode, 'data'>): Pick<VevaviNodeDraft, 'prompt' | 'generation'> {
  return data.draft ?? { prompt: data.prompt, generation: data.nextGeneration };
}

function stateOf(
  { vevaviDocuments }: Documents,
  vevaviId: string,
  { id, kind, data }: VevaviDocumentNode,
  aspect: OrderBasis['aspect'],
): string {
  const files = () => (data.items ?? []).map((item) => item.assetRef?.versionId ?? item.id);
  const read = {
    content: () => [...files(), ...(kind === 'instruction' && data.description ? [data.description] : [])],
    files,
    sources() {
      const sources = vevaviDocuments
        .listNodeRelations(vevaviId, id)
        .flatMap(({ source }) => (source === id ? [] : source));
      const kinds = new Map(vevaviDocuments.findNodes(vevaviId, sources).map((node) => [node.id, node.kind]));
      // Operations come and go with the work of agents, this very order included.
      return sources.filter((source) => kinds.get(source) !== 'operation');
    },
    request() {
      const { prompt = '', generation = {} } = requestOf({ data });
      return [prompt.trim(), generation];
    },
  };
  return hashToolJson('ambrel.order-basis.v1', read[aspect]());
}
