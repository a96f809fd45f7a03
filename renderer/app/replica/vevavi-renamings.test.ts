/*
 * Plays undo and redo on a small workspace of plain objects, where renamings and changes on the
 * canvas must come back in the order they were made. The renamings stay in the list of the module
 * under test; the other changes stand in `entries`, newest first. A step asks for a renaming first
 * and falls back on the entries when none is due. The phases build on each other, as titles and
 * remembered renamings carry over.
 */
import { expect, test, vi } from 'vitest';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { VevaviHistoryEntry } from '../../../shared/contracts/vevavi.js';
import { endOfMoved, madeAt } from '../../../shared/vevavi/history-entries.js';
import { nextPageStep, takePageStep } from './page-steps.js';
import { renameVevavi } from './vevavi-renamings.js';
import type { InvokeCommand, WorkspaceReplica } from './workspace-state.js';

test('undo and redo take back renamings in turn with the other changes of the open canvas, where they were made', async () => {
  const canvases = ['a', 'b', 'c'].map((id) => ({ id, title: id }));
  let entries: Pick<VevaviHistoryEntry, 'id' | 'direction' | 'createdAt'>[] = [];
  const runs: { status: string; createdAt: string }[] = [];
  const snapshot = { canvases, activeVevavi: { id: 'b', vevaviHistory: { entries } }, activeSession: { runs } };
  const invoke = async (command: Parameters<InvokeCommand>[0]) => {
    // No answer means that the command failed, so the title 'refused' plays a renaming the host
    // turns down.
    if (command.type !== 'vevavi.rename' || command.title === 'refused') return undefined;
    canvases.find(({ id }) => id === command.vevaviId)!.title = command.title;
    return {};
  };
  const isOffered = (direction: 'undo' | 'redo') =>
    nextPageStep(snapshot as unknown as AppSnapshot, direction) !== undefined;
  const replica = { getState: () => ({ snapshot }), invoke } as unknown as WorkspaceReplica;
  const titles = () => canvases.map(({ title }) => title).join(' ');
  const open = (id: string, its: typeof entries) => {
    entries = its;
    snapshot.activeVevavi = { id, vevaviHistory: { entries } };
  };
  const change = (direction: 'undo' | 'redo', moved?: (typeof entries)[number]) => {
    // The clock is faked and stands still: without this tick, two actions could share one time and
    // have no order.
    vi.advanceTimersByTime(1);
    // An entry that moves between undo and redo takes the `madeAt` of the one before along in its
    // id, as a renaming does in its own field.
    const id = `change${moved ? endOfMoved(madeAt(moved)) : ''}`;
    open(snapshot.activeVevavi.id, [{ id, direction, createdAt: new Date().toISOString() }, ...entries]);
  };
  /** Answers what the step has taken back. */
  const step = async (direction: 'undo' | 'redo') => {
    vi.advanceTimersByTime(1);
    const wasOffered = isOffered(direction);
    const isTaken = (await takePageStep(replica, direction)) !== undefined;
    expect(wasOffered).toBe(isTaken);
    if (isTaken) return titles();
    const taken = entries.find((entry) => entry.direction === direction);
    open(
      snapshot.activeVevavi.id,
      entries.filter((entry) => entry !== taken),
    );
    if (taken) change(direction === 'undo' ? 'redo' : 'undo', taken);
    return taken ? 'change' : 'nothing';
  };
  vi.useFakeTimers();

  await renameVevavi(replica, { vevaviId: 'a', to: 'Poster' });
  expect([await step('undo'), await step('redo')]).toEqual(['a b c', 'Poster b c']);
  vi.advanceTimersByTime(1);
  runs.push({ status: 'running', createdAt: new Date().toISOString() });
  // The run began after the renaming and is still going, so undo is held back until it waits for
  // approval or ends.
  expect(isOffered('undo')).toBe(false);
  Object.assign(runs[0]!, { status: 'waiting_approval', approval: { id: 'question' }, steps: [] });
  expect(isOffered('undo')).toBe(true);
  runs[0]!.status = 'cancelled';
  expect(isOffered('undo')).toBe(true);
  open('c', []);
  // The renaming concerns a and was made while b was open, so c has no part in it.
  expect(await step('undo')).toBe('nothing');
  open('a', []);
  change('undo');
  vi.advanceTimersByTime(1);
  await renameVevavi(replica, { vevaviId: 'a', to: 'Film' });
  await renameVevavi(replica, { vevaviId: 'a', to: 'refused' });
  change('undo');
  for (let time = 0; time < 3; time += 1) {
    // Newest first: the change after Film, then Film back to Poster, then the change before it.
    // Further rounds show that moving back and forth keeps this order.
    expect([await step('undo'), await step('undo'), await step('undo')]).toEqual(['change', 'Poster b c', 'change']);
    expect([await step('redo'), await step('redo'), await step('redo')]).toEqual(['change', 'Film b c', 'change']);
  }
  // After a new change there is nothing to redo, also once that is undone.
  expect([await step('undo'), await step('undo')]).toEqual(['change', 'Poster b c']);
  // The new change clears the redo entries here, while the renaming to Film is still remembered
  // and must not be offered.
  entries = entries.filter(({ direction }) => direction === 'undo');
  change('undo');
  expect([await step('redo'), await step('undo'), await step('redo'), await step('redo')]).toEqual([
    'nothing',
    'change',
    'change',
    'nothing',
  ]);
  // The first of these changes can't be taken back any more, so neither can the name before it.
  open('a', []);
  await renameVevavi(replica, { vevaviId: 'a', to: 'Book' });
  for (let time = 0; time < 31; time += 1) change('undo');
  // The oldest entry stands last, so 30 of the 31 changes are left.
  entries.pop();
  for (let time = 0; time < 30; time += 1) expect(await step('undo')).toBe('change');
  expect(await step('undo')).toBe('nothing');
  open('a', []);
  change('undo');
  expect([await step('undo'), await step('undo')]).toEqual(['change', 'nothing']);
  vi.useRealTimers();
});
