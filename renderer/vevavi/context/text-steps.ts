import type { ActiveVevavi } from '../../../shared/contracts/vevavi.js';

type Direction = 'undo' | 'redo';
type Canvas = Pick<ActiveVevavi, 'nodes' | 'vevaviHistory'>;

/**
 * A text that was saved on a card in this window. The runtime has no step of undo for it, because the card keeps every
 * version; but whoever undoes right after writing means the text, not the change of the canvas that came before it.
 */
export interface TextStep {
  nodeId: string;
  /** The version of the card's text before. Without one there was nothing to go back to. */
  from?: string;
  to: string;
  /** The newest change of the canvas at that time, which undo takes back after this step. */
  after?: string;
}

export interface TextSteps {
  /** The newest last, like all of these. */
  done: readonly TextStep[];
  undone: readonly TextStep[];
  /** Changes of the canvas that were undone. Redo gives them other ids. */
  undoneChanges: readonly string[];
  /** A card without a text goes together with the first one that it gets. */
  begun?: { nodeId: string; by?: string };
}

export const noTextSteps: TextSteps = { done: [], undone: [], undoneChanges: [] };

const mostSteps = 30;
const withLast = <Value>(list: readonly Value[], value: Value) => [...list.slice(1 - mostSteps), value];

/** What the next undo of the canvas takes back. */
export function newestChange({ vevaviHistory }: Pick<Canvas, 'vevaviHistory'>): string | undefined {
  return vevaviHistory.entries.find(({ direction }) => direction === 'undo')?.id;
}

/** The steps after a save that found the canvas as `before` and left it as `now`. */
export function withWrittenText(steps: TextSteps, nodeId: string, before: Canvas, now: Canvas): TextSteps {
  const fileIn = ({ nodes }: Canvas) => nodes.find(({ id }) => id === nodeId)?.file;
  const { currentRevisionId: to, revisions = [] } = fileIn(now) ?? {};
  const earlier = fileIn(before);
  const after = newestChange(now);
  // The same text again, or one that the runtime takes back by itself.
  if (!to || to === earlier?.currentRevisionId || after !== newestChange(before)) return steps;
  if (!earlier && steps.begun?.nodeId === nodeId && steps.begun.by === after) return steps;
  const known = new Set(earlier?.revisions.map(({ id }) => id));
  // Another program's text that was replaced with it has become a version only now.
  const replaced = revisions.find(({ id }) => id !== to && !known.has(id))?.id ?? earlier?.currentRevisionId;
  const isThere = revisions.some(({ id, availability }) => id === replaced && availability !== 'metadata_only');
  return {
    ...steps,
    done: withLast(steps.done, { nodeId, from: isThere ? replaced : undefined, to, after }),
    undone: [],
  };
}

/** The text that the next step in this direction puts back, if that is the last thing that was done. */
export function nextTextStep(steps: TextSteps, direction: Direction, canvas: Canvas): TextStep | undefined {
  const newest = newestChange(canvas);
  const step = (direction === 'undo' ? steps.done : steps.undone).findLast(({ after }) => after === newest);
  if (!step) return undefined;
  const file = canvas.nodes.find(({ id }) => id === step.nodeId)?.file;
  return file?.currentRevisionId === (direction === 'undo' ? step.to : step.from) ? step : undefined;
}

export function withTextStep(steps: TextSteps, direction: Direction, step: TextStep): TextSteps {
  const done = steps.done.filter((other) => other !== step);
  const undone = steps.undone.filter((other) => other !== step);
  if (direction === 'redo') return { ...steps, done: withLast(done, step), undone };
  return { ...steps, done, undone: step.from ? withLast(undone, step) : undone };
}

/** The steps after one of the canvas itself. */
export function withCanvasStep(steps: TextSteps, direction: Direction, before: Canvas, now: Canvas): TextSteps {
  const [earlier, newest] = [newestChange(before), newestChange(now)];
  if (earlier === newest) return steps;
  if (direction === 'undo') {
    return earlier ? { ...steps, undoneChanges: withLast(steps.undoneChanges, earlier) } : steps;
  }
  const redone = steps.undoneChanges.at(-1);
  const undone = steps.undone.map((step) => (redone && step.after === redone ? { ...step, after: newest } : step));
  return { ...steps, undone, undoneChanges: steps.undoneChanges.slice(0, -1) };
}

/** Whether there is anything to undo or redo, on the canvas or in a text. */
export function availableSteps(canvas: Canvas, steps: TextSteps): { undoAvailable: boolean; redoAvailable: boolean } {
  const { undoAvailable, redoAvailable } = canvas.vevaviHistory;
  return {
    undoAvailable: undoAvailable || nextTextStep(steps, 'undo', canvas) !== undefined,
    redoAvailable: redoAvailable || nextTextStep(steps, 'redo', canvas) !== undefined,
  };
}
