import type { VevaviViewport } from '../../../shared/contracts/vevavi.js';
import type { FlowControl } from '../context/projected-node.js';
import type { AgentWork } from './agent-work.js';
import { bringIntoView, fitCards, fitVevavi, isInView, isSomethingInView, zoomToSee } from './fit-cards.js';

/** Below this, texts can no longer be read. */
const readableZoom = 0.55;

/** A card that only reaches in from there does not tell where the others are. */
const emptyEdge = 120;

/**
 * Goes to what the agent makes and puts in order where that is out of sight, until the user looks elsewhere. It may have to
 * go back for that, but never comes closer than the user was.
 */
export class AgentWorkView {
  readonly #made = new Set<string>();
  /** How close the user was before the view had to go back for more and more cards. */
  #userZoom = 1;
  #left?: VevaviViewport;

  async show(flow: FlowControl, stage: HTMLElement, work: AgentWork): Promise<void> {
    const isEmpty = () => !isSomethingInView(flow, stage, flow.getViewport(), emptyEdge);
    if (!this.#isWhereItWasLeft(flow)) {
      if (this.#left && !isEmpty()) return;
      this.begin(flow);
    }
    const { added, rewritten, arranged, hasRemoved, hasStopped } = work;
    const isHidden = (id: string) => !isInView(flow, stage, id);
    // A single card that has moved may hang on the user's hand.
    const isTidied = arranged.length > 1 && arranged.some(isHidden);
    for (const id of [...added, ...(isTidied ? arranged : [])]) this.#made.add(id);
    for (const id of this.#made) if (!flow.getNode(id)) this.#made.delete(id);
    const made = [...this.#made];
    if (isTidied || (hasStopped && (made.some(isHidden) || this.#isFartherThanNeeded(flow, stage)))) {
      await fitCards(flow, made, this.#view, 'clear of tool bars');
    } else if (added.some(isHidden)) {
      const isReadable = zoomToSee(flow, stage, made) >= Math.min(readableZoom, this.#userZoom);
      const isAll = made.length === flow.getNodes().length;
      await bringIntoView(flow, stage, isReadable || isAll ? made : added, this.#view);
    } else if (rewritten.length > 0 && rewritten.every(isHidden)) {
      await bringIntoView(flow, stage, rewritten, this.#view);
    }
    if (hasRemoved && isEmpty()) await fitVevavi(flow, this.#view);
    this.#left = flow.getViewport();
  }

  /** The agent begins a task where the user is looking. */
  begin(flow: FlowControl): void {
    this.forget();
    this.#userZoom = flow.getZoom();
    this.#left = flow.getViewport();
  }

  forget(): void {
    this.#made.clear();
    this.#left = undefined;
  }

  /** What was made may take less room in the end than on the way. */
  #isFartherThanNeeded(flow: FlowControl, stage: HTMLElement): boolean {
    if (this.#made.size === 0) return false;
    const needed = Math.min(this.#userZoom, zoomToSee(flow, stage, [...this.#made]));
    return needed > flow.getZoom() * 1.2;
  }

  get #view() {
    return { minZoom: 0.05, maxZoom: this.#userZoom, duration: 240 };
  }

  #isWhereItWasLeft(flow: FlowControl): boolean {
    const { x, y, zoom } = flow.getViewport();
    return this.#left?.x === x && this.#left.y === y && this.#left.zoom === zoom;
  }
}
