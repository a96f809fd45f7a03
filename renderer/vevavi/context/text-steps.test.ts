/*
 * Feeds small hand-made canvases to the step functions and passes the steps that one call returns
 * on to the next, as nothing is changed in place. A text step is offered only while the newest
 * undoable change is the one noted in its `after` and the card still shows the expected version.
 * The cases follow that match through saves, undo and redo.
 */
import { expect, test } from 'vitest';
import type { VevaviHistoryEntry, VevaviNode } from '../../../shared/contracts/vevavi.js';
import { nextTextStep, noTextSteps, withCanvasStep, withTextStep, withWrittenText } from './text-steps.js';

/** A canvas with one card, that has had these versions, and these changes to undo. Both the newest first. */
function canvas(versions: string[], changes: string[], current = versions[0]) {
  // An id that begins with `lost` stands for a version whose content is gone, which no step may go
  // back to.
  const revisions = versions.map((id) => ({ id, availability: id.startsWith('lost') ? 'metadata_only' : 'workspace' }));
  // With no versions and no `current`, the card gets no `file` at all, which is how a card without
  // text looks.
  const node = { id: 'card', ...(current && { file: { currentRevisionId: current, revisions } }) };
  const entries = changes.map((id) => ({ id, direction: 'undo' }) as VevaviHistoryEntry);
  return {
    nodes: [node as unknown as VevaviNode],
    vevaviHistory: { undoAvailable: changes.length > 0, redoAvailable: false, entries },
  };
}

test('a saved text is the next step until the canvas has changed, and again when that was undone', () => {
  const [before, written] = [canvas(['v1'], ['made']), canvas(['v2', 'v1'], ['made'])];
  const steps = withWrittenText(noTextSteps, 'card', before, written);
  expect(nextTextStep(steps, 'undo', written)).toMatchObject({ from: 'v1', to: 'v2' });
  const moved = canvas(['v2', 'v1'], ['moved', 'made']);
  expect(nextTextStep(steps, 'undo', moved)).toBeUndefined();
  expect(nextTextStep(withCanvasStep(steps, 'undo', moved, written), 'undo', written)).toBeDefined();
  // The agent has written there since.
  expect(nextTextStep(steps, 'undo', canvas(['v3', 'v2', 'v1'], ['made']))).toBeUndefined();
});

test('texts and changes of the canvas come back in their order', () => {
  const after = (changes: string[], current: string) => canvas(['v2', 'v1'], changes, current);
  let steps = withWrittenText(noTextSteps, 'card', canvas(['v1'], ['moved', 'made']), after(['moved', 'made'], 'v2'));
  const undone = after(['moved', 'made'], 'v1');
  steps = withTextStep(steps, 'undo', nextTextStep(steps, 'undo', after(['moved', 'made'], 'v2'))!);
  // Undoing `moved` puts it into `undoneChanges`, while the undone text step still has `after:
  // 'moved'`. With `made` now the newest, that step has to wait.
  steps = withCanvasStep(steps, 'undo', undone, after(['made'], 'v1'));
  expect(nextTextStep(steps, 'redo', after(['made'], 'v1'))).toBeUndefined();
  // A change that is made again has another id.
  const redone = after(['moved again', 'made'], 'v1');
  // Redo takes `moved` off `undoneChanges` and sets the step's `after` to `moved again`; otherwise
  // the text could not be redone.
  steps = withCanvasStep(steps, 'redo', after(['made'], 'v1'), redone);
  expect(nextTextStep(steps, 'redo', redone)).toMatchObject({ to: 'v2' });
});

test.each([
  ['replaced what another program had written', canvas(['v1'], []), canvas(['v3', 'v2', 'v1'], []), 'v2'],
  ['followed a text that nobody has kept', canvas(['lost'], []), canvas(['v2', 'lost'], []), undefined],
  ['was the first', canvas([], ['made']), canvas(['v1'], ['made']), undefined],
])('a text that %s goes back to %s', (_what, before, now, from) => {
  // A step has to come back even where `from` is undefined: no step at all would fail the match.
  expect(nextTextStep(withWrittenText(noTextSteps, 'card', before, now), 'undo', now)).toMatchObject({ from });
});

test('the first text of a new card goes with the card, and no step is kept where the runtime has one', () => {
  const begun = { ...noTextSteps, begun: { nodeId: 'card', by: 'made' } };
  expect(withWrittenText(begun, 'card', canvas([], ['made']), canvas(['v1'], ['made'])).done).toEqual([]);
  // The newest change went from none to `written`, so the runtime undoes this text itself.
  expect(withWrittenText(noTextSteps, 'card', canvas(['v1'], []), canvas(['v2', 'v1'], ['written'])).done).toEqual([]);
});
