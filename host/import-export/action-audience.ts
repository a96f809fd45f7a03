import type { AssetGrantAudience } from '../asset-access/asset-access-grant-registry.js';
import type { AssetGrantSession } from '../asset-access/asset-grant-session.js';
import { ActionRefusal } from './action-refusal.js';

/**
 * The page for which a file comes in or goes out. What takes time must end for the same session and window as it began.
 */
export interface ActionAudience extends AssetGrantAudience {
  assertUnchanged(refusal: string): void;
}

export function takeActionAudience(grants: AssetGrantSession): ActionAudience {
  const audience = grants.activeGrantAudience();
  const { sessionId, generation, pageId } = audience;
  return {
    ...audience,
    assertUnchanged(refusal) {
      if (grants.isCurrent(sessionId, generation) && grants.activeGrantAudience().pageId === pageId) return;
      throw new ActionRefusal('session_changed_meanwhile', refusal);
    },
  };
}

export function takeSessionAudience(grants: AssetGrantSession, sessionId: unknown): ActionAudience {
  const audience = takeActionAudience(grants);
  if (audience.sessionId !== sessionId) throw new Error('Requested Session is not the active Session');
  return audience;
}
