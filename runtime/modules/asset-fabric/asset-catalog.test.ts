/*
 * Checks how library entries, folders and the search behave, each test on a workspace database of
 * its own. Assets enter through `ingest`, are changed through the fabric and are read back through
 * its lists, with direct SQL only for columns that the lists do not show or for forcing equal
 * times. The search tests share a small library whose names, sizes and dimensions are picked so
 * that a near miss in one filter would show up in its result.
 */
import { describe, expect, test } from 'vitest';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import { assetCollectInputHash } from './artifact-identities.js';
import type { AssetSearchOptions } from './asset-fabric.js';
import { assetFabricIn } from './asset-fabric-fixture.js';

const openAssetFabric = (...sessionIds: string[]) => assetFabricIn(createWorkspaceDatabase(), sessionIds);

describe('an entry of a library', () => {
  test('leaves the lists and comes back', () => {
    const { database, fabric, ingest } = openAssetFabric('atlas/1');
    const { assetId, versionId } = ingest('atlas/1', 'cat');
    const scopeId = fabric.ensureSessionProject('atlas/1');
    const folderId = fabric.createCatalogFolder('atlas/1', scopeId, 'Pets');
    fabric.addFolderMembers('atlas/1', folderId, [assetId]);

    expect(fabric.removeCatalogEntry('atlas/1', scopeId, assetId)).toEqual({ scopeId, assetId, versionId });
    expect(fabric.searchAssets('atlas/1').items).toEqual([]);
    // The folder counts only members still in the library, but the membership itself survives:
    // after the restoring below, the asset is in the folder again without being added.
    expect(fabric.listFolders('atlas/1', scopeId)).toMatchObject([{ memberCount: 0 }]);
    expect(() => fabric.getAsset('atlas/1', assetId)).toThrow('Asset does not exist or is inaccessible');
    // Removing is not repeatable: an entry that is already gone is refused, just as restoring one
    // that is present is refused below.
    expect(() => fabric.removeCatalogEntry('atlas/1', scopeId, assetId)).toThrow(
      'Material Library item does not exist or is deleted',
    );
    expect(() => fabric.setCatalogFavorite({ sessionId: 'atlas/1', scopeId, assetId, favorite: true })).toThrow(
      'Material Library item does not exist or is not editable',
    );

    fabric.restoreCatalogEntry('atlas/1', scopeId, assetId);
    expect(fabric.getAsset('atlas/1', assetId).collectionIds).toEqual([folderId]);
    // The only entry stands at revision 2 after one removal and one restoring, so a refused call
    // that counted as a change would show here.
    expect(database.prepare('SELECT revision FROM asset_fabric_catalog_entries').pluck().get()).toBe(2);
    expect(() => fabric.restoreCatalogEntry('atlas/1', scopeId, assetId)).toThrow(
      'Material Library item does not exist or is not deleted',
    );
    // The id is compared as given: a leading blank makes it invalid instead of being trimmed away.
    expect(() => fabric.removeCatalogEntry('atlas/1', scopeId, ` ${assetId}`)).toThrow('Asset identity is invalid');
  });

  test('cannot be changed by the session of another project', () => {
    const { fabric, ingest } = openAssetFabric('atlas/1', 'borneo/1');
    const { assetId } = ingest('atlas/1', 'cat');
    const scopeId = fabric.ensureSessionProject('atlas/1');
    const folderId = fabric.createCatalogFolder('atlas/1', scopeId, 'Pets');
    // The entry is not deleted, so restoring it would fail for its owner as well. That borneo/1
    // hears about the scope instead shows that the right to write is checked before the state of
    // the entry.
    for (const change of [
      () => fabric.removeCatalogEntry('borneo/1', scopeId, assetId),
      () => fabric.restoreCatalogEntry('borneo/1', scopeId, assetId),
      () => fabric.setCatalogFavorite({ sessionId: 'borneo/1', scopeId, assetId, favorite: true }),
      () => fabric.createCatalogFolder('borneo/1', scopeId, 'Mine'),
    ]) {
      expect(change).toThrow('Asset scope is not writable');
    }
    // These calls name a folder and no scope, so they fail with messages about the folder. Even an
    // empty list, which would only clear it, is refused.
    expect(() => fabric.setFolderMembers('borneo/1', folderId, [])).toThrow('does not exist or is inaccessible');
    expect(() => fabric.addFolderMembers('borneo/1', folderId, [assetId])).toThrow('is not editable');
    expect(() => fabric.removeFolderMembers('borneo/1', folderId, [assetId])).toThrow('is not editable');
  });
});

describe('a folder', () => {
  test('has one name in its library, blanks aside', () => {
    const { fabric } = openAssetFabric('atlas/1');
    const scopeId = fabric.ensurePersonalCatalog('atlas/1');
    const folderId = fabric.createCatalogFolder('atlas/1', scopeId, 'My pets');
    // Outer blanks go and inner runs shrink to one, which gives `My pets` again, so the existing
    // folder comes back. Upper and lower case still make different names.
    expect(fabric.createCatalogFolder('atlas/1', scopeId, ' My  pets ')).toBe(folderId);
    expect(fabric.createCatalogFolder('atlas/1', scopeId, 'my pets')).not.toBe(folderId);
    expect(fabric.listFolders('atlas/1', scopeId).map(({ name }) => name)).toEqual(['My pets', 'my pets']);
  });

  test('keeps its order, and gaps where members left', () => {
    const { database, fabric, ingest } = openAssetFabric('atlas/1');
    const [a, b, c, d] = ['a', 'b', 'c', 'd'].map((name) => ingest('atlas/1', name).assetId) as [string, ...string[]];
    const scopeId = fabric.ensureSessionProject('atlas/1');
    const folderId = fabric.createCatalogFolder('atlas/1', scopeId, 'Pets');
    // Ordinals start as c 0, a 1, b 2. Removing a leaves a gap at 1, and d is skipped because it
    // is no member yet. Adding b again keeps its 2, and d goes after the highest ordinal to 3;
    // numbering by the count of members would have given it 2, which b holds.
    fabric.setFolderMembers('atlas/1', folderId, [c!, a, b!]);
    fabric.removeFolderMembers('atlas/1', folderId, [a, d!]);
    fabric.addFolderMembers('atlas/1', folderId, [b!, d!]);
    const members = database
      .prepare('SELECT asset_id, ordinal FROM asset_fabric_folder_members ORDER BY ordinal')
      .raw();
    expect(members.all()).toEqual([
      [c, 0],
      [b, 2],
      [d, 3],
    ]);
    // Setting, removing and adding count as one revision each, however many assets they name.
    expect(fabric.listFolders('atlas/1', scopeId)).toMatchObject([{ revision: 3, memberCount: 3 }]);

    fabric.removeCatalogEntry('atlas/1', scopeId, a);
    expect(() => fabric.addFolderMembers('atlas/1', folderId, [a])).toThrow(
      'Asset does not belong to the target Catalog scope',
    );
    // Unlike adding, setting the members accepts an asset that has been removed from the library.
    fabric.setFolderMembers('atlas/1', folderId, [a]);
    // An empty list, a duplicate and 1,001 ids are refused for the list itself: the made-up ids in
    // the last case get the same message, not one about missing assets.
    for (const assetIds of [[], [a, a], Array.from({ length: 1_001 }, (_, n) => `${n}`)]) {
      expect(() => fabric.addFolderMembers('atlas/1', folderId, assetIds)).toThrow('Asset folder members are invalid');
    }
  });
});

describe('searching', () => {
  const names = (
    ...[fabric, sessionId, options]: [ReturnType<typeof library>['fabric'], string, AssetSearchOptions?]
  ) => fabric.searchAssets(sessionId, options).items.map(({ name }) => name);

  /** Four assets of one project, the last the newest. */
  function library() {
    const workspace = openAssetFabric('atlas/1', 'borneo/1');
    const { fabric, ingest } = workspace;
    // `Lake 50%` and `bear 500` differ only in a character that SQL treats as a wildcard. The
    // sides 1000 and 1049 are 4.9% apart and still square, 1000 and 1060 are 6% apart and
    // portrait. The width of the song is no number, so no orientation may find it.
    const assets = {
      lake: ingest('atlas/1', 'Lake 50%', { totalBytes: 5, metadata: { width: 1000, height: 1049 } }),
      bear: ingest('atlas/1', 'bear 500', { totalBytes: 9, metadata: { width: 1000, height: 1060 } }),
      song: ingest('atlas/1', 'Äther', { totalBytes: 7, kind: 'audio', metadata: { width: 'wide', height: 1 } }),
      road: ingest('atlas/1', 'a_road', {
        totalBytes: 1,
        metadata: { width: 3, height: 2 },
        listing: { description: 'To Rome' },
      }),
    };
    return { ...workspace, assets, scopeId: fabric.ensureSessionProject('atlas/1') };
  }

  test('filters', () => {
    const { fabric, assets, scopeId } = library();
    const { assetId, versionId } = assets.bear;
    const collectionId = fabric.createCatalogFolder('atlas/1', scopeId, 'Pets');
    fabric.addFolderMembers('atlas/1', collectionId, [assetId]);
    fabric.markVersionUsed('borneo/1', versionId);
    // Folder and star are made by atlas/1 but looked up from borneo/1 below, so both belong to the
    // library and not to the session.
    fabric.setCatalogFavorite({ sessionId: 'atlas/1', scopeId, assetId, favorite: true });

    // As raw LIKE patterns, `50%` would also find `bear 500`, and `_` would find all four. `ä`
    // needs folding beyond ASCII. In the query with the full-width letter, each word must match,
    // but one may do so in the description and the other in the name.
    const cases: [AssetSearchOptions, string[]][] = [
      [{ query: ' BEAR ' }, ['bear 500']],
      [{ query: '50%' }, ['Lake 50%']],
      [{ query: '_' }, ['a_road']],
      [{ query: 'rome' }, ['a_road']],
      [{ query: 'ä' }, ['Äther']],
      [{ query: 'rome ａ' }, ['a_road']],
      [{ kind: 'audio' }, ['Äther']],
      [{ orientation: 'square' }, ['Lake 50%']],
      [{ orientation: 'portrait' }, ['bear 500']],
      [{ orientation: 'landscape' }, ['a_road']],
      [{ usage: 'used' }, ['bear 500']],
      [{ usage: 'unused' }, ['a_road', 'Äther', 'Lake 50%']],
      [{ favoriteOnly: true, collectionId, scopeId }, ['bear 500']],
      [{ scopeId: fabric.ensurePersonalCatalog('atlas/1') }, []],
    ];
    // The options stand on both sides so that a failure shows which case it was.
    for (const [options, found] of cases)
      expect([options, names(fabric, 'borneo/1', options)]).toEqual([options, found]);
  });

  test('sorts', () => {
    const { fabric, assets, scopeId } = library();
    // The lake is used before the song, so `last_used` starts with the song. The two that were
    // never used follow, the newest first.
    fabric.markVersionUsed('atlas/1', assets.lake.versionId);
    fabric.markVersionUsed('atlas/1', assets.song.versionId);
    expect(names(fabric, 'atlas/1')).toEqual(['a_road', 'Äther', 'bear 500', 'Lake 50%']);
    expect(names(fabric, 'atlas/1', { sort: 'last_used' })).toEqual(['Äther', 'Lake 50%', 'a_road', 'bear 500']);
    expect(names(fabric, 'atlas/1', { sort: 'name' })).toEqual(['a_road', 'Äther', 'bear 500', 'Lake 50%']);
    expect(names(fabric, 'atlas/1', { sort: 'size' })).toEqual(['bear 500', 'Äther', 'Lake 50%', 'a_road']);
    fabric.setCatalogFavorite({ sessionId: 'atlas/1', scopeId, assetId: assets.bear.assetId, favorite: true });
    // Starring the bear does not count as an update, or it would now lead the default order.
    expect(names(fabric, 'atlas/1')[0]).toBe('a_road');
  });

  test('keeps the order of what has come together', () => {
    const { fabric, database, ingest } = openAssetFabric('atlas/1');
    for (let number = 1; number <= 9; number += 1) ingest('atlas/1', `${number}`);
    // With all times equal, only the tie-break is left: what was added last comes first. A tie
    // broken by the hashed ids would scramble the digits.
    database.exec(`UPDATE asset_fabric_catalog_entries SET updated_at = '2030-01-01T00:00:00.000Z'`);
    expect(names(fabric, 'atlas/1').join('')).toBe('987654321');
  });

  test('knows Chinese names, and numbers in names', () => {
    const { fabric, ingest } = openAssetFabric('atlas/1');
    for (const name of ['一张', '上海', '龙井 10', '北京', '龙井 2', '春茶海报 ＡＢＣ', '安吉'])
      ingest('atlas/1', name);
    // Chinese names follow their pinyin: an, bei, chun, long, shang, yi. Numbers compare by value,
    // so 2 comes before 10, which sorting by characters would reverse.
    const sorted = ['安吉', '北京', '春茶海报 ＡＢＣ', '龙井 2', '龙井 10', '上海', '一张'];
    expect(names(fabric, 'atlas/1', { sort: 'name' })).toEqual(sorted);
    // The page is cut from the sorted whole; sorting after the cut would return other names.
    expect(names(fabric, 'atlas/1', { sort: 'name', cursor: 2, limit: 2 })).toEqual(sorted.slice(2, 4));
    // The words of a query may come in any order, and full-width letters match plain ones in
    // either case.
    for (const query of ['海报 春茶', 'abc', '春 茶']) {
      expect([query, names(fabric, 'atlas/1', { query })]).toEqual([query, ['春茶海报 ＡＢＣ']]);
    }
    // Blanks within the name do not matter for a match, yet `龙井 10` stays out.
    expect(names(fabric, 'atlas/1', { query: '龙井2' })).toEqual(['龙井 2']);
  });

  test('lists what several libraries hold once, if asked to', () => {
    const { fabric, assets, scopeId } = library();
    // The hash is taken over the same request that is sent with it, before `inputHash` is added.
    const collect = { effectId: 'e', sourceVersionIds: [assets.bear.versionId] };
    fabric.collectToPersonalCatalog('atlas/1', { ...collect, inputHash: assetCollectInputHash(collect) });
    // Collecting adds a second entry in the personal library, so a plain search finds the bear
    // twice.
    expect(names(fabric, 'atlas/1', { query: 'bear' })).toHaveLength(2);
    const find = () => fabric.searchAssets('atlas/1', { query: 'bear', once: true }).items;
    expect(find()).toMatchObject([{ scopeId }]);
    // Its star is that of all of them.
    const [{ otherScopeIds = [] } = {}] = find();
    const star = (scope: string, favorite: boolean) =>
      fabric.setCatalogFavorite({ sessionId: 'atlas/1', scopeId: scope, assetId: assets.bear.assetId, favorite });
    expect(otherScopeIds).toHaveLength(1);
    // Set through the library that the merged item does not name as its own, the star still shows.
    star(otherScopeIds[0]!, true);
    expect(find()).toMatchObject([{ scopeId, favorite: true }]);
    // Cleared through the project library, although it was set through the personal one. If each
    // entry kept a star of its own and the search joined them, this would still be true.
    star(scopeId, false);
    expect(find()).toMatchObject([{ scopeId, favorite: false }]);
  });

  test('pages, and says when there is no more', () => {
    const { fabric } = library();
    expect(fabric.searchAssets('atlas/1', { limit: 3 })).toMatchObject({ items: { length: 3 }, nextCursor: 3 });
    expect(fabric.searchAssets('atlas/1', { limit: 3, cursor: 3 })).toEqual({ items: [expect.anything()] });
    // A page that takes in exactly the last of the four assets carries no cursor, so a full page
    // alone does not mean that more follows.
    expect(fabric.searchAssets('atlas/1', { limit: 4 }).nextCursor).toBeUndefined();
  });

  // The casts get values past the compiler that only a caller without types could send. Malformed
  // and unknown ids have separate messages, as with the scopes ` ` and `x`. The largest safe
  // integer is valid in itself, but a page starting there would end beyond the safe range.
  test.each<[AssetSearchOptions, string]>([
    [{ cursor: -1 }, 'Asset catalog cursor is invalid'],
    [{ limit: 51 }, 'Asset catalog limit must be 1–50'],
    [{ cursor: Number.MAX_SAFE_INTEGER }, 'Asset catalog cursor exceeds the safe range'],
    [{ scopeId: ' ' }, 'Asset catalog scopeId is invalid'],
    [{ scopeId: 'x' }, 'Asset scope does not exist or is inaccessible'],
    [{ kind: 'text' as 'file' }, 'Asset catalog kind is invalid'],
    [{ orientation: 'round' as 'square' }, 'Asset catalog orientation is invalid'],
    [{ usage: 'often' as 'used' }, 'Asset catalog usage is invalid'],
    [{ sort: 'random' as 'name' }, 'Asset catalog sort is invalid'],
    [{ collectionId: '' }, 'Asset catalog collectionId is invalid'],
    [{ collectionId: 'x' }, 'Asset catalog collection does not exist or is inaccessible'],
    [{ query: 'x'.repeat(121) }, 'Asset catalog query is too long'],
  ])('refuses %j', (options, message) => {
    // The catalog is empty, so the options are refused on their own account and not for what a
    // search would find.
    const { fabric } = openAssetFabric('atlas/1');
    expect(() => fabric.searchAssets('atlas/1', options)).toThrow(message);
  });
});
