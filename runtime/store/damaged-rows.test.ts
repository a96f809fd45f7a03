/*
 * Damages stored JSON, or starts from a workspace of an earlier schema, and checks that the rest
 * stays usable. The first test finds the JSON columns in the schema itself, spoils one of them in
 * a fresh project and runs the whole round of daily work on it, gathering failures by column. The
 * other two open a store on an earlier database and look at what the upgrade leaves there: a
 * notice about a value it could not read, and references to assets for pictures that had none.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as turn } from 'node:timers/promises';
import { expect, it } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { messageOf } from '../../shared/values/message-of.js';
import { openSQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { writeEarlierWorkspace } from '../testing/earlier-workspace.js';
import { openInstallation } from '../testing/portable-project-fixture.js';
import { createWorkspaceStore } from './store.js';

/** A project in which each table with JSON has a row. */
function openFilm() {
  const app = openInstallation();
  const { services, database } = app;
  const project = services.workspaceCreation.createManagedProject('Film');
  const { vevaviId, sessionId } = project;
  app.addText(vevaviId, 'Brief', 'One jar');
  const pictureId = app.importFile(sessionId, 'sky.png', 'sky');
  const references = [{ nodeId: pictureId, marker: '[1]', title: 'Sky' }];
  services.conversationTimeline.addMessage({
    sessionId,
    role: 'user',
    kind: 'message',
    content: 'Bluer',
    references,
  });
  // Written by SQL with both JSON columns filled, since the damage below skips NULL and would
  // otherwise test nothing in this table.
  database
    .prepare(
      `INSERT INTO agent_runs (id, session_id, owner_project_id, owner_vevavi_id, kernel, title, status, progress,
         approval_json, context_json, created_at, updated_at)
       VALUES ('run', ?, ?, ?, 'pi', 'Bluer', 'completed', 100, '{"localPath":1}', '{"localPath":1}', '2030', '2030')`,
    )
    .run(sessionId, project.projectId, vevaviId);
  return { ...app, ...project };
}

/** What everybody does with a project, from looking at it to opening its folder again. */
function work({ services, projectId, vevaviId, sessionId, ...app }: ReturnType<typeof openFilm>): void {
  const shown = services.vevaviStateReads.getVevavi(vevaviId);
  expect(shown.nodes).toHaveLength(2);
  services.sessionActivation.activateSession(sessionId);
  const { sessions } = services.conversationSessionQueries.snapshot();
  const { activeSession } = services.activeWorkspaceQueries.snapshot(sessions);
  expect(activeSession?.messages.at(-1)?.content).toBe('Bluer');
  expect(services.assetFabric.searchAssets(sessionId, {}).items).toHaveLength(1);

  app.addText(vevaviId, 'Shot 1', 'Rain');
  services.vevaviNodeTrash.remove(vevaviId, [shown.nodes[0]!.id]);
  services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
  services.workspaceCatalogLifecycle.renameVevavi(vevaviId, 'Storyboard');
  // Two cards from the setup and Shot 1 make three; the removed one counts again because the undo
  // has brought it back.
  expect(services.vevaviStateReads.getVevavi(vevaviId)).toMatchObject({ title: 'Storyboard', nodes: { length: 3 } });

  // The root is asked for while the project is still listed. After the deletion its folder alone
  // has to give back the three cards and the message.
  const root = app.rootOf(projectId);
  services.projectDeletion.delete(projectId);
  const opened = app.open(root);
  expect(services.vevaviStateReads.getVevavi(opened.vevaviId).nodes).toHaveLength(3);
  expect(app.rows('messages').at(-1)?.content).toBe('Bluer');
}

it('a damaged value hides nothing but itself', () => {
  // This project serves only to read the schema; a column that is added later is found and tested
  // without a change here.
  const { database } = openFilm();
  // An underscore stands for any character in LIKE, so it is escaped to match only names that
  // really end in _json.
  const columns = database
    .prepare<[], { table: string; column: string }>(
      `SELECT entry.name AS "table", info.name AS "column"
       FROM sqlite_schema AS entry JOIN pragma_table_info(entry.name) AS info
       WHERE entry.type = 'table' AND info.name LIKE '%\\_json' ESCAPE '\\'`,
    )
    .all();
  const faults = columns.flatMap(({ table, column }) => {
    // A new installation for each column, so that a failure can come only from the one value
    // damaged in it.
    const film = openFilm();
    // As a fault of the disk would do it.
    film.database.pragma('ignore_check_constraints = ON');
    // The text breaks off inside a key, so JSON.parse throws on it. Rows with NULL keep their
    // NULL, which is no damage.
    film.database.exec(`UPDATE ${table} SET ${column} = '{"localPath":"/a","ti' WHERE ${column} IS NOT NULL`);
    film.database.pragma('ignore_check_constraints = OFF');
    try {
      work(film);
      return [];
    } catch (error) {
      // Collected instead of thrown, so that one run names all columns that fail and not just the
      // first.
      return [`${table}.${column}: ${messageOf(error)}`];
    }
  });
  expect(faults).toEqual([]);
});

it('one that an upgrade has set aside is named beside its canvas, once', async () => {
  const path = join(temporaryFolder(), 'workspace.sqlite');
  writeEarlierWorkspace(path, { schemaVersion: 4 });
  const database = openSQLiteConnection(path);
  database.exec("UPDATE vevavi_nodes SET data_json = '{', file_path = 'Heron.md' WHERE id = 'heron'");
  // The first start upgrades the database and leaves the notice; the second finds it upgraded and
  // must not add another. Closing the store leaves the connection open, which the next round and
  // the query need.
  for (let start = 0; start < 2; start += 1) {
    createWorkspaceStore(database).close();
    // Gives the event loop a turn, so that work put off by the start can run before the messages
    // are counted.
    await turn();
  }
  const told = "SELECT content FROM messages WHERE id LIKE 'notice.%' AND content LIKE '%Heron%'";
  expect(database.prepare(told).pluck().all()).toEqual([
    expect.stringContaining('the canvas “Studies” of the Project “Herons”, a part of the card “Heron”'),
  ]);
  database.close();
});

it('pictures that are older than the catalog of assets are shown after the upgrade', () => {
  const folder = temporaryFolder();
  const path = join(folder, 'workspace.sqlite');
  writeEarlierWorkspace(path, { schemaVersion: 2 });
  const localPath = join(folder, 'heron.png');
  writeFileSync(localPath, 'heron');
  const database = openSQLiteConnection(path);
  const items = [
    { id: 'drawn', name: 'heron.png', kind: 'image', localPath },
    { id: 'lost', name: 'a.png', kind: 'image', localPath: '/lost' },
  ];
  database
    .prepare("UPDATE vevavi_nodes SET data_json = ? WHERE id = 'heron'")
    .run(JSON.stringify({ title: 'Heron', items }));
  const { services, close } = createWorkspaceStore(database);
  // Both pictures are still on the card in their old order, but only the one whose file was
  // written above has got an assetRef.
  const [drawn, lost] = services.vevaviDocuments.findNodeRecord('studies', 'heron')!.data.items!;
  expect(lost!.assetRef).toBeUndefined();
  const replica = services.assetFabric.resolveReplicaForRuntime('talk', drawn!.assetRef!.versionId);
  expect(replica).toMatchObject({ state: 'available', runtimeLocator: localPath });
  close();
  database.close();
});
