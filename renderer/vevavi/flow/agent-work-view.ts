import type { VevaviViewport } from '../../../shared/contracts/vevavi.js';
import type { FlowControl } from '../context/projected-node.js';
import type { AgentWork } from './agent-work.js';
import { deepEqualIgnoringFunctions as isSame } from './deep-equal.js';
import {
  allCards,
  bringIntoView,
  cardsInView,
  fitCards,
  fitVevavi,
  isInView,
  isSomethingInView,
  zoomToSee,
} from './fit-cards.js';

const duration = 240;
const leastZoom = 0.05;
/** Below this, texts can no longer be read. */
const readableZoom = 0.55;
/** The view comes no closer from here on where it only has to go to a card. */
const keptZoom = 0.4;
/** The view does not go back further than this only to keep other cards in sight. */
const comfortableZoom = 0.7;
/** How large a picture is shown that has to be judged, in pixels of the screen, and below what size nobody can. */
const judgedSize = 240;
const tooSmallToJudge = 160;
/** The view comes no closer for that: the user would lose sight of all else. */
const closestResult = 1;

/** A card that only reaches in from there does not tell where the others are. */
const emptyEdge = 120;

/** Keeps in view what the agent makes and puts in order, until the user looks elsewhere or works on the canvas. */
export class AgentWorkView {
  readonly #made = new Set<string>();
  /** What the user was looking at before. */
  #beside: string[] = [];
  /** How close the user was before the view had to go back for more and more cards. */
  #firstZoom = 1;
  #left?: VevaviViewport;
  /** Whether the view is as far as it is because all of the work had to fit in. */
  #hasGoneBack = false;
  #hasShownResult = false;

  async show(flow: FlowControl, stage: HTMLElement, work: AgentWork): Promise<void> {
    if (!this.#left) this.begin(flow, stage, false);
    if (this.#isWhereItWasLeft(flow)) {
      for (const id of work.added) this.#made.add(id);
      for (const id of this.#made) if (!flow.getNode(id)) this.#made.delete(id);
      const zoomBefore = flow.getZoom();
      await this.#follow(flow, stage, work);
      this.#hasGoneBack ||= flow.getZoom() < zoomBefore;
      this.#left = flow.getViewport();
    }
    const isEmptied = work.hasRemoved && !isSomethingInView(flow, stage, flow.getViewport(), emptyEdge);
    if (isEmptied) await fitVevavi(flow, this.#view);
  }

  async #follow(flow: FlowControl, stage: HTMLElement, work: AgentWork): Promise<void> {
    const { filled, arranged, hasStopped } = work;
    const isSeen = (nodeIds: Iterable<string>) => [...nodeIds].every((id) => isInView(flow, stage, id));
    // A single card that has moved may hang on the user's hand.
    const isTidied =
      arranged.length > 1 &&
      (arranged.filter((id) => this.#made.has(id)).length > 1 || flow.getZoom() < readableZoom || !isSeen(arranged));
    if (isTidied) for (const id of arranged) this.#made.add(id);
    const isFirstResult = !this.#hasShownResult && filled.length > 0;
    if (isFirstResult) this.#hasShownResult = true;
    const isTooSmall = sizeOf(flow, filled) * flow.getZoom() < tooSmallToJudge && flow.getZoom() < closestResult;
    if (isFirstResult && isTooSmall) await this.#showResult(flow, stage, filled);
    else if (isTidied || (hasStopped && this.#isFartherThanNeeded(flow, stage))) {
      await this.#fit(flow, this.#work(flow, stage));
    } else if (hasStopped && !isSeen(this.#made)) await this.#goTo(flow, stage, this.#work(flow, stage));
    else await this.#showNew(flow, stage, work);
  }

  /** Shows new cards and new words where none of them can be seen. */
  async #showNew(flow: FlowControl, stage: HTMLElement, { added, rewritten }: AgentWork): Promise<void> {
    const work = this.#work(flow, stage);
    const isHidden = (id: string) => !isInView(flow, stage, id);
    const isAll = this.#beside.length === 0 && this.#made.size === flow.getNodes().length;
    if (added.length > 0 && isAll) await this.#fit(flow, work);
    else if (added.some(isHidden)) {
      const isReadable = zoomToSee(flow, stage, work) >= readableZoom;
      await this.#goTo(flow, stage, isReadable ? work : added);
    } else if (rewritten.length > 0 && rewritten.every(isHidden)) await this.#goTo(flow, stage, rewritten);
  }

  /** Goes close enough to judge it; with all that belongs to the work, if that is possible. */
  async #showResult(flow: FlowControl, stage: HTMLElement, filled: string[]): Promise<void> {
    const size = sizeOf(flow, filled);
    const all = [...new Set([...this.#made, ...filled])];
    const shown = zoomToSee(flow, stage, all) * size < tooSmallToJudge ? filled.slice(0, 1) : all;
    this.#firstZoom = Math.max(this.#firstZoom, Math.min(closestResult, judgedSize / size));
    const zoom = Math.min(this.#firstZoom, zoomToSee(flow, stage, shown));
    await bringIntoView(flow, stage, shown, { ...this.#view, zoom });
  }

  /** What was made may take less room in the end than on the way. */
  #isFartherThanNeeded(flow: FlowControl, stage: HTMLElement): boolean {
    if (!this.#hasGoneBack || this.#made.size === 0) return false;
    const needed = Math.min(this.#firstZoom, zoomToSee(flow, stage, this.#work(flow, stage)));
    return needed > flow.getZoom() * 1.2;
  }

  /** The agent begins a task where the user is looking, or goes on there after an answer. */
  begin(flow: FlowControl, stage: HTMLElement, isNewTask: boolean): void {
    if (!isNewTask && this.#isWhereItWasLeft(flow)) return;
    if (isNewTask) this.#hasShownResult = false;
    this.forget();
    this.#firstZoom = Math.max(readableZoom, flow.getZoom());
    this.#beside = cardsInView(flow, stage, allCards(flow));
    this.#left = flow.getViewport();
  }

  /** What the agent has made; with what the user was looking at, as long as all of it can be read well. */
  #work(flow: FlowControl, stage: HTMLElement): string[] {
    const made = [...this.#made];
    const all = [...this.#beside.filter((id) => flow.getNode(id)), ...made];
    return zoomToSee(flow, stage, all) >= comfortableZoom ? all : made;
  }

  /** Nothing moves under the hand of somebody who drags or writes, until the agent begins again. */
  leave(): void {
    this.#left = { x: Number.NaN, y: Number.NaN, zoom: Number.NaN };
  }

  forget(): void {
    this.#made.clear();
    this.#left = undefined;
    this.#hasGoneBack = false;
  }

  async #fit(flow: FlowControl, nodeIds: string[]): Promise<void> {
    if (nodeIds.length > 0) await fitCards(flow, nodeIds, this.#view);
  }

  /** Goes to the cards, and closer to them from far away. */
  async #goTo(flow: FlowControl, stage: HTMLElement, nodeIds: string[]): Promise<void> {
    const zoom = flow.getZoom() < keptZoom ? readableZoom : flow.getZoom();
    await bringIntoView(flow, stage, nodeIds, { ...this.#view, zoom });
  }

  get #view() {
    return { minZoom: leastZoom, maxZoom: this.#firstZoom, duration };
  }

  #isWhereItWasLeft(flow: FlowControl): boolean {
    return isSame(this.#left, flow.getViewport());
  }
}

/** The longer side of the first. */
function sizeOf(flow: FlowControl, [nodeId]: readonly string[]): number {
  const { width, height } = flow.getNodesBounds(nodeId === undefined ? [] : [nodeId]);
  return Math.max(width, height);
}
