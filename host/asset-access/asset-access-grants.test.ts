/*
 * Drives the grant registry through its public calls, with a clock that the tests move by hand.
 * The tests follow a grant from issue to its end: previews are claimed until their uses run out,
 * while an export is claimed, checked and then completed or released. Grants also end by expiry or
 * by revocation, and malformed input never becomes one. Refusals are mostly told apart by error
 * code, since callers react to the code.
 */
import { expect, test } from 'vitest';
import {
  AssetAccessGrantRegistry,
  type AssetGrantInput,
  type AssetTokenUse,
  type ExportClaimUse,
} from './asset-access-grant-registry.js';

const audience = { sessionId: 'session', pageId: 1, generation: 1 };
const target = { itemId: 'item', assetId: 'asset', versionId: 'version' };
const previewTerms = { purpose: 'preview', expiresAt: 10_000, maxUses: 512 } as const;
const exportTerms = { purpose: 'export', expiresAt: 10_000, maxUses: null } as const;

/**
 * The registry reads the time through a closure, so setting clock.now ages all grants of that
 * registry at once. Time starts at 0, which makes expiresAt values double as lifetimes.
 */
function openRegistry() {
  const clock = { now: 0 };
  const registry = new AssetAccessGrantRegistry(() => clock.now);
  // Later spreads win, so a test names only the terms in which it differs from a valid preview
  // grant.
  const issue = (terms: Partial<AssetGrantInput> = {}) =>
    registry.issue({ ...audience, target, ...previewTerms, ...terms }).token;
  const use = (token: string, changes: Partial<AssetTokenUse> = {}): AssetTokenUse => ({
    ...audience,
    purpose: 'preview',
    token,
    ...changes,
  });
  // The default is evaluated at each call, so calls without a token claim separate grants and do
  // not block each other as busy.
  const openExport = (token = issue(exportTerms)): ExportClaimUse => ({
    ...audience,
    claimId: registry.claim(use(token, { purpose: 'export' })).claimId!,
  });
  return { clock, registry, issue, use, openExport };
}

test('a preview can be used as often as granted, and its last use can still be answered', () => {
  const { registry, issue, use } = openRegistry();
  const token = issue({ maxUses: 2 });
  expect(registry.claim(use(token))).toMatchObject({ target, remainingUses: 1 });
  registry.claim(use(token));
  // Validation spends nothing: with two uses granted and both claimed it still answers with 0
  // left, where a third claim fails.
  expect(registry.validatePreviewGrant(use(token)).remainingUses).toBe(0);
  expect(() => registry.claim(use(token))).toThrow(expect.objectContaining({ code: 'exhausted' }));
});

test('a token alone gives nothing', () => {
  const { clock, registry, issue, use } = openRegistry();
  const token = issue();
  // Each case changes one field of an otherwise right request, so every field has to match by
  // itself. The refusal has the same code whichever field is wrong.
  for (const stranger of [{ sessionId: 'other' }, { pageId: 2 }, { generation: 0 }, { purpose: 'export' as const }]) {
    expect(() => registry.claim(use(token, stranger))).toThrow(expect.objectContaining({ code: 'denied' }));
  }
  expect(() => registry.claim(use('unknown'))).toThrow('Asset capability is invalid or unavailable');
  expect(() => registry.claim(use(` ${token}`))).toThrow('capability is invalid');
  // The purpose given here matches the grant, so this refusal comes from the preview check
  // accepting no exports, not from a mismatch.
  const exportToken = issue(exportTerms);
  expect(() => registry.validatePreviewGrant(use(exportToken, { purpose: 'export' }))).toThrow(
    'Asset capability purpose is invalid',
  );

  // Expiry is exclusive: a grant that expires at 10_000 is already over at 10_000. The first claim
  // reports that, and the next is denied like one with an unknown token.
  clock.now = 10_000;
  expect(() => registry.claim(use(token))).toThrow(expect.objectContaining({ code: 'expired' }));
  expect(() => registry.claim(use(token))).toThrow(expect.objectContaining({ code: 'denied' }));
});

test('a file is exported once at a time, and only after its last check', () => {
  const { registry, issue, use, openExport } = openRegistry();
  const token = issue(exportTerms);
  const first = openExport(token);
  expect(() => registry.claim(use(token, { purpose: 'export' }))).toThrow(
    expect.objectContaining({ code: 'export_busy' }),
  );
  expect(() => registry.completeExportClaim(first)).toThrow('Asset export claim has not passed pre-commit validation');
  // A refused stranger leaves the claim as it was, so its owner can still validate it next.
  expect(() => registry.validateExportClaim({ ...first, pageId: 2 })).toThrow(
    'Asset export claim is invalid or unavailable',
  );
  registry.validateExportClaim(first);
  expect(registry.completeExportClaim(first)).toMatchObject({ consumed: true, remainingUses: null });
  expect(() => registry.releaseExportClaim(first)).toThrow(expect.objectContaining({ code: 'claim_invalid' }));

  // Releasing needs no validation first and frees the token for another export, as completing
  // does.
  registry.releaseExportClaim(openExport(token));
  expect(openExport(token).claimId).toBeTypeOf('string');
});

test('a file that was written in time counts, although its grant has just expired', () => {
  const { clock, registry, issue, openExport } = openRegistry();
  const [inTime, late] = [openExport(), openExport()];
  clock.now = 9_000;
  registry.validateExportClaim(inTime);
  registry.validateExportClaim(late);
  // This is 4_000 past the expiry of both grants. They survive the sweep because their claims were
  // validated at 9_000; at 15_000 completing is too late.
  clock.now = 14_000;
  issue({ expiresAt: 20_000 }); // which sweeps
  expect(registry.completeExportClaim(inTime)).toMatchObject({ consumed: true });
  clock.now = 15_000;
  expect(() => registry.completeExportClaim(late)).toThrow(expect.objectContaining({ code: 'expired' }));
  expect(registry.sweepExpired()).toBe(1); // the first; the other is gone
});

test('grants end with their time, window, session or generation', () => {
  const { clock, registry, issue, use } = openRegistry();
  // Issued out of order on purpose. At 200 the sweep takes 100, 150 and 200, the last being
  // exactly due, and leaves 300 for the session revocation to count.
  for (const expiresAt of [300, 100, 200]) issue({ expiresAt });
  issue({ ...exportTerms, expiresAt: 150 });
  clock.now = 200;
  expect(registry.sweepExpired()).toBe(3);
  const other = issue({ sessionId: 'other', pageId: 2, generation: 2 });
  expect([registry.revokeWindow(3), registry.revokeSession('session'), registry.revokeGeneration(2)]).toEqual([
    0, 1, 1,
  ]);
  expect(() => registry.claim(use(other))).toThrow(expect.objectContaining({ code: 'denied' }));
});

// Typed as object so that values the input type forbids, such as a null target, get through. Edges
// are covered too: an expiry equal to the present, unlimited uses for a preview, and one use above
// the maximum.
test.each<[string, object]>([
  ['sessionId', { sessionId: '' }],
  ['pageId', { pageId: 0 }],
  ['generation', { generation: -1 }],
  ['purpose', { purpose: 'other' }],
  ['target', { target: null }],
  ['target.versionId', { target: { ...target, versionId: 'a\nb' } }],
  ['expiresAt', { expiresAt: 0 }],
  ['maxUses', { maxUses: null }],
  ['maxUses', { maxUses: 1_000_001 }],
])('refuses to grant without a proper %s', (name, wrong) => {
  expect(() => openRegistry().issue(wrong)).toThrow(
    expect.objectContaining({ code: 'invalid_request', message: `${name} is invalid` }),
  );
});
