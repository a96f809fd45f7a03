import type { AppSnapshot } from '../../../shared/contracts/application.js';
import { nextRenaming } from '../../app/replica/vevavi-renamings.js';
import { shownConversation } from '../context/shown-conversation.js';
import { hasGoneOnSince } from './take-back-orders.js';

/** Whether there is something to undo or redo on the open canvas. */
export function canStep(snapshot: AppSnapshot | undefined, direction: 'undo' | 'redo'): boolean {
  if (direction === 'redo' && hasGoneOnSince({ snapshot, conversation: shownConversation(snapshot) })) return false;
  const isAvailable = snapshot?.activeVevavi?.vevaviHistory[`${direction}Available`] ?? false;
  return isAvailable || nextRenaming(snapshot, direction) !== undefined;
}
