/*
 * Checks that the page offers undo and redo, and goes through the history by one step or to a
 * chosen checkpoint. Undo and redo are plain button clicks. A restore first works out a revision
 * id from the environment and the application snapshot, then clicks the entry with that id in the
 * history menu. Bad settings are rejected at once, while whatever waits for the page is retried.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { AppSnapshot } from '../../shared/contracts/application.js';
import { type DrivenPage, patiently } from './driven-page.js';

export async function checkHistoryControls(page: DrivenPage): Promise<void> {
  await patiently(async () => {
    const found = await Promise.all(['undo', 'redo'].map((action) => page.has(tool(action))));
    if (!found.every(Boolean)) throw new Error('Diagnostics could not find the Vevavi history controls');
  });
}

export async function goThroughHistory(
  page: DrivenPage,
  action: string,
  { environment, readSnapshot }: { environment: NodeJS.ProcessEnv; readSnapshot(): Promise<AppSnapshot> },
): Promise<void> {
  if (action === 'restore') await restoreCheckpoint(page, environment, readSnapshot);
  else if (action === 'undo' || action === 'redo') {
    await patiently(async () => {
      const click = await page.click(tool(action));
      // A disabled button is retried like a missing one, so undoing fails once the time is up if
      // there is nothing to undo.
      if (click !== 'clicked') throw new Error(`Vevavi history diagnostics could not ${action}: ${click}`);
    });
  } else throw new Error(`Unknown Vevavi history diagnostic action: ${action}`);
  await pause(750);
}

const tool = (action: string) => `[data-diagnostic-action="${action}"]`;

async function restoreCheckpoint(
  page: DrivenPage,
  environment: NodeJS.ProcessEnv,
  readSnapshot: () => Promise<AppSnapshot>,
): Promise<void> {
  // `||` rather than `??` lets a variable that is set but empty fall back to the default too.
  const direction = environment.AMBREL_HISTORY_DIRECTION || 'undo';
  const index = environment.AMBREL_HISTORY_ENTRY_INDEX || '0';
  if (direction !== 'undo' && direction !== 'redo') {
    throw new Error(`Unknown Vevavi history direction: ${direction}`);
  }
  if (!/^\d+$/.test(index)) throw new Error(`Vevavi history entry index is invalid: ${index}`);
  const { activeSession, activeVevavi } = await readSnapshot();
  if (!activeSession || !activeVevavi) {
    throw new Error('Vevavi history diagnostics require an active Vevavi and Session');
  }
  // The index counts within one direction only: in a list of undo, redo, undo, index 1 for 'undo'
  // means the third entry.
  const entries = activeVevavi.vevaviHistory.entries.filter((entry) => entry.direction === direction);
  // A given revision id wins over the index and is not looked up in the entries, so an unknown one
  // fails only at the click below. An index past the end gives undefined and is reported here.
  const revisionId = environment.AMBREL_HISTORY_REVISION_ID || entries[Number(index)]?.id;
  if (!revisionId) throw new Error(`Vevavi has no restorable ${direction} history entry #${index}`);

  await patiently(async () => {
    // The list of steps opens as a menu of the button that goes over one of them.
    await page.run((selector) => {
      // The menu may still be open from the attempt before, and is then left as it is.
      const isOpen = document.querySelector('.history-entry');
      if (!isOpen) document.querySelector(selector)?.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true }));
    }, tool(direction));
    const click = await page.click(`.history-entry[data-revision-id="${revisionId}"]`);
    if (click !== 'clicked') {
      throw new Error(`Diagnostics could not find the Vevavi history checkpoint: ${revisionId}`);
    }
  });
}
