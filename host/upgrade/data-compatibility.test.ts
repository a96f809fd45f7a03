/*
 * Checks which manifest a build gets: a packaged one has to agree with the build's version, number
 * and writable data versions, and a build without one makes an equal one itself.
 */
import { describe, expect, it } from 'vitest';
import { createCurrentAppCompatibilityManifest } from '../../shared/compatibility/app-compatibility.js';
import { compatibilityManifest } from './data-compatibility.js';

describe('the manifest of a packaged build', () => {
  const build = { appVersion: '1.2.0', buildNumber: '34' };
  const packaged = createCurrentAppCompatibilityManifest({ ...build, storageLayoutVersion: 5 });

  it('is what this build says of itself', () => {
    expect(compatibilityManifest({ appVersion: '1.2.0', compatibilityManifest: packaged })).toEqual(packaged);
    expect(compatibilityManifest(build)).toEqual(packaged);
    // With neither a build number nor a packaged manifest, the app version stands in for the
    // number.
    expect(compatibilityManifest({ appVersion: '1.2.0' }).buildNumber).toBe('1.2.0');
  });

  const { readable, writable } = packaged.workspace;
  // The readable range stays as it is, so the manifest is valid in itself and only the comparison
  // with the code's own versions refuses it.
  const olderSchema = { readable, writable: writable - 1 };
  it.each<[string, object]>([
    ['schema invalid', { schema: 'ambrel.app-compatibility.v2' }],
    ['does not match current App build identity', { appVersion: '1.3.0' }],
    ['does not match current App build identity', { buildNumber: '35' }],
    ['does not match current writable data versions', { workspace: olderSchema }],
  ])('%s: %o', (message, change) => {
    const manifest = { ...packaged, ...change };
    expect(() => compatibilityManifest({ ...build, compatibilityManifest: manifest })).toThrow(
      `Compatibility Manifest ${message}`,
    );
  });
});
