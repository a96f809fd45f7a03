/*
 * Checks that no table of a project is forgotten when it is packed, restored or replaced. The
 * first test compares the live schema with the hand-kept lists, so a new table that belongs to a
 * project fails until it is listed. The second takes memories through deletion and reopening. The
 * last fills the tables whose foreign keys can block a deletion, and then has the repository
 * forget the project's records.
 */
import { expect, it } from 'vitest';
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { restoredTables } from '../modules/project-package/portable-project-restore.js';
import { SQLitePortableProjectRestoreRepository } from '../modules/project-package/sqlite-portable-project-restore-repository.js';
import { deliberateLosses, leftInPackage, portableSelections } from '../project-folder/portable-selections.js';
import { openInstallation } from '../testing/portable-project-fixture.js';
import { Person } from './person-fixture.js';

it('takes every table along that goes with a project, a canvas or a conversation, or says why not', () => {
  const { database } = openInstallation();
  // Asks SQLite itself which tables belong to a project: those with one of the named columns, and
  // those with a foreign key to one of the named tables, whatever the column is called.
  const ofProject = database
    .prepare<[], string>(
      `SELECT DISTINCT entry.name FROM sqlite_schema AS entry
       WHERE type = 'table' AND (
         EXISTS (
           SELECT 1 FROM pragma_table_info(entry.name)
           WHERE name IN ('project_id', 'owner_project_id', 'vevavi_id', 'session_id', 'run_id', 'node_id')
         ) OR EXISTS (
           SELECT 1 FROM pragma_foreign_key_list(entry.name)
           WHERE "table" IN ('projects', 'canvases', 'sessions', 'vevavi_nodes', 'agent_runs')
         )
       ) AND entry.name <> 'migration_journal' ORDER BY entry.name`,
    )
    .pluck()
    .all();
  const listed = [...Object.keys(portableSelections), ...Object.keys(deliberateLosses)];
  // Guards against a query that finds nothing, because the comparison after it would pass for an
  // empty list too.
  expect(ofProject).toContain('memories');
  expect(ofProject.filter((table) => !listed.includes(table))).toEqual([]);
  // Keys are unique within each object, so a smaller set means that some table is in both lists,
  // taken along and given up at once.
  expect(new Set(listed).size).toBe(listed.length);
  // And whoever opens the project gets all of it again, or the list says why not.
  const isRestored = (table: string) => (restoredTables as readonly string[]).includes(table);
  const notRestored = Object.keys(portableSelections).filter((table) => !isRestored(table));
  expect(notRestored.sort()).toEqual(Object.keys(leftInPackage).sort());
});

it('gives back what the agent remembers of a project', () => {
  const app = openInstallation();
  const { services, database } = app;
  const { projectId } = services.workspaceCreation.createManagedProject('Film');
  const root = app.rootOf(projectId);
  const remember = database.prepare(
    `INSERT INTO memories (project, target, category, content, created, last_referenced)
     VALUES (?, ?, ?, ?, '2026-05-01', '2026-06-01')`,
  );
  remember.run(projectId, 'memory', 'convention', 'Shots are numbered by scene');
  // Belongs to no project, so it must outlive the deletion; it is the one row counted after it.
  remember.run(null, 'user', null, 'Writes in short sentences');
  // The id is left out, since the comparison is about what is remembered and not about which row
  // holds it.
  const memories = () => app.rows('memories').map(({ id: _, ...memory }) => memory);
  const before = memories();
  services.projectDeletion.delete(projectId);
  expect(memories()).toHaveLength(1);
  expect(app.open(root).projectId).toBe(projectId);
  expect(memories()).toEqual(expect.arrayContaining(before));
  // The word occurs in one memory, so a count of 1 shows that the search index has the restored
  // row, and has it once.
  expect(database.prepare("SELECT count(*) FROM memory_fts WHERE memory_fts MATCH 'numbered'").pluck().get()).toBe(1);
});

/** A row that refers to others which are there. */
function insertAnyRow(database: SQLiteConnection, table: string): void {
  // Takes the columns that need a value: those that are NOT NULL, belong to the primary key or
  // refer to another table. The rest keep their defaults.
  const columns = database
    .prepare<[], { name: string; type: string; parent: string | null; key: string | null }>(
      `SELECT name, type, "table" AS parent, "to" AS key FROM pragma_table_info('${table}')
       LEFT JOIN pragma_foreign_key_list('${table}') ON "from" = name WHERE "notnull" OR pk OR parent IS NOT NULL`,
    )
    .all();
  // A reference is filled from the first row of its parent table, and is NULL if that table is
  // empty. Other columns get 'any' when they are TEXT and 1 otherwise.
  const values = columns.map(({ type, parent, key }) => {
    if (parent) return `(SELECT ${key} FROM ${parent} LIMIT 1)`;
    return type === 'TEXT' ? "'any'" : '1';
  });
  const names = columns.map(({ name }) => name);
  // Filler such as 'any' would break a CHECK that allows only certain words. Foreign keys are not
  // switched off by this.
  database.pragma('ignore_check_constraints = ON');
  database.exec(`INSERT INTO ${table} (${names.join()}) VALUES (${values.join()})`);
  database.pragma('ignore_check_constraints = OFF');
}

it('lets a newer state of a project take the place of everything that holds on to what is gone', async () => {
  const me = new Person();
  me.create('Film');
  const { id: projectId } = me.projects[0]!;
  const vevaviId = me.canvasesOf(projectId)[0]!;
  const { nodeId, versionId } = await me.paint(vevaviId, 'Sea');
  const crop = { left: 0, top: 0, width: 2, height: 2 };
  await me.beginWork(vevaviId, nodeId).transform({ versionId, format: 'png', crop });
  const { database, services } = me.app;
  const sessionId = me.sessionOf(vevaviId);
  const scopeId = services.assetFabric.ensureSessionProject(sessionId);
  const collectionId = services.assetFabric.createCatalogFolder(sessionId, scopeId, 'Seas');
  const [picture] = me.picturesOf(projectId);
  services.assetFabric.addFolderMembers(sessionId, collectionId, [picture!.assetId]);
  // With RESTRICT or NO ACTION, a row that still refers to a parent stops the deletion of that
  // parent. These are the tables that have to be cleared or detached in the right order.
  const holding = database
    .prepare<[], string>(
      `SELECT DISTINCT entry.name FROM sqlite_schema AS entry, pragma_foreign_key_list(entry.name)
       WHERE type = 'table' AND on_delete IN ('RESTRICT', 'NO ACTION')`,
    )
    .pluck()
    .all();
  expect(holding).toContain('artifact_object_manifests');
  for (const table of holding) {
    // Tables that the work above has filled keep their real rows; the others get one made-up row,
    // so that none goes untested for being empty.
    if (me.app.rows(table).length === 0) insertAnyRow(database, table);
  }
  // Empty maps say that the newer state brings none of the old records along, which makes
  // everything in the project something to forget.
  const nothing = new Map<unknown, string>();
  const brought = {
    vevavi: nothing,
    node: nothing,
    revision: nothing,
    session: nothing,
    message: nothing,
    run: nothing,
  };
  const repository = new SQLitePortableProjectRestoreRepository(database);
  const runs = me.app.rows('agent_runs');
  database.transaction(() => repository.forgetRecords(projectId, { ...brought, artifact: nothing, family: nothing }))();
  expect(database.pragma('foreign_key_check')).toEqual([]);
  // The canvas is gone, but the rows of agent_runs are the same as before, down to their columns.
  expect([me.canvasesOf(projectId), me.app.rows('agent_runs')]).toEqual([[], runs]);
});
