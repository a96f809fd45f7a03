/*
 * Runs the collecting of versions into the personal library against a real catalog in a new
 * workspace database. Each test opens its own workspace with named sessions, ingests some
 * versions, builds a request whose hash fits its content, and collects through the fabric. The
 * first group covers a single version, with repeats and a change of the pinned version. The second
 * covers sets, the undoing of a failed collect, and the inputs that are refused.
 */
import { describe, expect, test } from 'vitest';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import { assetCollectInputHash } from './artifact-identities.js';
import type { AssetCollectInput } from './asset-fabric.js';
import { assetFabricIn } from './asset-fabric-fixture.js';

const openAssetFabric = (...sessionIds: string[]) => assetFabricIn(createWorkspaceDatabase(), sessionIds);

/**
 * The hash is put on last and covers `rest` too, so a changed request still passes the hash check
 * and reaches the rule that a test is about.
 */
const request = (effectId: string, sourceVersionIds: string[], rest: Partial<AssetCollectInput> = {}) => {
  const input = { effectId, sourceVersionIds, ...rest };
  return { ...input, inputHash: assetCollectInputHash(input) };
};

describe('collecting one version', () => {
  test('lists it in the personal library, once for each effect', () => {
    const { database, fabric, ingest } = openAssetFabric('atlas/1', 'borneo/1');
    const cat = ingest('atlas/1', 'cat');
    const input = request('e', [cat.versionId]);
    const result = fabric.collectToPersonalCatalog('atlas/1', input);
    const scopeId = fabric.ensurePersonalCatalog('atlas/1');
    expect(result).toEqual({ scopeId, assetRef: cat });
    // A session of another project reads the same personal library, so it sees what `atlas/1`
    // collected.
    expect(fabric.listAssets('borneo/1', scopeId)).toMatchObject([{ ...cat, name: 'cat' }]);

    // The input is equal to the last byte, but the effect belongs to the session that used it
    // first.
    expect(() => fabric.collectToPersonalCatalog('borneo/1', input)).toThrow(
      'Asset collect effect is bound to a different Session or input',
    );
    // Without grants the repeat still answers, because the stored result is returned before access
    // to any source is checked.
    database.exec('DELETE FROM asset_fabric_scope_grants');
    expect(fabric.collectToPersonalCatalog('atlas/1', input)).toEqual(result);
  });

  test('takes another version of what is listed only after the user has removed that', () => {
    const { fabric, ingest } = openAssetFabric('atlas/1');
    const first = ingest('atlas/1', 'cat');
    const second = ingest('atlas/1', 'cat 2', { assetId: first.assetId, versionNumber: 2 });
    const { scopeId } = fabric.collectToPersonalCatalog('atlas/1', request('1', [first.versionId], { name: 'My cat' }));
    expect(() => fabric.collectToPersonalCatalog('atlas/1', request('2', [second.versionId]))).toThrow(
      'Asset is already collected with another pinned version; use an explicit version update',
    );
    // The version id serves as a new effect id, so neither pass is a mere repeat. The first pass
    // lists the same version again, the second moves the pin. Neither request has a name, yet `My
    // cat` stays, since listing again leaves the title alone.
    for (const { versionId } of [first, second]) {
      fabric.removeCatalogEntry('atlas/1', scopeId, first.assetId);
      fabric.collectToPersonalCatalog('atlas/1', request(versionId, [versionId]));
      expect(fabric.listAssets('atlas/1', scopeId)).toMatchObject([{ versionId, name: 'My cat' }]);
    }
  });
});

describe('collecting several versions', () => {
  test('makes a set whose files stay open to the personal library', () => {
    const { database, fabric, ingest } = openAssetFabric('atlas/1', 'borneo/1');
    const sources = ['a', 'b', 'c'].map((name) => ingest('atlas/1', name, { integrityStatus: 'verified' }).versionId);
    const folderId = fabric.createCatalogFolder('atlas/1', fabric.ensurePersonalCatalog('atlas/1'), 'Pets');
    // The first source comes twice. Collecting drops the fourth id, and the set has three members
    // of 10 bytes each, 30 in all.
    const input = request('e', [...sources, sources[0]!], { folderId });
    const { assetRef } = fabric.collectToPersonalCatalog('atlas/1', input);
    expect(fabric.getVersion('atlas/1', assetRef.versionId)).toMatchObject({
      shape: 'files',
      totalBytes: 30,
      integrityStatus: 'verified',
      members: sources.map((versionId, ordinal) => ({ versionId, ordinal })),
    });
    expect(fabric.getIngestedAssetRef('atlas/1', 'collect:e')).toEqual(assetRef);
    // No name was given, so the set is named by the number of its members, which is 3.
    expect(fabric.searchAssets('atlas/1', { collectionId: folderId, usage: 'unused' }).items[0]?.name).toMatch(/3/);

    // The library that holds the sources gets another kind. `borneo/1` can still read a member, as
    // the set opened its members to the personal library.
    const { scopeId } = fabric.getVersion('atlas/1', sources[0]!);
    database.prepare(`UPDATE asset_fabric_scopes SET kind = 'organization' WHERE id = ?`).run(scopeId);
    expect(fabric.getVersion('borneo/1', sources[1]!).name).toBe('b');
  });

  test('undoes everything when the folder belongs to others', () => {
    const { database, fabric, ingest } = openAssetFabric('atlas/1', 'borneo/1');
    const sources = ['a', 'b'].map((name) => ingest('atlas/1', name).versionId);
    const folderId = fabric.createCatalogFolder('borneo/1', fabric.ensureSessionProject('borneo/1'), 'Pets');
    expect(() => fabric.collectToPersonalCatalog('atlas/1', request('e', sources, { folderId }))).toThrow(
      'Asset catalog folder does not exist or is inaccessible',
    );
    // The folder is looked at last, when the set is already written. A count of 2 means that just
    // the sources are left and the set is gone again.
    expect(database.prepare('SELECT count(*) FROM asset_fabric_objects').pluck().get()).toBe(2);
  });

  test.each<[Partial<AssetCollectInput>, string]>([
    [{ effectId: '' }, 'Asset collect effect identity is invalid'],
    [{ inputHash: 'x' }, 'Asset collect effect identity is invalid'],
    [{ inputHash: 'a'.repeat(64) }, 'Asset collect inputHash does not match the normalized input'],
    [{ sourceVersionIds: [] }, 'Asset collect sourceVersionIds count must be 1–100'],
    [{ sourceVersionIds: Array.from({ length: 101 }, (_, n) => `${n}`) }, 'count must be 1–100'],
    [{ sourceVersionIds: ['a'], shape: 'files' }, 'Single-source collection cannot change the Asset shape or members'],
    [{ shape: 'file' }, 'Multiple sources cannot be collected as a file Asset'],
    [
      { members: [{ versionId: 'b' }, { versionId: 'a' }] },
      'Asset collect members must exactly match sourceVersionIds order',
    ],
  ])('refuses %j', (change, message) => {
    const { fabric, ingest } = openAssetFabric('atlas/1');
    for (const versionId of ['a', 'b']) ingest('atlas/1', versionId, { versionId });
    // `change` is spread once more because `request` replaces any `inputHash` with the right one.
    // That brings back the bad hashes of the second and third rows.
    const input = { ...request('e', ['a', 'b'], change), ...change };
    expect(() => fabric.collectToPersonalCatalog('atlas/1', input)).toThrow(message);
  });
});
