import { expect, it } from 'vitest';
import { restoredTables } from '../modules/project-package/portable-project-restore.js';
import { deliberateLosses, leftInPackage, portableSelections } from '../project-folder/portable-selections.js';
import { openInstallation } from '../testing/portable-project-fixture.js';

it('takes every table along that goes with a project, a canvas or a conversation, or says why not', () => {
  const { database } = openInstallation();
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
  expect(ofProject).toContain('memories');
  expect(ofProject.filter((table) => !listed.includes(table))).toEqual([]);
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
  remember.run(null, 'user', null, 'Writes in short sentences');
  const memories = () => app.rows('memories').map(({ id: _, ...memory }) => memory);
  const before = memories();
  services.projectDeletion.delete(projectId);
  expect(memories()).toHaveLength(1);
  expect(app.open(root).projectId).toBe(projectId);
  expect(memories()).toEqual(expect.arrayContaining(before));
  expect(database.prepare("SELECT count(*) FROM memory_fts WHERE memory_fts MATCH 'numbered'").pluck().get()).toBe(1);
});
