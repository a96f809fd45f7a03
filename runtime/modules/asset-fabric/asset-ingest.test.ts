/*
 * Tests ingestion through the asset fabric's own methods, against a newly created workspace
 * database for each case. The cases go from single files and repeated keys to sets and folders,
 * and then to versions that already exist. Where a method cannot show or cause the needed state, a
 * case runs SQL on the database directly. Refusals are matched by message, so rewording an error
 * in the modules breaks cases here.
 */
import { describe, expect, test } from 'vitest';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import type { AssetIngestInput } from './asset-fabric.js';
import { assetFabricIn, imageInput } from './asset-fabric-fixture.js';

/**
 * Each call opens its own database, so keys such as `cat` can be reused from case to case without
 * meeting earlier rows.
 */
const openAssetFabric = (...sessionIds: string[]) => assetFabricIn(createWorkspaceDatabase(), sessionIds);

/**
 * 64 lowercase hex characters satisfy the digest check; the same letter in upper case serves as
 * the refused example further down.
 */
const digest = 'a'.repeat(64);

describe('ingesting', () => {
  test('creates an asset with its version, file and entry in the library of the project', () => {
    const { fabric, ingest } = openAssetFabric('atlas/1');
    const assetRef = ingest('atlas/1', 'cat', {
      contentDigest: digest,
      replica: { runtimeLocator: '/files/cat.png' },
      metadata: { width: 3, height: 2, gone: undefined },
    });
    // The input named no scope, so this also shows that the ingest landed in the session's own
    // project.
    const scopeId = fabric.ensureSessionProject('atlas/1');
    expect(fabric.getVersion('atlas/1', assetRef.versionId)).toMatchObject({
      ...assetRef,
      scopeId,
      name: 'cat',
      versionNumber: 1,
      itemCount: 1,
      contentDigest: digest,
      metadata: { width: 3, height: 2 },
      members: [],
    });
    // The case passes just a locator; the connector and the state are expected to be filled in.
    expect(fabric.resolveReplicaForRuntime('atlas/1', assetRef.versionId)).toMatchObject({
      connectorId: 'local.import',
      runtimeLocator: '/files/cat.png',
      state: 'available',
    });
    expect(fabric.getAsset('atlas/1', assetRef.assetId)).toMatchObject({ versionId: assetRef.versionId, name: 'cat' });
    expect(fabric.getIngestedAssetRef('atlas/1', 'cat')).toEqual(assetRef);
  });

  test('again with the same key and request gives the same version, even without the library', () => {
    const { database, fabric, ingest } = openAssetFabric('atlas/1');
    const assetRef = ingest('atlas/1', 'cat', { name: 'My  cat' });
    // Without grants the session has lost its access to the library, so the repeat can succeed
    // only if the key is answered before scope access is checked.
    database.exec('DELETE FROM asset_fabric_scope_grants');
    // The doubled space, the outer spaces and the invisible direction mark all vanish in
    // normalization, so both names give the same title and the same request hash.
    expect(ingest('atlas/1', 'cat', { name: ' My\u202e cat ' })).toEqual(assetRef);
    // Each change touches one field while the name stays equivalent, so the refusal must come from
    // that field. An empty metadata object is also different input from the first request.
    const changes: Partial<AssetIngestInput>[] = [
      { totalBytes: 11 },
      { metadata: {} },
      { replica: { runtimeLocator: '/a' } },
    ];
    for (const change of changes) {
      expect(() => ingest('atlas/1', 'cat', { name: 'My cat', ...change })).toThrow(
        'Asset ingest identity is bound to different input',
      );
    }
    // An unused key gives undefined rather than an error.
    expect(fabric.getIngestedAssetRef('atlas/1', 'dog')).toBeUndefined();
  });

  test('a further version pins it and brings a removed entry back; a taken number changes nothing', () => {
    const { database, fabric, ingest } = openAssetFabric('atlas/1', 'borneo/1');
    const { assetId } = ingest('atlas/1', 'cat');
    const scopeId = fabric.ensureSessionProject('atlas/1');
    // Removes the entry first, so that the listing below shows the second version reviving it as
    // well as becoming the one shown.
    fabric.removeCatalogEntry('atlas/1', scopeId, assetId);
    const second = ingest('atlas/1', 'cat 2', { assetId, versionNumber: 2 });
    expect(fabric.listAssets('atlas/1', scopeId)).toMatchObject([{ versionId: second.versionId, name: 'cat 2' }]);

    // Counts the versions directly, to prove at the end that the refused attempts left no row
    // behind.
    const rows = () => database.prepare('SELECT count(*) FROM asset_fabric_versions').pluck().get();
    // With no number given, the attempt collides with version 1, and the database's unique
    // constraint turns it down.
    expect(() => ingest('atlas/1', 'cat 3', { assetId })).toThrow(/UNIQUE/);
    expect(() => ingest('atlas/1', 'cat 3', { assetId, versionNumber: 0 })).toThrow('Asset versionNumber is invalid');
    // Number 3 is free, so the changed shape is what fails: an asset keeps the shape it was
    // created with.
    expect(() => ingest('atlas/1', 'cat 3', { assetId, shape: 'files', members: [second], versionNumber: 3 })).toThrow(
      'Asset identity is bound to a different tenant or shape',
    );
    // Again a free number and a fitting shape, leaving the other session's lack of write access as
    // the cause.
    expect(() => ingest('borneo/1', 'cat 3', { assetId, versionNumber: 3 })).toThrow(
      'Asset identity is not in a writable scope for the current Session',
    );
    expect(rows()).toBe(2);
  });

  test("leaves a failing caller's transaction alive and undoes only itself", () => {
    const { database, fabric, ingest } = openAssetFabric('atlas/1');
    const { assetId } = ingest('atlas/1', 'cat');
    // Opens a transaction by hand, so that the ingest below runs nested inside one that already
    // holds an unsaved folder.
    database.exec('BEGIN');
    fabric.createCatalogFolder('atlas/1', fabric.ensureSessionProject('atlas/1'), 'kept');
    // The new version id is free, but the asset already has a version 1, so this fails in the
    // database rather than in the input checks.
    expect(() => ingest('atlas/1', 'dog', { versionId: 'dog', assetId })).toThrow(/UNIQUE/);
    // Had the failed ingest rolled back the outer transaction, this COMMIT would throw for want of
    // an open one and the folder would be lost.
    database.exec('COMMIT');
    expect(database.prepare('SELECT name FROM asset_fabric_folders').pluck().all()).toEqual(['kept']);
    expect(fabric.getIngestedAssetRef('atlas/1', 'dog')).toBeUndefined();
  });

  // Each row spoils one field of an otherwise valid image input. The casts let values outside the
  // declared types through, to reach the checks made at run time.
  test.each<[Partial<AssetIngestInput>, string]>([
    [{ ingestKey: '' }, 'Asset ingestKey is invalid'],
    [{ name: ' ' }, 'Asset name length must be 1–160 characters'],
    [{ kind: 'text' as 'file' }, 'Asset media kind is invalid'],
    [{ shape: 'tree' as 'file' }, 'Asset shape is invalid'],
    [{ totalBytes: -1 }, 'Asset totalBytes is invalid or exceeds the limit'],
    [{ contentDigest: 'A'.repeat(64) }, 'Asset contentDigest must be a lowercase SHA-256 digest'],
    [{ members: [{ versionId: 'v' }] }, 'A file Asset must not contain members'],
    [{ metadata: { localPath: 'x' } }, 'Asset metadata contains a Runtime-only field'],
    [{ metadata: { nested: nested(20) } }, 'Asset metadata nesting is too deep'],
    [{ replica: { runtimeLocator: '' } }, 'Asset replica locator is invalid'],
    [{ scopeId: 'elsewhere' }, 'Asset scope does not exist or is inaccessible'],
  ])('refuses %j', (change, message) => {
    const { fabric } = openAssetFabric('atlas/1');
    expect(() => fabric.ingestAsset('atlas/1', { ...imageInput('cat'), ...change })).toThrow(message);
  });
});

/**
 * Wraps 0 in the given number of arrays: `nested(2)` is `[[0]]`. Under a metadata key, 19 levels
 * are accepted and 20 refused.
 */
function nested(levels: number): unknown {
  return levels ? [nested(levels - 1)] : 0;
}

describe('a set or folder', () => {
  test('keeps its members in order and adds up their sizes', () => {
    const { fabric, ingest } = openAssetFabric('atlas/1');
    const cat = ingest('atlas/1', 'cat', { totalBytes: 10 });
    const dog = ingest('atlas/1', 'dog', { totalBytes: 20 });
    // Dog comes first although its path sorts after the cat's, so the ordinals below prove that
    // list order counts, not path order.
    const members = [
      { versionId: dog.versionId, logicalPath: 'b/dog.png' },
      { versionId: cat.versionId, logicalPath: 'a/cat.png', role: 'cover' },
    ];
    // The members add up to 20 + 10 = 30 bytes, so a declared total of 31 is refused and 30 is
    // accepted just below.
    expect(() => ingest('atlas/1', 'pets', { shape: 'folder', totalBytes: 31, members })).toThrow(
      'Compound Asset totalBytes does not match its members',
    );
    const pets = ingest('atlas/1', 'pets', { shape: 'folder', totalBytes: 30, members });
    expect(fabric.getVersion('atlas/1', pets.versionId)).toMatchObject({
      itemCount: 2,
      members: [
        { ordinal: 0, ...members[0] },
        { ordinal: 1, ...members[1] },
      ],
    });
    // The total of 30 matches the folder's size, so the refusal is due to the member being a
    // folder itself.
    expect(() =>
      ingest('atlas/1', 'all', { shape: 'files', totalBytes: 30, members: [{ versionId: pets.versionId }] }),
    ).toThrow('Compound Asset V1 supports only file members');
    expect(() =>
      ingest('atlas/1', 'all', { shape: 'files', members: [cat], replica: { runtimeLocator: '/a' } }),
    ).toThrow('Compound Assets do not store a physical locator directly');
  });

  // These cases call the member check alone, so the version ids can be invented and no session is
  // needed. `as const` keeps the shapes as literal types instead of widening them to string.
  test.each([
    ['files', [], 'Compound Asset member count must be 1–1000'],
    ['files', [{ versionId: 'a' }, { versionId: 'a' }], 'Compound Asset member versions are duplicated or invalid'],
    ['files', [{ versionId: 'a', logicalPath: 'a' }], 'A files Asset does not accept logicalPath; use folder instead'],
    ['folder', [{ versionId: 'a' }], 'Asset folder logicalPath is invalid'],
    ['files', [{ versionId: 'a', role: '' }], 'Asset member role length must be 1–160 characters'],
    [
      'folder',
      [
        { versionId: 'a', logicalPath: 'A/b.png' },
        { versionId: 'b', logicalPath: 'a/B.png' },
      ],
      'Asset folder logicalPath has a case or Unicode conflict',
    ],
  ] as const)('refuses as %s the members %j', (shape, members, message) => {
    const { fabric } = openAssetFabric();
    expect(() => fabric.normalizeMembers(shape, members)).toThrow(message);
  });
});

describe('a version that exists', () => {
  test('is found by its content among the live files of an owned library, and bound to another key', () => {
    const { fabric, ingest } = openAssetFabric('atlas/1', 'borneo/1');
    const file = { contentDigest: digest, kind: 'image', totalBytes: 10 } as const;
    const cat = ingest('atlas/1', 'cat', file);
    const scopeId = fabric.ensureSessionProject('atlas/1');
    // Starts from a search that matches the cat, so each later call shows the effect of its single
    // change.
    const find = (sessionId: string, change = {}) =>
      fabric.findOwnedFileVersionByDigest({ sessionId, scopeId, ...file, ...change });
    expect(find('atlas/1')).toEqual(cat);
    // An equal digest is not enough; the size has to agree as well.
    expect(find('atlas/1', { totalBytes: 11 })).toBeUndefined();
    // Gives the second session a project of its own, so that the refusal below concerns the other
    // project's scope and not a missing one.
    fabric.ensureSessionProject('borneo/1');
    expect(() => find('borneo/1')).toThrow('Asset scope is not writable');
    expect(() => find('atlas/1', { contentDigest: 'x' })).toThrow('must be a lowercase SHA-256 digest');
    // Removing the entry hides the version from the content search, yet the version itself
    // remains: the alias calls below still accept it.
    fabric.removeCatalogEntry('atlas/1', scopeId, cat.assetId);
    expect(find('atlas/1')).toBeUndefined();

    expect(fabric.recordIngestAlias('atlas/1', 'again', cat)).toEqual(cat);
    expect(fabric.recordIngestAlias('atlas/1', 'again', cat)).toEqual(cat);
    expect(fabric.getIngestedAssetRef('atlas/1', 'again')).toEqual(cat);
    const dog = ingest('atlas/1', 'dog');
    expect(() => fabric.recordIngestAlias('atlas/1', 'again', dog)).toThrow('bound to a different version');
    // Only the shape differs from the stored version, and the key is unused, so the comparison
    // with the version is what refuses it.
    expect(() => fabric.recordIngestAlias('atlas/1', 'new', { ...cat, shape: 'files' })).toThrow(
      'Asset ingest alias does not match the version',
    );
    // The key is bound already, but by an alias, whose hash does not equal that of an ingest
    // request.
    expect(() => ingest('atlas/1', 'again')).toThrow('Asset ingest identity is bound to different input');
  });

  test('takes further metadata', () => {
    const { fabric, ingest } = openAssetFabric('atlas/1');
    const { versionId } = ingest('atlas/1', 'cat', { metadata: { width: 1, note: 'old' } });
    // Covers the three outcomes of a merge: an undefined value deletes `width`, a given one
    // replaces `note`, and an unknown key is added.
    const merged = fabric.mergeVersionMetadata('atlas/1', versionId, {
      width: undefined,
      note: 'new',
      deep: nested(19),
    });
    expect(merged).toEqual({ note: 'new', deep: nested(19) });
    expect(() => fabric.mergeVersionMetadata('atlas/1', versionId, { deep: nested(20) })).toThrow('too deep');
    // `2 ** 18` is 262144 characters for the text alone, which is enough to pass the size limit.
    expect(() => fabric.mergeVersionMetadata('atlas/1', versionId, { text: 'x'.repeat(2 ** 18) })).toThrow(
      'Asset metadata exceeds the size limit',
    );
    // Both refused merges must leave the stored metadata as the successful one wrote it.
    expect(fabric.getVersion('atlas/1', versionId).metadata).toEqual(merged);
  });
});
