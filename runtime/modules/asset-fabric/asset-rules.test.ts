/*
 * Pins down the rules that asset data must meet before it is stored or shown: one JSON text for
 * equal values, identities and hashes that stay the same, cleaned names and paths, and metadata
 * without locators. The cases call pure functions and share no state, so they can run in any
 * order. Most limits are tried just past the edge, and several also on it, so a changed limit
 * shows up here.
 */
import { describe, expect, test } from 'vitest';
import { artifactAssetId, assetCollectInputHash, canonicalImportedAssetIdentity } from './artifact-identities.js';
import { canonicalJson, stableId } from './asset-json.js';
import { assertPublicMetadata, publicProviderIdentifier } from './asset-metadata.js';
import { fittingTitle, normalizedTitle, normalizeLogicalPath } from './asset-names.js';

describe('canonical JSON', () => {
  test('sorts members by code unit, also those named by a number, and drops those without a value', () => {
    // JSON.parse makes "__proto__" an ordinary own member, where an object literal would set the
    // prototype. Copying into a sorted object would not pass: JavaScript lists integer-like keys
    // by number, so 9 would come before 10, while by code unit "10" comes first.
    const value = JSON.parse('{"b":[1,{"z":null,"a":true}],"__proto__":1,"é":-0,"10":2,"9":3}');
    expect(canonicalJson({ ...value, gone: undefined })).toBe(
      '{"10":2,"9":3,"__proto__":1,"b":[1,{"a":true,"z":null}],"é":0}',
    );
  });

  // The key of 129 characters is refused although its value is undefined, so keys are checked
  // before empty members are dropped. An undefined array item is refused, since leaving it out
  // would shift the items after it. The last text has 131,072 UTF-16 units but takes 262,144 bytes
  // in UTF-8, without its quotes.
  test.each([
    [nested(21), 'Asset metadata nesting is too deep'],
    [{ n: Number.NaN }, 'Asset metadata contains a non-finite number'],
    [Array(2_001).fill(0), 'Asset metadata array is too large'],
    [Object.fromEntries(Array.from({ length: 2_001 }, (_, n) => [n, 0])), 'Asset metadata has too many fields'],
    [{ ['k'.repeat(129)]: undefined }, 'Asset metadata key is invalid'],
    [{ date: new Date() }, 'Asset metadata must be plain JSON'],
    [[undefined], 'Asset metadata must be plain JSON'],
    ['é'.repeat(128 * 1024), 'Asset metadata exceeds the size limit'],
  ])('refuses what is no small plain JSON (%#)', (value, message) => {
    expect(() => canonicalJson(value)).toThrow(message);
  });

  test('accepts a value 20 levels below the top', () => {
    expect(canonicalJson(nested(20))).toContain('[0]');
  });

  // Must stay a function declaration: the table above calls it while the describe block is still
  // running, before a const at this place would have a value.
  function nested(levels: number): unknown {
    return levels ? [nested(levels - 1)] : 0;
  }
});

// The digests are written out because stored rows refer to them. A change to how the parts are
// joined or hashed would give the same library or asset a new id, and its old rows would no longer
// be found. The first is the id of the personal library in asset-scopes.ts.
test('derives the identities that stored assets have', () => {
  expect(stableId('scope', 'ambrel.local', 'personal', 'local-user')).toBe('scope.66bb7f2946c15c5f37913fce6642f1c6');
  expect(artifactAssetId('session', 'family')).toBe('asset.87c9494fad6502bff6f70219660b2a3f');
  expect(canonicalImportedAssetIdentity('asset', 'old:1')).toBe('asset.cda93e90e343ac8cd54de7f5bc3a2015');
});

test('hashes a collection by its sources in their order, each once', () => {
  const hash = assetCollectInputHash({ effectId: 'e', sourceVersionIds: ['b', 'a'], name: 'n' });
  // Of b, a, b the second b is dropped and the first keeps its place, which leaves b, a. The order
  // of the members does not count, but that of the sources does.
  expect(assetCollectInputHash({ name: 'n', sourceVersionIds: ['b', 'a', 'b'], effectId: 'e' })).toBe(hash);
  expect(assetCollectInputHash({ effectId: 'e', sourceVersionIds: ['a', 'b'], name: 'n' })).not.toBe(hash);
  // JSON.stringify leaves out a member that holds a function, so without a check this input would
  // get the hash of one that has no name.
  const noJson = { effectId: 'e', sourceVersionIds: ['a'], name: (() => 'n') as unknown as string };
  expect(() => assetCollectInputHash(noJson)).toThrow('Asset collect input must be JSON');
});

describe('names', () => {
  test('folds blanks and removes what nobody sees', () => {
    // The line separator and the no-break space become one blank, the direction mark and the bell
    // vanish, and e with a combining accent becomes the single character é.
    expect(normalizedTitle(' a\u2028\u00a0b\u202e\u0007 e\u0301 ', 'Asset name')).toBe('a b \u00e9');
    expect(normalizedTitle('x'.repeat(160), 'Asset name')).toHaveLength(160);
    // The length counts after cleaning: a direction mark between blanks leaves nothing and is
    // refused like an empty name.
    for (const name of ['', ' \u2066 ', 'x'.repeat(161)]) {
      expect(() => normalizedTitle(name, 'Asset name')).toThrow('Asset name length must be 1–160 characters');
    }
  });

  test('cuts a long file name before its extension and never through a character', () => {
    expect(fittingTitle('short.png')).toBe('short.png');
    expect(fittingTitle(`${'x'.repeat(200)}.png`)).toBe(`${'x'.repeat(156)}.png`);
    // The extension takes 4 of the 160 units and the x one, which leaves 155. Each picture takes
    // two, so 77 fit, and the odd unit stays free instead of holding half a character.
    expect(fittingTitle(`x${'🖼'.repeat(100)}.png`)).toBe(`x${'🖼'.repeat(77)}.png`);
    expect(fittingTitle(`a.${'x'.repeat(200)}`)).toHaveLength(160);
  });

  test.each(['A/b.png', 'a', Array(20).fill('a').join('/')])('accepts the path %s', (path) => {
    expect(normalizeLogicalPath(path)).toBe(path);
  });

  // Windows drops a dot or blank at the end of a name, so two such paths could meet in one file
  // there. Twenty segments pass above, and 21 fail here.
  test.each([
    undefined,
    '',
    '/a',
    'C:/a',
    'a/./b',
    'a/../b',
    'a/b.',
    'a/b ',
    'a:b',
    'a//b',
    'a\\b',
    'a\u202eb',
    Array(21).fill('a').join('/'),
    'x'.repeat(513),
  ])('refuses the path %j', (path) => {
    expect(() => normalizeLogicalPath(path)).toThrow('Asset folder logicalPath is invalid');
  });
});

describe('public metadata', () => {
  test('accepts facts about the content', () => {
    // A slash inside a tag and a question mark in a sentence are no locators. Only the provider
    // has the stricter rule for identifiers, which refuses a/b below.
    const metadata = { provider: 'ambrel.cli.image: Größe 2', width: 3, tags: ['a/b', 'what? token'], gone: undefined };
    expect(() => assertPublicMetadata(metadata)).not.toThrow();
  });

  // toThrow looks for a part of the message, so the short entries check the reason without the
  // path to the field.
  test.each([
    [{ localPath: 'x' }, 'Asset metadata contains a Runtime-only field'],
    [{ a: [{ API_Key: 1 }] }, 'Asset metadata.a[0] contains a Runtime-only field'],
    [{ note: '../x' }, 'Asset metadata.note must not contain a locator or URL'],
    [{ note: 'a\\..' }, 'Asset metadata.note must not contain a locator or URL'],
    [{ a: ['/etc'] }, 'Asset metadata.a[0] must not contain a locator or URL'],
    [{ a: 'c:\\x' }, 'must not contain'],
    [{ a: '\\\\server' }, 'must not contain'],
    [{ a: 'HTTPS://x' }, 'must not contain'],
    [{ a: 'x?b=1&X-Amz-Date=2' }, 'must not contain'],
    [{ a: 'x?SIG=2' }, 'must not contain'],
    [{ provider: ' x' }, 'Asset metadata.provider identifier is invalid'],
    [{ provider: 'a/b' }, 'Asset metadata.provider identifier is invalid'],
    [{ provider: 3 }, 'Asset metadata.provider identifier is invalid'],
  ])('refuses %j', (metadata, message) => {
    expect(() => assertPublicMetadata(metadata)).toThrow(message);
  });

  test('cleans a provider that a model named', () => {
    expect(publicProviderIdentifier('local.import')).toBe('local.import');
    expect(publicProviderIdentifier('ambrel.cli.team/model\n')).toBe('ambrel.cli.team-model-');
    // Whatever the one function makes, the other must accept: also from a name with no usable
    // character, a bad first character, or characters of two units that a cut could split.
    for (const provider of ['/', `x${'é/'.repeat(300)}`, `_${'🖼'.repeat(300)}`, '𝒳'.repeat(300)]) {
      expect(() => assertPublicMetadata({ provider: publicProviderIdentifier(provider) })).not.toThrow();
    }
  });
});
