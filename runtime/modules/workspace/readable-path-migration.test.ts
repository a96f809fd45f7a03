/*
 * Runs the planner and the migration against real files and SQLite databases. `setUp` builds a
 * project whose names are already readable, and `putBackInTime` then renames its files and folders
 * on disk and in the rows. Its first state therefore serves as the expected result, and no path of
 * the outcome has to be spelled out. Snapshots taken by `state` or `files` are compared before and
 * after each step. Other tests break the project or copy it in mid-migration to check refusal and
 * recovery.
 */
import { cpSync, readdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { extname, join } from 'node:path';
import Database from 'better-sqlite3';
import { expect, it } from 'vitest';
import { temporaryFolder } from '../../../platform/temporary-folder.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { openInstallation } from '../../testing/portable-project-fixture.js';
import { finishInterruptedMoves, migrateReadableProjectPaths } from './readable-path-migration.js';
import { planReadableProjectPaths } from './readable-path-plan.js';

/** What has been told of a change stays as it was told, and the others count changes. */
const otherTables = ['domain_event_outbox', 'project_package_outbox', 'project_package_metadata', 'metadata'];

/** The columns that hold text, of every table with rows. */
function textColumns(database: SQLiteConnection): [table: string, columns: string[]][] {
  // The filter on type leaves out views, virtual tables and their shadow tables, which cannot all
  // be read or updated like plain ones.
  const tables = database
    .prepare<[], string>("SELECT name FROM pragma_table_list WHERE type = 'table' AND schema = 'main'")
    .pluck()
    .all();
  const columns = database
    .prepare<[string], string>("SELECT name FROM pragma_table_info(?) WHERE type = 'TEXT'")
    .pluck();
  // A table without rows is dropped, so one that gains its first row between two snapshots shows
  // up as a difference.
  return tables
    .filter((table) => !table.startsWith('sqlite') && !otherTables.includes(table))
    .filter((table) => database.prepare(`SELECT 1 FROM ${table}`).get())
    .map((table) => [table, columns.all(table)]);
}

/** All that a database says, but for times and for what counts its changes. */
function contentOf(database: SQLiteConnection): Record<string, string[]> {
  const contents = textColumns(database).map(([table, columns]) => {
    // Columns ending in `_at` hold times that differ from run to run, so they would spoil every
    // comparison.
    const lasting = columns.filter((column) => !column.endsWith('_at'));
    // The array turns into a comma-separated list inside the template, which is why a table with
    // rows needs at least one lasting text column.
    const rows = database.prepare(`SELECT ${lasting} FROM ${table}`).all();
    // Without an ORDER BY the order of rows is open, so they are compared as sorted strings.
    return [table, rows.map((row) => JSON.stringify(row)).sort()];
  });
  return Object.fromEntries(contents);
}

/** Two canvases with pictures and texts, one of them changed since, and a picture on the second that refers to the first. */
function setUp() {
  // The first canvas gets a picture and a text, the second a picture. The later counts of two
  // canvases and three nodes come from here.
  const installation = openInstallation();
  const { services, database, open, rootOf, importFile, addText, folder } = installation;
  const { projectId, sessionId, vevaviId } = open(join(folder, 'Herons'));
  const picture = importFile(sessionId, 'grey heron.png', 'PNG');
  const text = addText(vevaviId, 'Vevavies', 'Where do they wait?');
  services.vevaviRelations.connect(vevaviId, [{ source: text, target: picture }]);
  const second = services.workspaceCreation.createVevavi('Storks', projectId);
  importFile(second.sessionId, 'stork.png', 'GNP');
  const projectRoot = rootOf(projectId);

  // Brings manifests and checkpoint level with the rows. It runs at the end of the setup and again
  // once `putBackInTime` has changed the rows.
  const persist = () => {
    services.vevaviWorkspacePersistence.flush();
    for (const id of [vevaviId, second.vevaviId]) services.vevaviWorkspacePersistence.persistVevaviManifest(id);
    services.projectPackageProjections.persist(projectId);
  };
  const files = () => readdirSync(projectRoot, { recursive: true }).map(String).sort();
  const state = () => {
    // Opened anew for each snapshot and closed in the `finally`, so no handle is held while the
    // migration changes or replaces the file.
    const checkpoint = new Database(join(projectRoot, '.ambrel/project-state.sqlite'));
    const manifests = files().filter((name) => name.endsWith('.json'));
    const texts = manifests.map((name) => readFileSync(join(projectRoot, name), 'utf8'));
    try {
      // The pattern blanks times, revision counters and the `follows` and `holds` parts of each
      // manifest, so that only the lasting content is compared.
      return {
        files: files(),
        workspace: contentOf(database),
        checkpoint: contentOf(checkpoint),
        manifests: texts.map((text) =>
          text.replace(/"(?:updatedAt|checkpointRevision)": .*|"follows": \[[^\]]*\]|"holds": \{[^}]*\}/g, ''),
        ),
      };
    } finally {
      checkpoint.close();
    }
  };
  persist();
  return { ...installation, projectId, projectRoot, persist, files, state };
}

/** Gives folders and files the names of earlier releases, wherever the names stand. */
function putBackInTime({ database, projectRoot, persist }: ReturnType<typeof setUp>): void {
  const places = textColumns(database).flatMap(([table, columns]) => columns.map((column) => ({ table, column })));
  // Without `wholeColumns` each text column is searched for the fragment. With it, only the named
  // columns count, and only where the entire value equals `from`, so a short name is not replaced
  // inside unrelated text.
  const replace = (from: string, to: string, wholeColumns?: string[]) => {
    for (const { table, column } of places) {
      if (wholeColumns && !wholeColumns.includes(column)) continue;
      const condition = wholeColumns ? `${column} = @from` : `instr(${column}, @from)`;
      const update = `UPDATE ${table} SET ${column} = replace(${column}, @from, @to) WHERE ${condition}`;
      database.prepare(update).run({ from, to });
    }
  };
  const nodes = database
    .prepare<[], { id: string; file: string; directory: string }>(
      `SELECT node.id, file_path AS file, directory_path AS directory
       FROM vevavi_nodes node JOIN canvases ON canvases.id = vevavi_id WHERE file_path IS NOT NULL`,
    )
    .all();
  for (const { id, file, directory } of nodes) {
    // An id that begins with 1a2b3c4d gives `node-1a2b3c4d.png`, the ending by which the planner
    // knows a machine-made name.
    const old = `node-${id.replaceAll('-', '').slice(0, 8)}${extname(file)}`;
    renameSync(join(projectRoot, directory, file), join(projectRoot, directory, old));
    // A file is named in three ways: with its folder, as `filePath` within JSON, and alone in a
    // column. Each needs a replacement of its own.
    replace(`${directory}/${file}`, `${directory}/${old}`);
    replace(`"filePath":"${file}"`, `"filePath":"${old}"`);
    replace(file, old, ['file_path', 'locator']);
  }
  // The older canvas lies where the younger one belongs.
  const directories = [...new Set(nodes.map(({ directory }) => directory))];
  // With the folders [A, B], A moves to B and B to `Vevavies/a1b2c3`. The migration then meets a
  // target that another canvas still occupies.
  const moves = directories.map(
    (directory, index) => [directory, directories[index + 1] ?? 'Vevavies/a1b2c3'] as const,
  );
  // All folders step aside before any takes its new name, since B's place is free only after B has
  // left. The trailing slash keeps a folder from matching another whose name merely begins the
  // same.
  for (const [from] of moves) {
    renameSync(join(projectRoot, from), join(projectRoot, `${from}.moving`));
    replace(`${from}/`, `${from}.moving/`);
    replace(from, `${from}.moving`, ['directory_path']);
  }
  for (const [from, to] of moves) {
    renameSync(join(projectRoot, `${from}.moving`), join(projectRoot, to));
    replace(`${from}.moving`, to);
  }
  persist();
}

it('gives folders and files of earlier releases the names of today, and everything that names them follows', () => {
  const project = setUp();
  const { database, state } = project;
  const today = state();
  expect(planReadableProjectPaths(database)).toEqual([]);
  putBackInTime(project);
  const earlier = state();
  // Guards the test itself: had nothing been renamed, the comparison with `today` below would
  // prove nothing.
  expect(earlier).not.toEqual(today);

  expect(planReadableProjectPaths(database)).toMatchObject([{ canvases: [{ nodes: [{}, {}] }, { nodes: [{}] }] }]);
  // Planning must leave files and rows untouched.
  expect(state()).toEqual(earlier);
  expect(migrateReadableProjectPaths(database)).toEqual({ projects: 1, canvases: 2, nodes: 3 });
  expect(state()).toEqual(today);
  // A second run finds nothing more to do.
  expect(planReadableProjectPaths(database)).toEqual([]);
});

it('leaves a project as it was when one of its files cannot follow', () => {
  const project = setUp();
  const { database, projectRoot, projectId, state } = project;
  putBackInTime(project);
  const manifest = join(projectRoot, '.ambrel/project.json');
  // With another id, the project manifest is refused by `readManifest`. That happens after the
  // renames, the row updates and the writing of the canvas manifests, so the test covers taking
  // back all of them.
  writeFileSync(manifest, readFileSync(manifest, 'utf8').replace(projectId, 'another'));
  const earlier = state();
  expect(() => migrateReadableProjectPaths(database)).toThrow(`Project manifest identity is invalid: ${projectId}`);
  expect(state()).toEqual(earlier);
});

it('is taken back after a crash at any moment', () => {
  const project = setUp();
  const { database, projectRoot, files } = project;
  putBackInTime(project);
  const earlier = files();
  const crashes: { root: string; path: string }[] = [];
  migrateReadableProjectPaths(database, {
    // Each stage is announced once its journal is written and before its work begins, so every
    // copy shows what a crash at that moment would leave.
    onStage() {
      const root = temporaryFolder();
      cpSync(projectRoot, join(root, 'Herons'), { recursive: true });
      // VACUUM cannot run inside a transaction. It can here, because the last stage is announced
      // before the transaction opens.
      database.prepare('VACUUM INTO ?').run(join(root, 'workspace.sqlite'));
      crashes.push({ root: join(root, 'Herons'), path: join(root, 'workspace.sqlite') });
    },
  });
  // Four turns of renames, two for files and two for folders, and one stage for the databases and
  // manifests.
  expect(crashes).toHaveLength(5);
  for (const { root, path } of crashes) {
    const workspace = new Database(path);
    // The copied journal still holds the original root. Recovery takes the root from this row
    // instead, so it works on the copy.
    workspace.prepare('UPDATE project_folder_bindings SET canonical_path = ?').run(root);
    // No copy has the new names in its database yet, so each one goes back to the old places and
    // loses its journal folder.
    finishInterruptedMoves(workspace);
    expect(readdirSync(root, { recursive: true }).map(String).sort()).toEqual(earlier);
    expect(migrateReadableProjectPaths(workspace)).toMatchObject({ nodes: 3 });
    expect(readdirSync(root, { recursive: true }).map(String).sort()).toEqual(files());
    workspace.close();
  }
});

it.each<[string, (project: ReturnType<typeof setUp>) => unknown]>([
  ['Project directory does not exist', ({ projectRoot }) => rmSync(projectRoot, { recursive: true })],
  [
    'Vevavi directory does not exist',
    ({ projectRoot }) => rmSync(join(projectRoot, 'Vevavies/a1b2c3'), { recursive: true }),
  ],
  [
    'relative path is invalid: ../away',
    ({ database }) => database.exec("UPDATE canvases SET directory_path = '../away' WHERE title = 'Storks'"),
  ],
  [
    'Node file does not exist',
    ({ database }) =>
      database.exec("UPDATE vevavi_nodes SET file_path = 'x' || file_path WHERE file_path LIKE '%.png'"),
  ],
  [
    'is not a regular directory',
    ({ projectRoot }) => {
      // `existsSync` follows the link and finds the folder, whereas `assertPlainPath` looks at the
      // link itself.
      renameSync(join(projectRoot, 'Vevavies/a1b2c3'), join(projectRoot, 'Elsewhere'));
      symlinkSync(join(projectRoot, 'Elsewhere'), join(projectRoot, 'Vevavies/a1b2c3'));
    },
  ],
])('plans nothing for a project that is not as its rows say: %s', (problem, damage) => {
  const project = setUp();
  putBackInTime(project);
  // The damage comes last because some cases name `Vevavies/a1b2c3`, which exists only after
  // `putBackInTime`.
  damage(project);
  expect(() => planReadableProjectPaths(project.database)).toThrow(problem);
});
