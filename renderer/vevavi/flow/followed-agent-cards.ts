import type { Point } from '../../../shared/contracts/foundation.js';
import type { VevaviNode, VevaviViewport } from '../../../shared/contracts/vevavi.js';
import type { FlowControl } from '../context/projected-node.js';
import { fitCards, isInView } from './fit-cards.js';

const leastZoom = 0.05;
const duration = 240;

/** The cards that the agent has added lately. The view stays with them until the user moves it. */
export class FollowedAgentCards {
  readonly #places = new Map<string, Point>();
  /** How close the user was before the view had to go back for more and more cards. */
  #firstZoom = 1;
  #left?: VevaviViewport;

  /** Whether the agent has put its cards in order: a single one that has moved may hang on the user's hand. */
  haveBeenArranged(nodes: readonly VevaviNode[]): boolean {
    const moved = nodes.filter(({ id, position }) => {
      const before = this.#places.get(id);
      return before && (before.x !== position.x || before.y !== position.y);
    });
    for (const { id, position } of moved) this.#places.set(id, position);
    return moved.length > 1;
  }

  async showAdded(flow: FlowControl, stage: HTMLElement, added: readonly VevaviNode[]): Promise<void> {
    if (!this.#isWhereItWasLeft(flow)) {
      this.forget();
      this.#firstZoom = flow.getZoom();
    }
    for (const { id, position } of added) this.#places.set(id, position);
    const nodeIds = added.map(({ id }) => id);
    if (!nodeIds.every((id) => isInView(flow, stage, id))) {
      await fitCards(flow, nodeIds, { minZoom: leastZoom, maxZoom: flow.getZoom(), duration });
    }
    this.#left = flow.getViewport();
  }

  async showArranged(flow: FlowControl): Promise<void> {
    if (!this.#isWhereItWasLeft(flow)) return;
    await fitCards(flow, [...this.#places.keys()], { minZoom: leastZoom, maxZoom: this.#firstZoom, duration });
    this.#left = flow.getViewport();
  }

  forget(): void {
    this.#places.clear();
    this.#left = undefined;
  }

  #isWhereItWasLeft(flow: FlowControl): boolean {
    const { x, y, zoom } = flow.getViewport();
    return this.#left?.x === x && this.#left.y === y && this.#left.zoom === zoom;
  }
}
