/*
 * Steps of the page come first and suffice alone. Redo is then refused once the user has gone on
 * since; otherwise the history of the active canvas decides, and without one the answer is no.
 */
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import { nextPageStep } from '../../app/replica/page-steps.js';
import { shownConversation } from '../context/shown-conversation.js';
import { hasGoneOnSince } from './take-back-orders.js';

/** Whether there is something to undo or redo on the open canvas. */
export function canStep(snapshot: AppSnapshot | undefined, direction: 'undo' | 'redo'): boolean {
  if (nextPageStep(snapshot, direction)) return true;
  if (direction === 'redo' && hasGoneOnSince({ snapshot, conversation: shownConversation(snapshot) })) return false;
  return snapshot?.activeVevavi?.vevaviHistory[`${direction}Available`] ?? false;
}
