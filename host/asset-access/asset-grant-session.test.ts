/*
 * Tests how the session in front decides which grants exist, using a real registry and a clock set
 * by hand. Coming to the front raises the generation, and work that carries an older one gets no
 * grant. Within one generation the same file keeps its token until that is due for renewal, or
 * until the window is revoked.
 */
import { expect, test, vi } from 'vitest';
import type { AssetAccessDescriptor } from '../../shared/contracts/assets.js';
import { AssetAccessGrantRegistry } from './asset-access-grant-registry.js';
import { AssetGrantSession, activateAssetGrantSession } from './asset-grant-session.js';

const hour = 60 * 60 * 1000;
const descriptor = {
  sessionId: 'session',
  itemId: 'item',
  assetRef: { assetId: 'asset', versionId: 'version', shape: 'file' },
} as AssetAccessDescriptor;

/**
 * Registry and session share one clock, so they agree on what has expired. The page id sits in a
 * mutable object so that a test can swap or close the window midway.
 */
function openSession() {
  const clock = { now: 0 };
  const now = () => clock.now;
  const registry = new AssetAccessGrantRegistry(now);
  const clearPreviews = vi.fn();
  const window: { pageId?: number } = { pageId: 1 };
  const grants = new AssetGrantSession({ registry, clearPreviews, getMainPageId: () => window.pageId, now });
  const issue = (purpose: 'preview' | 'export' = 'preview', generation = grants.assetGrantGeneration) =>
    grants.issueAssetGrant(descriptor, purpose, generation);
  return { clock, registry, clearPreviews, window, grants, issue };
}

test('the generation rises when another session comes to the front', () => {
  const state = { sessionId: 'a', generation: 3 };
  expect(activateAssetGrantSession(state, 'a')).toEqual({ ...state, changed: false });
  expect(activateAssetGrantSession(state, 'b')).toEqual({ sessionId: 'b', generation: 4, changed: true });
  // Generation 0 means nothing was activated yet, so even the same session id counts as a change.
  expect(activateAssetGrantSession({ sessionId: 'a', generation: 0 }, 'a')).toMatchObject({
    generation: 1,
    changed: true,
  });
  // NaN is no usable count, and the largest safe integer plus one is no longer safe, so both start
  // again at 1.
  for (const generation of [Number.NaN, Number.MAX_SAFE_INTEGER]) {
    expect(activateAssetGrantSession({ generation }, 'a').generation).toBe(1);
  }
  expect(() => activateAssetGrantSession(state, ' ')).toThrow('Asset grant Session cannot be empty');
});

test('another session ends all grants and forgets all previews', () => {
  const { registry, clearPreviews, grants, issue } = openSession();
  expect(() => grants.activeGrantAudience()).toThrow('Asset capability has no active window or Session');
  expect(issue()).toBeUndefined();

  const generation = grants.rotateAssetGrantGeneration('session');
  const grant = issue()!;
  expect(grants.rotateAssetGrantGeneration('session')).toBe(generation);
  expect(registry.liveGrant(grant.grantId)).toBeDefined();

  // The first activation was a change too and cleared the previews, so the mock is reset to see
  // only the next switch.
  clearPreviews.mockClear();
  grants.rotateAssetGrantGeneration('other');
  expect(registry.liveGrant(grant.grantId)).toBeUndefined();
  expect(clearPreviews).toHaveBeenCalled();
  // The session id matches again, but the generation went from 1 over 2 to 3, so work that still
  // holds 1 is refused.
  grants.rotateAssetGrantGeneration('session');
  expect(issue('preview', generation)).toBeUndefined(); // work that began before

  const last = issue()!;
  grants.deactivateAssetGrantSession();
  expect(grants.activeAssetGrantSessionId).toBeUndefined();
  expect(registry.liveGrant(last.grantId)).toBeUndefined();
});

test('a page keeps its addresses while they are good', () => {
  const { clock, registry, window, grants, issue } = openSession();
  grants.rotateAssetGrantGeneration('session');
  const [preview, exported] = [issue()!, issue('export')!];
  // Three minutes on, both tokens are reused. After six the export has a new one, and after twelve
  // hours the preview has too.
  clock.now = hour / 20;
  expect([issue()!.token, issue('export')!.token]).toEqual([preview.token, exported.token]);
  clock.now = hour / 10;
  expect(issue('export')!.token).not.toBe(exported.token);
  clock.now = 12 * hour;
  const renewed = issue()!;
  expect(renewed.token).not.toBe(preview.token);

  // All of these claims succeed, yet the next issue hands out a fresh token: heavy use renews a
  // preview as age does.
  for (let use = 0; use < 257; use += 1) {
    registry.claim({ ...grants.activeGrantAudience(), purpose: 'preview', token: renewed.token });
  }
  const unused = issue()!;
  expect(unused.token).not.toBe(renewed.token);

  // Held grants are looked up by purpose and file, not by page. Revoking the window forgets them,
  // so page 2 is not given a token made for page 1.
  grants.revokeAssetWindow(1);
  window.pageId = 2;
  const moved = issue()!;
  expect(moved.token).not.toBe(unused.token);
  window.pageId = undefined;
  expect(issue()).toBeUndefined();
});
