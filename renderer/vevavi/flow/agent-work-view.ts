import type { VevaviViewport } from '../../../shared/contracts/vevavi.js';
import type { FlowControl } from '../context/projected-node.js';
import type { AgentWork } from './agent-work.js';
import { deepEqualIgnoringFunctions as isSame } from './deep-equal.js';
import {
  allCards,
  bringIntoView,
  cardsInView,
  fitVevavi,
  isSomethingInView,
  seenCards,
  wholeZoom,
  zoomToSee,
} from './fit-cards.js';

/** The view that went back for the agent does not come closer again for less: things are about as easy to read as before. */
const leastGrowth = 1.2;

/** Whatever one writes, draws or chooses in on the canvas is a form or a menu. */
const isAnythingOpen = (stage: HTMLElement) => stage.querySelector('form, [role="menu"]') !== null;

const nowhere: VevaviViewport = { x: Number.NaN, y: Number.NaN, zoom: Number.NaN };

/** Shows what the agent makes to whoever sees nothing else, until they look elsewhere or work on the canvas. */
export class AgentWorkView {
  /** The cards that were there when the agent began. */
  #others: string[] = [];
  #left?: VevaviViewport;
  /** How close the user was when the agent began. The view never comes closer by itself. */
  #chosenZoom = 1;

  async show(flow: FlowControl, stage: HTMLElement, work: AgentWork): Promise<void> {
    if (!this.#left) this.begin(flow, false);
    this.#others = this.#others.filter((id) => flow.getNode(id) && !work.added.includes(id));
    if (this.#isWhereItWasLeft(flow) && !isAnythingOpen(stage)) {
      const left = this.#left;
      await this.#follow(flow, stage, work);
      // The user may have taken hold of something meanwhile.
      if (this.#left === left) this.#left = flow.getViewport();
    }
    const isEmptied = work.hasRemoved && !isSomethingInView(flow, stage);
    const maxZoom = Math.min(wholeZoom.maxZoom, flow.getZoom());
    if (isEmptied) await fitVevavi(flow, stage, { ...wholeZoom, maxZoom, duration: 240 });
  }

  async #follow(flow: FlowControl, stage: HTMLElement, work: AgentWork): Promise<void> {
    // Who sees other cards may have their hand on them at any moment. A press in the conversation leads to what is out of sight.
    if (seenCards(flow, stage, this.#others).length > 0) {
      // Cards that were there do not leave the user's sight without a word.
      const isGone = work.arranged.length > 1 && seenCards(flow, stage, work.arranged).length === 0;
      if (isGone) await bringIntoView(flow, stage, work.arranged);
      return;
    }
    const made = allCards(flow).filter((id) => !this.#others.includes(id));
    const nodeIds = made.length > 0 ? made : [...new Set([...work.filled, ...work.arranged, ...work.rewritten])];
    if (nodeIds.length === 0) return;
    const growth = Math.min(this.#chosenZoom, zoomToSee(flow, stage, nodeIds)) / flow.getZoom();
    if (growth < leastGrowth && cardsInView(flow, stage, nodeIds).length === nodeIds.length) return;
    await bringIntoView(flow, stage, nodeIds, { zoom: this.#chosenZoom });
  }

  /** The agent begins a task where the user is looking. Who only answers it may have their hand on the canvas again at once. */
  begin(flow: FlowControl, isNewTask: boolean): void {
    if (!isNewTask && this.#left) return;
    this.#others = allCards(flow);
    this.#left = flow.getViewport();
    this.#chosenZoom = this.#left.zoom;
  }

  /** Nothing moves under the hand of somebody who is at work, until the agent begins a new task. */
  leave(): void {
    this.#left = nowhere;
  }

  get mayFollow(): boolean {
    return this.#left !== undefined && this.#left !== nowhere;
  }

  forget(): void {
    this.#left = undefined;
  }

  #isWhereItWasLeft(flow: FlowControl): boolean {
    return isSame(this.#left, flow.getViewport());
  }
}
