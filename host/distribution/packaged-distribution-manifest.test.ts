/*
 * Checks how the manifest of a packaged build is read, verified and turned into a configuration.
 * One valid manifest is assembled from the bundled global profile, so it keeps matching when the
 * profile changes. The refusals each spoil a part of it and expect the error for that part. The
 * last test goes through a real folder, to cover the errors that come before any field is looked
 * at.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { createCurrentAppCompatibilityManifest } from '../../shared/compatibility/app-compatibility.js';
import { distributionConfigFromManifest } from './distribution-config.js';
import { distributionProfiles } from './distribution-profiles.js';
import {
  parsePackagedDistributionManifest,
  readPackagedDistributionManifest,
} from './packaged-distribution-manifest.js';

/**
 * What remains in `product` goes into the manifest unchanged. The stages are taken out because a
 * manifest holds the addresses of its own stage at the top level, and the legacy names because it
 * does not hold them.
 */
const { stages, legacyProductNames, ...product } = distributionProfiles.markets.global;
/**
 * Used for the manifest and for its compatibility record alike, since the two must name the same
 * build.
 */
const build = { appVersion: '0.1.24', buildNumber: '2026.1' };
const compatibility = createCurrentAppCompatibilityManifest({ ...build, storageLayoutVersion: 5 });
/**
 * Typed loosely on purpose of the spreads below: the rows replace fields with values that the real
 * type would not allow.
 */
const manifest = {
  schema: 'ambrel.desktop-distribution-manifest.v1',
  manifestVersion: 1,
  market: 'global',
  stage: 'prod',
  platform: 'win32',
  arch: 'x64',
  clientId: 'ambrel-desktop-global-windows',
  updateChannel: 'global-prod',
  ...product,
  ...stages.prod,
  ...build,
  compatibility,
};

test('a packaged build takes its configuration from the manifest and the profile', () => {
  // The extra field must be gone from the result, as the comparison with the plain manifest shows.
  const parsed = parsePackagedDistributionManifest({ ...manifest, unknown: 1 }, 'win32');
  expect(parsed).toEqual(manifest);
  // `legacyProductNames` and the skill media address are not in the manifest; they show that the
  // configuration is completed from the program's own tables.
  expect(distributionConfigFromManifest(parsed)).toMatchObject({
    ...build,
    legacyProductNames,
    platform: 'win32',
    skillMediaBaseUrl: 'https://media.ambrel.invalid/desktop',
    updateBaseUrl: stages.prod.updateBaseUrl,
    compatibilityManifest: compatibility,
  });
});

// A blank string and `undefined` both count as missing, and so does a list in place of the
// compatibility record. The row with three wrong fields fixes the order: the publisher is reported
// before the client id and the address. Version `0.1.25` is well formed and fails later, because
// the compatibility record still says `0.1.24`.
test.each([
  [{ schema: 'other' }, 'Distribution Manifest version is not supported'],
  [{ market: ' ' }, 'Distribution Manifest is missing market'],
  [{ stage: 'final' }, 'AMBREL_STAGE is invalid: final'],
  [{ platform: 'darwin' }, 'Distribution Manifest platform mismatch: darwin/win32'],
  [{ arch: 'ia32' }, 'Distribution Manifest architecture is invalid: ia32'],
  [{ defaultLocale: 'fr-FR' }, 'Distribution Manifest locale is invalid: fr-FR'],
  [{ defaultLocale: 'zh-CN' }, 'Distribution Manifest defaultLocale does not match the trusted Profile'],
  [
    { publisher: `${product.publisher}.`, clientId: 'x', webBaseUrl: 'https://elsewhere.invalid' },
    'Distribution Manifest publisher does not match the trusted Profile',
  ],
  [{ apiBaseUrl: undefined }, 'Distribution Manifest is missing apiBaseUrl'],
  [{ appVersion: '0.1' }, 'Distribution Manifest App version is invalid: 0.1'],
  [{ buildNumber: 'a b' }, 'Distribution Manifest build number is invalid'],
  [{ compatibility: [] }, 'Distribution Manifest is missing compatibility'],
  [{ compatibility: { schema: 'v2' } }, 'Distribution Manifest compatibility schema is invalid'],
  [{ appVersion: '0.1.25' }, 'Distribution Manifest compatibility does not match the App build identity'],
  [{ updateBaseUrl: 'http://a.invalid' }, /^Ambrel update URL must be an official HTTPS URL/],
])('a manifest with %o is refused', (change, message) => {
  // The expected platform stays `win32`, so the `darwin` row fails by disagreeing with it, not by
  // being unknown.
  expect(() => parsePackagedDistributionManifest({ ...manifest, ...change }, 'win32')).toThrow(message);
});

test('a manifest is read from the resources and must be a record', () => {
  // The folder starts empty, so the first read fails with ENOENT. The list written next is valid
  // JSON and gets past the parser, which leaves the check for a record to refuse it.
  const folder = mkdtempSync(join(tmpdir(), 'ambrel-manifest-'));
  // Registered before the first expectation, so the folder goes away even when one fails.
  onTestFinished(() => rmSync(folder, { recursive: true }));
  expect(() => readPackagedDistributionManifest(folder)).toThrow(/^Could not read the Distribution Manifest: ENOENT/);
  writeFileSync(join(folder, 'distribution-manifest.json'), '[]');
  expect(() => readPackagedDistributionManifest(folder)).toThrow('Distribution Manifest format is invalid');
});
