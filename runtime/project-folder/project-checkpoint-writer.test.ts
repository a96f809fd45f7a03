/*
 * Checks that a checkpoint which the writer builds on a copy of the last one holds the same as one
 * written from the start. A fixture sets up a workspace with two projects. Its save raises the
 * revision and goes through the writer, while its fresh writes beside the writer with the same
 * request and then puts the writer's file back. Tables, row numbers and counts of both are
 * compared, and the change counter in the header of the SQLite file tells which way a save has
 * taken.
 */
import {
  linkSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, it } from 'vitest';
import { openSQLiteConnection, type SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { createWorkspaceDatabase } from '../testing/workspace-database.js';
import { writeProjectCheckpoint } from './project-checkpoint.js';
import { ProjectCheckpointWriter } from './project-checkpoint-writer.js';
import { createProject, noon } from './project-fixture.js';

function setUp() {
  const project = createProject(createWorkspaceDatabase());
  const { database, projectRoot, insert } = project;
  const times = { created_at: noon, updated_at: noon };
  insert('projects', { id: 'other', name: 'Other', ...times });
  insert('canvases', { id: 'other canvas', project_id: 'other', title: 'Other', ...times });
  const path = join(projectRoot, '.ambrel/project-state.sqlite');
  const writer = new ProjectCheckpointWriter(database);
  const request = { projectId: 'project', projectRoot, revision: 1, updatedAt: noon };
  // The revision rises before the write, so the first save has revision 2, and a later fresh
  // repeats that of the last save.
  const save = () => {
    request.revision += 1;
    return writer.write(request).counts;
  };
  return {
    ...project,
    path,
    save,
    prepare: () => writer.prepare('project'),
    /** What a checkpoint from the start has at this moment. The one that is there stays. */
    fresh: () => {
      // The second name holds on to the file while another takes its path. Renamed back, it has
      // the same inode, size and modification time, so the writer still knows it; a copy would
      // have a new inode and force the next save to begin from the start.
      linkSync(path, `${path}.kept`);
      const { counts } = writeProjectCheckpoint({ ...request, source: database });
      const content = readContent(path);
      renameSync(`${path}.kept`, path);
      return { counts, content };
    },
  };
}

function readContent(path: string) {
  // Switching to WAL would write to the header of the file, and the writer would then no longer
  // recognise it.
  const checkpoint = openSQLiteConnection(path, { journalMode: 'DELETE' });
  const definitions = checkpoint.prepare<[], { name: string; sql: string }>(
    `SELECT name, sql FROM sqlite_schema WHERE type = 'table' ORDER BY name`,
  );
  // The rowid is compared too, because an update removes and copies rows by that number.
  const content = definitions
    .all()
    .map(({ name, sql }) => ({ sql, rows: checkpoint.prepare(`SELECT rowid, * FROM ${name} ORDER BY rowid`).all() }));
  // An update leaves out the check of the whole file, so it is made here.
  const integrity = checkpoint.pragma('integrity_check', { simple: true });
  checkpoint.close();
  expect(integrity).toBe('ok');
  return content;
}

/** How often the file was changed since it was made: more often with each checkpoint that began as a copy of the last. */
const countChanges = (path: string) => readFileSync(path).readUInt32BE(24);

/** Gives the same numbers each time. */
function createRandom(seed: number): (limit: number) => number {
  let state = seed;
  return (limit) => {
    // The product stays below 2^53 and is therefore exact. Seed 1 gives the state 48271 first, and
    // with a limit of 12 the answer 7. A seed of 0 would stay 0.
    state = (state * 48_271) % 2_147_483_647;
    return state % limit;
  };
}

/** What may happen in a workspace, on few rows, so that much of it meets. Some of it is refused by the database. */
function changeAtRandom(database: SQLiteConnection, random: (limit: number) => number): void {
  const id = random(12);
  const [canvas, session] = [['canvas', 'other canvas'][random(2)], `session-${random(4)}`];
  // Up to 8,999 letters, so that some rows need more than one page of 4,096 bytes and others fit
  // into one.
  const json = JSON.stringify({ title: random(100), localPath: '/home/me', items: 'x'.repeat(random(9_000)) });
  const changes: [string, ...unknown[]][] = [
    [
      `INSERT INTO vevavi_nodes (id, vevavi_id, kind, x, y, data_json) VALUES (?, ?, 'text', 0, 0, ?)`,
      id,
      canvas,
      json,
    ],
    ['UPDATE vevavi_nodes SET data_json = ?, kind = ? WHERE id = ?', json, ['text', 'operation'][random(2)], id],
    ['UPDATE vevavi_nodes SET x = x + 1 WHERE vevavi_id = ?', canvas],
    ['DELETE FROM vevavi_nodes WHERE id = ?', id],
    [
      `INSERT INTO vevavi_revisions (id, vevavi_id, reason, snapshot_json, created_at) VALUES (?, ?, '', ?, '')`,
      id,
      canvas,
      json,
    ],
    ['UPDATE vevavi_revisions SET snapshot_json = ? WHERE id = ?', json, id],
    ['DELETE FROM vevavi_revisions WHERE id = ?', id],
    ['INSERT OR REPLACE INTO vevavi_edges (id, vevavi_id, source, target) VALUES (?, ?, 1, 2)', id, canvas],
    [
      `INSERT INTO sessions (id, project_id, vevavi_id, title, goal, status, created_at, updated_at)
       SELECT ?, project_id, id, '', '', 'ready', '', '' FROM canvases WHERE id = ?`,
      ...[session, canvas],
    ],
    ['DELETE FROM sessions WHERE id = ?', session],
    [
      `INSERT INTO messages (id, session_id, role, kind, content, created_at) VALUES (?, ?, 'user', 'message', ?, '')`,
      ...[id, session, json],
    ],
    [
      `INSERT INTO agent_runs (id, session_id, owner_project_id, owner_vevavi_id, kernel, node_id, title, status, progress,
         created_at, updated_at)
       SELECT ?, id, project_id, vevavi_id, 'pi', ?, '', 'completed', 100, '', '' FROM sessions WHERE id = ?`,
      ...[id, random(12), session],
    ],
    ['UPDATE projects SET name = ?', json],
  ];
  const [statement, ...values] = changes[random(changes.length)]!;
  try {
    database.prepare(statement).run(...values);
  } catch (error) {
    // A duplicate id may be refused, but any other error, such as an unknown column, fails the
    // test.
    expect(String(error)).toMatch(/constraint failed/);
  }
}

it.each([1, 2])('has after any changes what one from the start has (%i)', (seed) => {
  const { database, path, save, fresh } = setUp();
  const random = createRandom(seed);
  const changeOften = () => {
    // Makes one change more than the number drawn: 7 gives eight.
    for (let count = random(12); count >= 0; count -= 1) changeAtRandom(database, random);
  };
  let updates = 0;
  for (let round = 0; round < 60; round += 1) {
    changeOften();
    if (random(4) === 0) {
      // What is rolled back must not show in the next checkpoint, even though its rows were
      // touched in between.
      database.exec('BEGIN');
      changeOften();
      database.exec('ROLLBACK');
    }
    // Before the first save there is no file to read, and nothing exceeds Infinity, so that round
    // never counts as an update.
    const changesBefore = round > 0 ? countChanges(path) : Infinity;
    const counts = save();
    if (countChanges(path) > changesBefore) updates += 1;
    expect({ counts, content: readContent(path) }).toEqual(fresh());
  }
  // A failed update silently falls back to writing from the start, which would satisfy the
  // comparison above; this shows that the short way was really taken.
  expect(updates).toBeGreaterThan(30);
});

type Project = ReturnType<typeof setUp>;

it.each<[string, (project: Project) => void]>([
  ['the last one was cut', ({ path }) => truncateSync(path, 8_192)],
  ['another file has taken its place', ({ path }) => writeFileSync(path, 'x'.repeat(9_000))],
  ['it was deleted', ({ path }) => rmSync(path)],
  [
    'another program has changed it',
    ({ path }) => {
      const checkpoint = openSQLiteConnection(path, { journalMode: 'DELETE' });
      checkpoint.exec(`UPDATE vevavi_nodes SET data_json = '[]'`);
      checkpoint.close();
    },
  ],
  [
    'another connection has written to the workspace',
    ({ database }) => {
      const other = openSQLiteConnection(database.name);
      other.exec(`UPDATE vevavi_nodes SET data_json = '[]'`);
      other.close();
    },
  ],
  [
    'its rows may have been taken back',
    ({ database, save }) => {
      // The checkpoint saved here holds rows that the rollback then takes back, so the next must
      // not build on it.
      database.exec(`BEGIN; UPDATE vevavi_nodes SET data_json = '[]'`);
      save();
      database.exec('ROLLBACK');
    },
  ],
  [
    'a canvas came from another project',
    ({ database }) => database.exec(`UPDATE canvases SET project_id = 'project' WHERE id = 'other canvas'`),
  ],
])('is written from the start when %s', (_, happen) => {
  const project = setUp();
  const { insert, path, save, fresh } = project;
  // This node comes to the project when its canvas does, without a change of its own. The update
  // then counts one row fewer than the project owns, and is given up.
  insert('vevavi_nodes', { id: 'other', vevavi_id: 'other canvas', kind: 'text', x: 0, y: 0, data_json: '{}' });
  // The first is written from the start and the others raise the counter of its copies, so that a
  // new start shows as a lower number.
  for (let count = 0; count < 5; count += 1) save();
  const changes = countChanges(path);
  happen(project);
  const counts = save();
  expect(countChanges(path)).toBeLessThan(changes);
  expect({ counts, content: readContent(path) }).toEqual(fresh());
});

it('begins with a copy that was made ahead, when there is much to copy', async () => {
  const { database, insert, path, save, prepare, fresh } = setUp();
  const snapshot = JSON.stringify('x'.repeat(10_000_000));
  insert('vevavi_revisions', {
    id: 'large',
    vevavi_id: 'canvas',
    reason: '',
    snapshot_json: snapshot,
    created_at: noon,
  });
  save();
  const changes = countChanges(path);
  // Needs the save before it, since the writer prepares nothing for a project whose checkpoint it
  // doesn't know.
  await prepare();
  const [spare] = readdirSync(dirname(path)).filter((name) => name.includes('.tmp-'));
  const { ino } = statSync(join(dirname(path), spare!));
  // Comes after the copy was made, so the save has to bring this row over.
  database.exec(`UPDATE vevavi_nodes SET x = 7`);
  const counts = save();
  // The spare file itself has become the checkpoint, by being moved and not copied again.
  expect(statSync(path).ino).toBe(ino);
  expect(countChanges(path)).toBeGreaterThan(changes);
  expect({ counts, content: readContent(path) }).toEqual(fresh());
});

it('takes nothing along that was deleted', () => {
  const { database, insert, path, save } = setUp();
  for (const id of ['secret', 'known']) {
    const snapshot = JSON.stringify(`${id} text `.repeat(2_000));
    insert('vevavi_revisions', { id, vevavi_id: 'canvas', reason: id, snapshot_json: snapshot, created_at: noon });
  }
  save();
  const changes = countChanges(path);
  database.exec(`DELETE FROM vevavi_revisions WHERE id = 'secret'`);
  save();
  // Without a copy of the last file the deleted text could not be there anyway, and the test would
  // prove nothing.
  expect(countChanges(path)).toBeGreaterThan(changes);
  expect(readFileSync(path, 'latin1')).toContain('known text');
  // Read as latin1, each byte is one character, so the search also covers free pages that no query
  // would show. The known text above proves that stored text can be found this way.
  expect(readFileSync(path, 'latin1')).not.toContain('secret');
});
