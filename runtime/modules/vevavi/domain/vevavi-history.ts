import type { VevaviHistory, VevaviHistoryEntry } from '../../../../shared/contracts/vevavi.js';

/** What pages know of undo and redo, from the list of both stacks with its newest entry first. */
export function vevaviHistory(entries: readonly VevaviHistoryEntry[]): VevaviHistory {
  const lastChange = entries.find((entry) => entry.direction === 'undo')?.reason;
  return {
    undoAvailable: lastChange !== undefined,
    redoAvailable: entries.some((entry) => entry.direction === 'redo'),
    ...(lastChange !== undefined && { lastChange }),
    entries: [...entries],
  };
}
