/*
 * Changes rows of a small project and reads what the triggers make of its single entry in
 * `project_package_outbox`. New test workspaces already have the triggers, so even the setup rows
 * queue the project. Most tests therefore first put the entry into a known state with `setEntry`,
 * then make a change and compare revisions and status.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { createWorkspaceDatabase, type TestWorkspaceDatabase } from '../../../testing/workspace-database.js';
import { installProjectPackageOutboxTriggers } from './project-package-outbox.js';

let workspace: TestWorkspaceDatabase;
const run = (sql: string) => workspace.connection.exec(sql);
/**
 * Gives `undefined` when the project has no entry, which some tests expect.
 */
const entry = (project = 'p') =>
  workspace.connection
    .prepare(
      `SELECT pending_revision AS pending, projected_revision AS projected, status, attempts, error
       FROM project_package_outbox WHERE project_id = ?`,
    )
    .get(project);
/**
 * Writes to every entry. The outbox is not among the watched tables, so this fires none of the
 * triggers under test.
 */
const setEntry = (values: string) => run(`UPDATE project_package_outbox SET ${values}`);

beforeEach(() => {
  workspace = createWorkspaceDatabase();
  // The rows form the links that the triggers follow: card to canvas, run and artifact to session,
  // and from there to `p`. The library leads there by name, as `Project p` without its first eight
  // characters is `p`.
  run(`
    INSERT INTO projects (id, name, created_at, updated_at) VALUES ('p', 'P', '', '');
    INSERT INTO canvases (id, project_id, title, created_at, updated_at) VALUES ('c', 'p', 'C', '', '');
    INSERT INTO sessions (id, project_id, vevavi_id, title, goal, status, created_at, updated_at)
    VALUES ('s', 'p', 'c', '', '', '', '', '');
    INSERT INTO agent_runs (id, session_id, owner_project_id, owner_vevavi_id, title, status, progress, created_at, updated_at)
    VALUES ('r', 's', 'p', 'c', '', 'completed', 100, '', '');
    INSERT INTO artifact_versions (item_id, session_id, family_id, version_number, vevavi_node_id, provider, created_at)
    VALUES ('a1', 's', 'a', 1, 'n', 'x', ''), ('a2', 's', 'a', 2, 'n', 'x', '');
    INSERT INTO vevavi_nodes (id, vevavi_id, kind, x, y, data_json) VALUES ('n', 'c', 'text', 0, 0, '{}');
    INSERT INTO asset_fabric_tenants VALUES ('tenant', 'local', '');
    INSERT INTO asset_fabric_scopes VALUES ('library', 'tenant', 'project', 'Project p', '');
  `);
});
afterEach(() => workspace.dispose());

describe('the package of a project', () => {
  // The cases reach the project by different ways: its own column, the session, the canvas, the
  // card, the run, the child artifact and the name of the library.
  it.each([
    ['a canvas', "UPDATE canvases SET title = 'D'"],
    [
      'a message',
      "INSERT INTO messages (id, session_id, role, kind, content, created_at) VALUES ('m', 's', '', '', '', '')",
    ],
    ['a card', "DELETE FROM vevavi_nodes WHERE id = 'n'"],
    [
      'a revision of a card',
      "INSERT INTO node_revisions (id, node_id, revision_number, origin, availability, created_at) VALUES ('v', 'n', 1, 'user', 'asset', '')",
    ],
    [
      'a tool batch',
      "INSERT INTO agent_tool_batches (id, run_id, turn_ordinal, batch_hash, status, created_at, updated_at) VALUES ('b', 'r', 1, '', 'running', '', '')",
    ],
    ['the origin of an artifact', "INSERT INTO artifact_lineage VALUES ('a2', 'a1', 'edited')"],
    ['a collection', "INSERT INTO asset_fabric_folders VALUES ('f', 'library', 'Skies', 0, '', '')"],
  ])('is outdated after a change of %s', (_, change) => {
    // A completed entry gets the projected revision plus one, so 4 becomes 5.
    setEntry("status = 'completed', pending_revision = 4, projected_revision = 4");
    run(change);
    expect(entry()).toMatchObject({ pending: 5, projected: 4, status: 'pending' });
  });

  it('needs one new revision for many changes', () => {
    // All the inserts of the setup have left one revision, not one each.
    expect(entry()).toEqual({ pending: 1, projected: 0, status: 'pending', attempts: 0, error: null });
    // The first update makes 4 + 1 = 5 and sets the entry to pending. The second finds it pending
    // and leaves the 5, whether or not it falls into the same millisecond.
    setEntry("status = 'completed', projected_revision = 4, attempts = 2");
    run("UPDATE canvases SET title = 'D'; UPDATE canvases SET title = 'E'");
    expect(entry()).toMatchObject({ pending: 5, status: 'pending', attempts: 2 });
  });

  it('is tried again when it had failed', () => {
    // Revision 3 was never written, so it is not raised; only status and error are reset.
    setEntry("status = 'failed', pending_revision = 3, attempts = 2, error = 'disk full'");
    run("UPDATE canvases SET title = 'D'");
    expect(entry()).toEqual({ pending: 3, projected: 0, status: 'pending', attempts: 2, error: null });
  });

  it('keeps its revisions when a row is written with its own conflict rule', () => {
    setEntry("status = 'completed', pending_revision = 4, projected_revision = 4");
    // SQLite applies the OR REPLACE of a statement to the inserts of its triggers too. The upsert
    // in the trigger has to withstand that, or a fresh entry would start again at 1 and 0.
    run(
      "INSERT OR REPLACE INTO vevavi_nodes (id, vevavi_id, kind, x, y, data_json) VALUES ('n', 'c', 'text', 1, 0, '{}')",
    );
    expect(entry()).toMatchObject({ pending: 5, projected: 4 });
  });

  it('goes with the project', () => {
    // The delete trigger runs while the project still exists and can write an entry once more,
    // which must then disappear with the project.
    run("DELETE FROM sessions; DELETE FROM projects WHERE id = 'p'");
    expect(entry()).toBeUndefined();
  });
});

it('allows rows that lead to no project', () => {
  // The session `deleted` does not exist, so the lookup gives NULL and the trigger inserts nothing
  // instead of failing. The outbox is emptied first so that a new entry would show.
  run(`
    DELETE FROM project_package_outbox;
    INSERT INTO agent_runs (id, session_id, owner_project_id, owner_vevavi_id, title, status, progress, created_at, updated_at)
    VALUES ('lost', 'deleted', 'p', 'c', '', 'completed', 100, '', '');
  `);
  expect(entry()).toBeUndefined();
});

it('queues projects with a folder that have never been packed, once', () => {
  run(`
    INSERT INTO projects (id, name, created_at, updated_at) VALUES ('without', 'W', '', '');
    INSERT INTO project_folder_bindings (id, project_id, canonical_path, display_name, created_at, verified_at)
    VALUES ('f', 'p', '/p', 'p', '', '');
    DELETE FROM project_package_outbox;
  `);
  // The second call finds the entry and ignores it, so the first time stays. `without` has no
  // folder and is never queued.
  for (const time of ['2026-01-01T00:00:00.000Z', '2027-01-01T00:00:00.000Z']) {
    installProjectPackageOutboxTriggers(workspace.connection, time);
  }
  expect(workspace.connection.prepare('SELECT project_id, updated_at FROM project_package_outbox').all()).toEqual([
    { project_id: 'p', updated_at: '2026-01-01T00:00:00.000Z' },
  ]);
  const triggers = workspace.connection
    .prepare("SELECT count(*) FROM sqlite_schema WHERE type = 'trigger' AND name LIKE 'trg_project_package_v1_%'")
    .pluck()
    .get();
  // Three triggers, for insert, update and delete, on each of 26 tables.
  expect(triggers).toBe(78);
});
