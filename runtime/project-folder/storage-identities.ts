import { sha256Hex } from '../../platform/sha256-hex.js';
import type { SessionScope } from '../../shared/contracts/workspace.js';

/** Stands where an account's key could: conversations belong to this machine, whoever is signed in. */
export const localAccountKey = 'local';

/** What decides where the transcript of a conversation is kept. */
export interface SessionStorageIdentity {
  sessionId: string;
  projectId: string;
  vevaviId: string;
  scope: SessionScope;
  boundNodeId?: string;
}

/** The name of a folder for an id. Ids of restored projects come from outside and may hold anything. */
export function storageIdentitySegment(identity: string): string {
  const isSafe = /^[A-Za-z0-9._-]{1,160}$/.test(identity) && identity !== '.' && identity !== '..';
  return isSafe ? identity : `id-${sha256Hex(identity)}`;
}
