/*
 * Checks the material library from `list` down to the database, with the real repositories, usage
 * index and asset fabric over two projects, "cats" and "dogs". The database, the service and the
 * scope ids are built anew before each test, so nothing carries over. The tests ingest assets, add
 * folders or cards, and then compare what `list` returns for a conversation. The copy is fixed to
 * English, so labels can be compared as plain text.
 */
import { beforeEach, expect, it } from 'vitest';
import { persistedWorkspaceCopy } from '../../../shared/copy/persisted-workspace-copy.js';
import { insertRow } from '../../infrastructure/sqlite/insert-row.js';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import { assetFabricIn } from '../asset-fabric/asset-fabric-fixture.js';
import { SQLiteMaterialLibraryRepository } from '../assets/sqlite-material-library-repository.js';
import { ProjectWorkspaceQueryService } from '../workspace/project-workspace-query-service.js';
import { SQLiteProjectWorkspaceReadRepository } from '../workspace/sqlite-project-workspace-read-repository.js';
import { MaterialLibraryQueryService } from './material-library-query-service.js';
import { VersionUsageIndex } from './version-usage-index.js';

let assets: ReturnType<typeof assetFabricIn>;
let library: MaterialLibraryQueryService;
let scopes: Record<'cats' | 'dogs' | 'personal', string>;
beforeEach(() => {
  // The part before the slash is the project, so `cats/1` is a conversation of the project "cats".
  assets = assetFabricIn(createWorkspaceDatabase(), ['cats/1', 'dogs/1']);
  const { database, fabric } = assets;
  scopes = {
    cats: fabric.ensureSessionProject('cats/1'),
    dogs: fabric.ensureSessionProject('dogs/1'),
    personal: fabric.ensurePersonalCatalog('cats/1'),
  };
  const repository = new SQLiteMaterialLibraryRepository(database);
  library = new MaterialLibraryQueryService({
    projectWorkspaces: new ProjectWorkspaceQueryService(new SQLiteProjectWorkspaceReadRepository(database)),
    assetFabric: fabric,
    usage: new VersionUsageIndex(database, repository),
    repository,
    copy: (...copy) => persistedWorkspaceCopy('en-US', ...copy),
  });
});

/** A card with these versions on a canvas of "cats". */
function addCard(vevaviId: string, versionIds: string[], row: { trashed_at?: string } = {}) {
  const items = versionIds.map((versionId) => ({ id: versionId, assetRef: { assetId: '', versionId, shape: 'file' } }));
  const id = crypto.randomUUID();
  // `row` is spread last, so a test can add `trashed_at`; otherwise the inserted row does not name
  // that column.
  const place = { vevavi_id: vevaviId, kind: 'artifact', x: 0, y: 0, ...row };
  insertRow(assets.database, 'vevavi_nodes', { id, data_json: JSON.stringify({ items }), ...place });
}

it('says where files have come from: those of the user are theirs, whichever way they came', () => {
  // Each asset is named after its provider, so the result reads as a map from provider to label.
  // No `sourceItemId` is given, so the provider alone decides, and `pi.project-file`, being in
  // neither group, falls through to the agent.
  for (const provider of ['local.import', 'workspace.external', 'pi.project-file', 'builtin.image.transform.sharp']) {
    assets.ingest('cats/1', provider, { metadata: { provider } });
  }
  const sources = library.list('cats/1').items.map(({ name, sourceLabel }) => [name, sourceLabel]);
  expect(Object.fromEntries(sources)).toEqual({
    'local.import': 'Local import',
    'workspace.external': 'Local import',
    'pi.project-file': 'Agent generated',
    'builtin.image.transform.sharp': 'Edited on this computer',
  });
});

it('lists what the conversation may read, and offers its own libraries', () => {
  const { ingest, fabric } = assets;
  // A height of 0 is no usable size and has to vanish from the item, while the width of 640 stays.
  const metadata = { provider: 'local.import', width: 640, height: 0, isDamaged: true };
  const cat = ingest('cats/1', 'cat', { metadata });
  const dog = ingest('dogs/1', 'dog');
  // Both folders get the same name, so only the scope and `projectName` tell them apart on the
  // page.
  const folderId = fabric.createCatalogFolder('cats/1', scopes.cats, 'Best');
  fabric.addFolderMembers('cats/1', folderId, [cat.assetId]);
  const othersId = fabric.createCatalogFolder('dogs/1', scopes.dogs, 'Best');
  fabric.addFolderMembers('dogs/1', othersId, [dog.assetId]);

  // A blank query and a false `favoriteOnly` count as not asked for: `toEqual` would fail if the
  // page carried either of them.
  const page = library.list('cats/1', { query: ' ', favoriteOnly: false });
  // The library of "dogs" is missing from `scopes`, though its folder and its item are listed: it
  // can be read but not managed.
  expect(page).toEqual({
    sessionId: 'cats/1',
    scopes: [
      { id: scopes.personal, kind: 'personal', name: 'Local personal asset library', manageable: true },
      { id: scopes.cats, kind: 'project', name: 'cats', manageable: true },
    ],
    sort: 'recent',
    cursor: 0,
    limit: 40,
    collections: [
      { id: folderId, scopeId: scopes.cats, name: 'Best', memberCount: 1, manageable: true },
      { id: othersId, scopeId: scopes.dogs, name: 'Best', memberCount: 1, manageable: false, projectName: 'dogs' },
    ],
    items: [expect.objectContaining(dog), expect.objectContaining(cat)],
  });
  // A folder of another project can be opened by its id, even though naming that project's scope
  // throws.
  expect(library.list('cats/1', { collectionId: othersId }).items).toMatchObject([dog]);
  const [dogItem, catItem] = page.items;
  expect(dogItem).toMatchObject({ deletable: false, sourceLabel: 'Agent generated', scopeId: scopes.dogs });
  expect(catItem).toMatchObject({
    name: 'cat',
    fileName: 'cat',
    width: 640,
    isDamaged: true,
    deletable: true,
    sourceLabel: 'Local import',
    collectionIds: [folderId],
    usedByVevavies: [],
  });
  // `toMatchObject` passes over extra keys, so the absence of the height needs a check of its own.
  expect(catItem).not.toHaveProperty('height');
});

it('names each canvas once that uses a version, the one changed last first', () => {
  const { ingest, database } = assets;
  const [cat, kitten] = [ingest('cats/1', 'cat'), ingest('cats/1', 'kitten')];
  // This canvas is archived as well as the one changed last: it is still named as a user of the
  // version, and comes first.
  const times = { created_at: '', updated_at: '2040-01-01T00:00:00.000Z', archived_at: '2040-01-01T00:00:00.000Z' };
  insertRow(database, 'canvases', { id: 'new', project_id: 'cats', title: 'New', ...times });
  addCard('cats/canvas', [cat.versionId, kitten.versionId]);
  // Puts the cat on a second card of the same canvas, which must still be named only once.
  addCard('cats/canvas', [cat.versionId]);
  addCard('cats/canvas', [kitten.versionId], { trashed_at: '' });
  addCard('new', [cat.versionId]);

  const usage = (sessionId: string) =>
    Object.fromEntries(library.list(sessionId).items.map(({ name, usedByVevavies }) => [name, usedByVevavies]));
  const old = { vevaviId: 'cats/canvas', title: 'cats/canvas' };
  expect(usage('cats/1')).toEqual({ cat: [{ vevaviId: 'new', title: 'New' }, old], kitten: [old] });
  // The other project lists the same versions but sees no canvases, because usage is looked up for
  // the project of the asking conversation.
  expect(usage('dogs/1')).toEqual({ cat: [], kitten: [] });
  // The index has already answered for these versions, so this shows that it notices rows deleted
  // directly in the database, without being told.
  database.exec("DELETE FROM vevavi_nodes WHERE vevavi_id = 'cats/canvas'");
  expect(usage('cats/1')).toEqual({ cat: [{ vevaviId: 'new', title: 'New' }], kitten: [] });
});

it('pages and searches as it is asked, in libraries of the project', () => {
  for (const name of ['a', 'b', 'c']) assets.ingest('cats/1', name);
  // `as const` keeps `name` a literal type that the options accept. The same object serves as the
  // expectation below, since the page repeats what was asked for.
  const options = { scopeId: scopes.cats, sort: 'name', limit: 2 } as const;
  // Three assets with a limit of 2 leave one over, and `nextCursor` is the place from which to go
  // on.
  expect(library.list('cats/1', options)).toMatchObject({
    ...options,
    nextCursor: 2,
    items: [{ name: 'a' }, { name: 'b' }],
  });
  // Of the three names at most `c` can match, so starting at 2 leaves nothing and there is no next
  // page. The query comes back trimmed, with its case kept.
  const last = library.list('cats/1', { ...options, cursor: 2, query: ' C ' });
  expect(last).toMatchObject({ cursor: 2, query: 'C', items: [] });
  expect(last).not.toHaveProperty('nextCursor');
  expect(() => library.list('cats/1', { scopeId: scopes.dogs })).toThrow(
    'Material Library scope does not belong to the current Project',
  );
  // `list` hands the limit on without checking it, so this refusal comes from the search beneath;
  // the scope error above is thrown by `list` itself before it searches.
  expect(() => library.list('cats/1', { limit: 51 })).toThrow('Asset catalog limit must be 1–50');
  expect(() => library.list('gone')).toThrow('Session or Project does not exist');
});
