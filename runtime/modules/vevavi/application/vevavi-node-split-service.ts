/*
 * Turns a card with 2 to 40 assets into that many cards with one asset each, laid out as a grid
 * from the old card's place. split() checks the node, lets #cardsOf build the cards, plans only
 * the added ones as new nodes and rewrites the first in place. #write then stores the cards,
 * copies the relations and the group to them, and answers the changes to publish. It compares the
 * edges from before with those from after, so what it reads before its first write matters.
 */
import type { ArtifactItem } from '../../../../shared/contracts/assets.js';
import { isContentNode } from '../../../../shared/contracts/is-content-node.js';
import type { VevaviNodeData } from '../../../../shared/contracts/vevavi.js';
import type { VevaviChange } from '../../../../shared/contracts/vevavi-document.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import type { NewVevaviNode, VevaviDocumentNode } from '../domain/vevavi-document.js';
import { resolveVevaviNodeSize } from '../layout/vevavi-node-size.js';
import type { VevaviDocumentHost } from '../ports/vevavi-document-host.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import { changedVevaviNodeUpserts } from './changed-vevavi-node-upserts.js';
import { groupByPlace } from './group-by-place.js';
import { nodesWithinVevavi } from './nodes-within-vevavi.js';
import { shownEdgeChanges } from './shown-edge-changes.js';
import type { MutateVevavi } from './vevavi-mutation-coordinator.js';

export interface VevaviNodeSplitServiceDependencies {
  documents: VevaviDocumentRepository;
  unitOfWork: UnitOfWork;
  mutateVevavi: MutateVevavi;
  createId: () => string;
  host: Pick<
    VevaviDocumentHost,
    'getVevaviId' | 'measuredVevaviNodeSizes' | 'clearMeasuredNodeGeometry' | 'splitDescription' | 'copy'
  >;
}

const fewestItems = 2;
const mostItems = 40;
const mostColumns = 4;
const cellGap = 48;

/** Makes a card of its own of every asset on a card. */
export class VevaviNodeSplitService {
  readonly #deps: VevaviNodeSplitServiceDependencies;

  constructor(deps: VevaviNodeSplitServiceDependencies) {
    this.#deps = deps;
  }

  /** Answers the ids in the order of the assets. The first asset keeps the node, so references to it stay valid. */
  split(sessionOrVevaviId: string, nodeId: string): { createdNodeIds: string[] } {
    const { documents, unitOfWork, mutateVevavi, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionOrVevaviId);
    // This one list serves as the lookup, as the state that the plan starts from and as the
    // "before" side of the published edge changes.
    const active = documents.listActiveDocumentNodes(vevaviId);
    const node = active.find(({ id }) => id === nodeId);
    if (!node || !isContentNode(node)) {
      throw new Error('Vevavi node cannot be split into asset references');
    }
    const others = active.filter((other) => other !== node);
    // The first card has the id of the node that exists already, so it is kept out of the plan for
    // new nodes and handed to #write on its own.
    const [first, ...added] = nodesWithinVevavi(this.#cardsOf(node), others);
    const { plan } = mutateVevavi({
      vevaviId,
      read: () => ({ nodes: active }),
      plan: (document) => document.createNodes(added),
      reason: host.copy('vevavi.reason.splitAssets', { count: 1 + added.length }),
      write: (plan) => {
        // The measured size belongs to the card with all assets. It is cleared after the commit,
        // so a write that fails does not lose a size that still holds.
        unitOfWork.afterCommit(
          () => host.clearMeasuredNodeGeometry(vevaviId, [nodeId]),
          (error) => console.error(`Vevavi node ${nodeId} is still measured as the card of all assets`, error),
        );
        return this.#write(vevaviId, active, first!, plan.nodes);
      },
    });
    // The plan holds only the added cards, so the id of the kept node is put in front by hand.
    return { createdNodeIds: [nodeId, ...plan.nodes.map(({ id }) => id)] };
  }

  /** A card for each asset, in rows and columns that begin where the node stands. */
  #cardsOf(node: VevaviDocumentNode): NewVevaviNode[] {
    const { createId, host } = this.#deps;
    const items = node.data.items ?? [];
    // A node without items counts as having none and is refused here, before an id is made or
    // anything is written.
    if (items.length < fewestItems || items.length > mostItems) {
      throw new Error(`Only nodes containing ${fewestItems}–${mostItems} assets can be split`);
    }
    // Spread last into the data of each card, so these two texts replace the description and badge
    // of the old card.
    const texts = { description: host.splitDescription(node.data.title), badge: host.copy('asset.badge.independent') };
    const cards = items.map((item, index) => ({
      id: index === 0 ? node.id : createId(),
      kind: 'artifact' as const,
      data: { ...itemData(node.data, item), ...texts },
    }));
    // Sizes are worked out from the new data, from which itemData has taken the width and height
    // of the old card.
    const sizes = cards.map((card) => resolveVevaviNodeSize(card));
    const columns = Math.min(mostColumns, Math.ceil(Math.sqrt(cards.length)));
    // The widest card sets the step for all columns, so cards of different sizes do not overlap:
    // widths of 200 and 260 give a step of 260 + 48 = 308.
    const columnWidth = Math.max(...sizes.map(({ width }) => width)) + cellGap;
    const rowHeight = Math.max(...sizes.map(({ height }) => height)) + cellGap;
    // Rows are filled from the left. Of 10 cards in 4 columns, the one at index 5 lands in column
    // 5 % 4 = 1 and row 1.
    return cards.map((card, index) => ({
      ...card,
      x: node.x + (index % columns) * columnWidth,
      y: node.y + Math.floor(index / columns) * rowHeight,
    }));
  }

  /** Every card gets the relations of the node, and its group as far as that has room. */
  #write(
    vevaviId: string,
    active: readonly VevaviDocumentNode[],
    first: NewVevaviNode,
    others: readonly VevaviDocumentNode[],
  ): VevaviChange[] {
    const { documents, createId } = this.#deps;
    // Both reads must come before the deletion below: the edges are the "before" side of the
    // comparison, and the relations are the pattern for every card.
    const edges = documents.listDocumentEdges(vevaviId);
    const relations = documents.listNodeRelations(vevaviId, first.id);
    const { groupId } = active.find(({ id }) => id === first.id)!;

    documents.deleteNodeRelations(vevaviId, first.id);
    documents.updateNodeDocument(vevaviId, first.id, first);
    for (const { id, kind, x, y, data } of others) documents.insertNode({ id, vevaviId, kind, x, y, data });
    const cardIds = [first, ...others].map(({ id }) => id);
    for (const id of cardIds) {
      for (const { source, target } of relations) {
        // The end that was the old node becomes the new card, and the other end stays. For a card
        // n, all→target becomes n→target and source→all becomes source→n.
        const relation = source === first.id ? { source: id, target } : { source, target: id };
        documents.insertEdgeIfMissing({ id: createId(), vevaviId, ...relation });
      }
    }
    // Empty when the node was in no group. The first card is left out of the regrouping, as its
    // row was updated and not inserted anew.
    const group = active.filter(({ id }) => id === groupId);
    const regroupedIds = groupByPlace(this.#deps, vevaviId, { nodes: group, cards: others });
    return [
      ...changedVevaviNodeUpserts(documents, vevaviId, [...cardIds, ...regroupedIds]),
      ...shownEdgeChanges(
        { nodes: active, edges },
        { nodes: [...active, ...others], edges: documents.listDocumentEdges(vevaviId) },
      ),
    ];
  }
}

/** What described the card of all assets does not describe this one. */
function itemData(data: VevaviNodeData, item: ArtifactItem): VevaviNodeData {
  // These fields are taken out only to keep them from the copy; whatever else the card had, such
  // as its prompt, goes to each new card.
  const { draft, width, height, resizeMode, previewUrl, localPath, ...kept } = data;
  // A missing eyebrow counts as ASSET. 'OUTPUT · IMAGES' becomes 'OUTPUT · IMAGE' for a single
  // image.
  const origin = data.eyebrow?.startsWith('OUTPUT') ? 'OUTPUT' : 'ASSET';
  return { ...kept, eyebrow: `${origin} · ${item.kind.toUpperCase()}`, title: item.name, items: [item] };
}
