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

/** Below this, texts can no longer be read. */
const readableZoom = 0.55;
/** Large enough to judge a picture. */
const fullSize = 1;
/** The view does not move for less: things are about as easy to read as before. */
const leastGrowth = 1.2;

/** Whatever one writes, draws or chooses in on the canvas is a form or a menu. */
const isAnythingOpen = (stage: HTMLElement) => stage.querySelector('form, [role="menu"]') !== null;

const nowhere: VevaviViewport = { x: Number.NaN, y: Number.NaN, zoom: Number.NaN };

/** Keeps in view what the agent makes and puts in order, until the user looks elsewhere or works on the canvas. */
export class AgentWorkView {
  /** The cards that were there when the agent began. */
  #others: string[] = [];
  #left?: VevaviViewport;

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
    if (isEmptied) await fitVevavi(flow, { ...wholeZoom, duration: 240 });
  }

  async #follow(flow: FlowControl, stage: HTMLElement, work: AgentWork): Promise<void> {
    const isHidden = (id: string) => cardsInView(flow, stage, [id]).length === 0;
    const go = async (results: string[], leastZoom = 0) => {
      const others = this.#others.filter((id) => !results.includes(id));
      const nodeIds = [...results, ...cardsInView(flow, stage, others)];
      // What the user sees stays in sight. Where that leaves no room for the results, a press leads to them.
      const isTooMuch = zoomToSee(flow, stage, nodeIds) < Math.min(readableZoom, flow.getZoom());
      if (isTooMuch && nodeIds.length > results.length) return;
      const zoom = Math.max(leastZoom, flow.getZoom());
      const growth = Math.min(zoom, zoomToSee(flow, stage, nodeIds)) / flow.getZoom();
      if (growth < leastGrowth && !nodeIds.some(isHidden)) return;
      await bringIntoView(flow, stage, nodeIds, { zoom, minZoom: nodeIds.length > 1 ? wholeZoom.minZoom : undefined });
    };
    const { arranged, rewritten } = work;
    const results = [...new Set([...work.added, ...work.filled])];
    const made = allCards(flow).filter((id) => !this.#others.includes(id));
    const isAlone = seenCards(flow, stage, this.#others).length === 0;
    // Who sees other cards keeps them there in their size.
    if (isAlone && made.length) await go(made, fullSize);
    else if (results.length) await go(results);
    // A single card that has moved may hang on the user's hand.
    else if (arranged.length > 1) await go(arranged, readableZoom);
    else if (rewritten.every(isHidden)) await go(rewritten);
  }

  /** The agent begins a task where the user is looking. Who only answers it may have their hand on the canvas again at once. */
  begin(flow: FlowControl, isNewTask: boolean): void {
    if (!isNewTask && this.#left) return;
    this.#others = allCards(flow);
    this.#left = flow.getViewport();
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
