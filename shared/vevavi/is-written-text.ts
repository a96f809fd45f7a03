import type { NodeRevision } from '../contracts/vevavi.js';

/**
 * Whether a card holds a text that somebody has written on it, by its revisions, the newest first. Those without a kind are of
 * files that another program has changed: earlier versions recorded none for texts either.
 */
export function isWrittenText(revisions: readonly Pick<NodeRevision, 'contentKind'>[]): boolean {
  return revisions.find(({ contentKind }) => contentKind)?.contentKind === 'text';
}
