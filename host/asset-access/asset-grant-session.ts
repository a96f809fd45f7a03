import type { AssetAccessDescriptor } from '../../shared/contracts/assets.js';
import {
  type AssetAccessGrant,
  type AssetAccessGrantRegistry,
  type AssetGrantAudience,
  type AssetGrantPurpose,
  assetAccessTarget,
  assetTargetKey,
} from './asset-access-grant-registry.js';
import { assetGrantTerms, HeldAssetGrants } from './held-asset-grants.js';

export interface AssetGrantSessionState {
  sessionId?: string;
  generation: number;
}

export interface AssetGrantSessionDependencies {
  registry: AssetAccessGrantRegistry;
  /** Forgets the bytes of every preview. */
  clearPreviews(): void;
  getMainPageId(): number | undefined;
  now?(): number;
}

/** The session that the main window shows, and with it the one whose files its page may use. */
export class AssetGrantSession {
  readonly #dependencies: AssetGrantSessionDependencies;
  readonly #now: () => number;
  readonly #held: HeldAssetGrants;
  readonly #shownSessionIds = new Set<string>();
  #state: AssetGrantSessionState = { generation: 0 };

  constructor(dependencies: AssetGrantSessionDependencies) {
    this.#dependencies = dependencies;
    this.#now = dependencies.now ?? Date.now;
    this.#held = new HeldAssetGrants(dependencies.registry, this.#now);
  }

  /** Rises whenever all grants end, so that work which began before can tell. */
  get assetGrantGeneration(): number {
    return this.#state.generation;
  }

  get activeAssetGrantSessionId(): string | undefined {
    return this.#state.sessionId;
  }

  /** All that the window has shown. What the user did there may still be on its way. */
  get shownSessionIds(): ReadonlySet<string> {
    return this.#shownSessionIds;
  }

  rotateAssetGrantGeneration(sessionId: string): number {
    const { changed, ...next } = activateAssetGrantSession(this.#state, sessionId);
    this.#shownSessionIds.add(sessionId);
    if (changed) {
      this.resetAssetAccess();
      this.#state = next;
    }
    return next.generation;
  }

  deactivateAssetGrantSession(): void {
    if (this.#state.sessionId === undefined) return;
    this.resetAssetAccess();
    this.#state = { generation: this.#state.generation + 1 };
  }

  activeGrantAudience(): AssetGrantAudience {
    const { sessionId, generation } = this.#state;
    const pageId = this.#dependencies.getMainPageId();
    if (pageId === undefined || sessionId === undefined) {
      throw new Error('Asset capability has no active window or Session');
    }
    return { sessionId, pageId, generation };
  }

  /** False once another session has come or the grants have ended, for work that began with these. */
  isCurrent(sessionId: string, generation: number): boolean {
    return sessionId === this.#state.sessionId && generation === this.#state.generation;
  }

  /**
   * Grants a file to the page of the main window; nothing when there is none, or when the work that asks is out of
   * date.
   */
  issueAssetGrant(
    { sessionId, itemId, assetRef }: AssetAccessDescriptor,
    purpose: AssetGrantPurpose,
    generation: number,
  ): AssetAccessGrant | undefined {
    const { registry, getMainPageId } = this.#dependencies;
    const pageId = getMainPageId();
    if (pageId === undefined || !this.isCurrent(sessionId, generation)) return undefined;
    const target = assetAccessTarget(itemId, assetRef);
    const key = assetTargetKey(target);
    const held = this.#held.find(purpose, key);
    if (held) return held;
    const { lifetimeMs, maxUses } = assetGrantTerms[purpose];
    const expiresAt = this.#now() + lifetimeMs;
    const grant = registry.issue({ sessionId, pageId, generation, target, purpose, expiresAt, maxUses });
    this.#held.hold(key, grant);
    return grant;
  }

  resetAssetAccess(): void {
    this.#dependencies.registry.revokeAll();
    this.#forget();
  }

  revokeAssetWindow(pageId: number): void {
    this.#dependencies.registry.revokeWindow(pageId);
    this.#forget();
  }

  #forget(): void {
    this.#held.clear();
    this.#dependencies.clearPreviews();
  }
}

/** The state after this session has come to the front. */
export function activateAssetGrantSession(
  { sessionId: current, generation }: AssetGrantSessionState,
  sessionId: string,
): { sessionId: string; generation: number; changed: boolean } {
  if (!sessionId.trim()) throw new Error('Asset grant Session cannot be empty');
  const isCounted = Number.isSafeInteger(generation) && generation >= 0;
  if (sessionId === current && isCounted && generation >= 1) return { sessionId, generation, changed: false };
  const next = isCounted ? generation + 1 : 1;
  return { sessionId, generation: Number.isSafeInteger(next) ? next : 1, changed: true };
}
