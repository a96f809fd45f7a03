/*
 * Exercises the preparation of local data, and the restore of its backup, on temporary data roots
 * with SQLite files. A case prepares a root, then lets the runtime start or makes it fail, and
 * often prepares the same root again to see whether the record in
 * `state/desktop-upgrade-state.json` is kept, continued or replaced. Where nothing may be written,
 * the content of the root is compared before and after. The entries of `steps` are told apart by
 * position alone: index 1 is the backup, index 2 the storage layout, and index 3 stays pending
 * until the runtime has started.
 */
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import Database from 'better-sqlite3';
import { describe, expect, it } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { currentWorkspaceSchemaVersion } from '../../shared/compatibility/workspace-schema-version.js';
import type { DesktopUpgradeFailureCode } from '../../shared/contracts/desktop.js';
import { writeStorageV4Data } from '../data-root/storage-v4-fixture.js';
import { restoreDesktopUpgradeBackup } from './restore-workspace-backup.js';
import { contentOf, dataRoot, prepare, startRuntime, writeWorkspaceDatabase } from './testing/data-root.js';

const statePath = (root: string) => join(root, 'state/desktop-upgrade-state.json');
/**
 * Reads from disk at each call, so a test compares what the next start will find, not what the
 * returned object holds.
 */
const readStateFile = (root: string) => JSON.parse(readFileSync(statePath(root), 'utf8'));

describe('a start', () => {
  it('installs the data folders where there are none, and has nothing to do afterwards', async () => {
    const root = join(temporaryFolder(), 'new');
    const phases: string[] = [];
    const onPhase = (phase: string) => phases.push(phase);
    const first = await prepare(root, { onPhase });
    // `splice(0)` empties the list while it is compared, so the check further down sees the phases
    // of the second start alone.
    expect(phases.splice(0)).toEqual(['preparing', 'migrating']);
    expect(readStateFile(root)).toEqual(first.state);
    // With no data, both source versions are 0. There is no database to copy, so the backup is
    // skipped, and the current layout is installed without running a migration.
    expect(first.state).toMatchObject({
      status: 'prepared',
      attempt: 1,
      sourceVersions: { workspaceSchema: 0, storageLayout: 0 },
      targetVersions: { workspaceSchema: currentWorkspaceSchemaVersion, storageLayout: 5 },
      steps: [
        { status: 'completed' },
        { status: 'skipped', verification: { created: false } },
        { status: 'completed', verification: { migrations: [{ installedCurrentBaseline: true }] } },
        { status: 'pending' },
      ],
    });
    // On a new root the preparation leaves the database to the runtime, so the test writes one
    // before it reports the start.
    writeWorkspaceDatabase(first.layout.databasePath, { schema: currentWorkspaceSchemaVersion });
    startRuntime(first);
    expect(readStateFile(root).status).toBe('completed');

    const before = contentOf(root);
    const second = await prepare(root, { onPhase });
    startRuntime(second);
    // After a completed upgrade, a reported failure must not reopen the record: the state and the
    // whole folder stay as they were.
    second.fail(new Error('a window did not open'));
    expect(phases).toEqual(['preparing']);
    expect(second.state).toEqual(readStateFile(root));
    expect(contentOf(root)).toEqual(before);
  });

  it('takes over current data that have no upgrade record', async () => {
    const { state } = await prepare(dataRoot());
    expect(state).toMatchObject({
      sourceVersions: { workspaceSchema: currentWorkspaceSchemaVersion, storageLayout: 5 },
    });
    // The layout is already the current one, so the step records a check instead of a migration
    // id.
    expect(state.steps[2]?.verification?.migrations).toEqual([{ verifiedCurrentLayout: true }]);
  });

  it('plans anew for another build, and for data that were put back by hand', async () => {
    const root = dataRoot();
    const first = await prepare(root);
    startRuntime(first);
    // The data and the app version are the same, but the build differs. That is enough for a new
    // plan with its own `runId`, and the attempt counts on from 1 to 2.
    const rebuilt = await prepare(root, { buildNumber: '77' });
    expect(rebuilt.state).toMatchObject({ status: 'prepared', attempt: 2, previousAppVersion: '1.2.0' });
    expect(rebuilt.state.runId).not.toBe(first.state.runId);
    startRuntime(rebuilt);
    // A different app version starts counting at 1 again, whereas a rebuild of the same version
    // counts on.
    const newer = await prepare(root, { appVersion: '1.3.0-beta.1' });
    expect(newer.state).toMatchObject({ attempt: 1, previousAppVersion: '1.2.0' });
    startRuntime(newer);

    // The record says completed, but the database now has schema 9. The record must not hide this:
    // the same version plans again, from 9, as attempt 2.
    writeWorkspaceDatabase(newer.layout.databasePath, { schema: 9 });
    const restored = await prepare(root, { appVersion: '1.3.0-beta.1' });
    expect(restored.state).toMatchObject({ attempt: 2, sourceVersions: { workspaceSchema: 9 } });
  });
});

describe('an interrupted upgrade', () => {
  // The three rows leave no database, one without tables, and a finished one. In the last, the
  // schema found is already current although the plan began at 0, and the plan must still be
  // accepted.
  it.each([
    ['before the runtime made its database', () => undefined],
    ['while the runtime made it', (path: string) => new Database(path).close()],
    [
      'after the runtime made it',
      (path: string) => writeWorkspaceDatabase(path, { schema: currentWorkspaceSchemaVersion }),
    ],
  ])('of a new data root goes on as the same plan: %s', async (_, makeDatabase) => {
    const root = join(temporaryFolder(), 'new');
    const first = await prepare(root);
    // From here on the failure belongs to the runtime, so the storage step before it stays
    // completed.
    first.beginRuntimeBootstrap();
    makeDatabase(first.layout.databasePath);
    const failed = first.fail(new Error('killed'));
    expect(failed).toMatchObject({ status: 'failed', failureCode: 'migration_failed' });

    const second = await prepare(root);
    const { runId, startedAt, planHash } = first.state;
    expect(second.state).toMatchObject({ runId, startedAt, planHash, status: 'prepared', attempt: 2 });
    // The code of the failure goes when the next attempt is prepared; otherwise a prepared record
    // would still name an old failure.
    expect(readStateFile(root)).not.toHaveProperty('failureCode');
    // The second attempt checks the layout again but leaves the finished entry of this step as it
    // was.
    expect(second.state.steps[2]).toEqual(first.state.steps[2]);
    startRuntime(second);
    expect(readStateFile(root)).toMatchObject({ status: 'completed', runId });
  });

  it('does not go on with other data, or after somebody changed the plan', async () => {
    const root = dataRoot();
    const { layout, state } = await prepare(root);
    // Only the hash is changed, so it no longer fits the plan beside it, and the start stops
    // before it follows that plan.
    writeFileSync(statePath(root), JSON.stringify({ ...state, planHash: '0'.repeat(64) }));
    await expect(prepare(root)).rejects.toMatchObject({
      code: 'data_unavailable',
      message: 'Incomplete Desktop upgrade plan integrity check failed',
    });
    // Puts the valid record back, so that the next refusal can come only from the missing
    // database.
    writeFileSync(statePath(root), JSON.stringify(state));
    rmSync(layout.databasePath);
    await expect(prepare(root)).rejects.toMatchObject({
      code: 'data_unavailable',
      message: 'Local data versions do not match the incomplete Desktop upgrade plan',
    });
  });
});

/** Storage layout 4, and a workspace of schema 6. */
function earlierData(): string {
  const root = join(temporaryFolder(), 'data');
  writeStorageV4Data(root);
  writeWorkspaceDatabase(join(root, 'state/workspace.sqlite'), { schema: 6 });
  return root;
}

/**
 * Gives the version as text, as `metadata` stores it, so callers compare with '6' and not with 6.
 * The read-only connection keeps the check from writing to the database it looks at.
 */
const schemaOf = (path: string) => {
  const database = new Database(path, { readonly: true });
  const version = database.prepare("SELECT value FROM metadata WHERE key = 'workspace_schema_version'").pluck().get();
  database.close();
  return version;
};

describe('data of an earlier release', () => {
  it('are backed up before they are upgraded', async () => {
    const root = earlierData();
    const backups = join(root, 'state/backups');
    mkdirSync(backups, { recursive: true });
    // The index serves as the file time in seconds: 0 for `oldest`, 1 for `older` and 2 for
    // `last`. Without set times, files written this quickly could not be told apart by age.
    for (const [day, release] of ['oldest', 'older', 'last'].entries()) {
      const backup = join(backups, `workspace-before-${release}.sqlite`);
      writeFileSync(backup, '');
      utimesSync(backup, day, day);
    }
    const phases: string[] = [];
    const { layout, state } = await prepare(root, { onPhase: (phase) => phases.push(phase) });
    expect(phases).toEqual(['preparing', 'backing_up', 'migrating']);
    // Of the three earlier backups and the new one, two remain: the newest earlier one and the one
    // just made.
    expect(readdirSync(backups)).toEqual(['workspace-before-last.sqlite', basename(state.backupRelativePath!)]);
    expect(state).toMatchObject({
      sourceVersions: { workspaceSchema: 6, storageLayout: 4 },
      steps: [
        {},
        { status: 'completed', verification: { created: true } },
        {
          status: 'completed',
          verification: { migrations: [{ migrationId: '2026-08-31.desktop-storage-v4-to-v5' }] },
        },
        { status: 'pending' },
      ],
    });
    // The copy holds schema 6, the version from before the upgrade. Raising the schema is left to
    // the runtime, whose step is still pending.
    expect(schemaOf(join(layout.stateRoot, state.backupRelativePath!))).toBe('6');
    // The conversation lay under `runtime/accounts` in layout 4 and is found under the agent data
    // root after the move to layout 5.
    expect(existsSync(join(layout.agentDataRoot, 'accounts/local/talk.jsonl'))).toBe(true);
  });

  it('can have any of the first storage layouts, and a first schema without a version', async () => {
    const root = earlierData();
    const markers = join(root, 'state/storage-layout-v4.json');
    renameSync(markers, join(root, 'state/storage-layout-v2.json'));
    writeFileSync(join(root, 'state/storage-layout-v2.json'), '{"version":2}');
    const database = new Database(join(root, 'state/workspace.sqlite'));
    // Without a version row, the `projects` table is what remains to show that this is a
    // workspace, and it counts as schema 1.
    database.exec('DELETE FROM metadata; CREATE TABLE projects (id)');
    database.close();
    const { state } = await prepare(root);
    expect(state.sourceVersions).toEqual({ workspaceSchema: 1, storageLayout: 2 });
    // The first migration leads from 2 straight to 4, so two ids are enough to reach 5.
    expect(state.steps[2]?.migrationIds).toEqual([
      '2026-08-30.desktop-storage-v2-to-v4',
      '2026-08-31.desktop-storage-v4-to-v5',
    ]);
  });

  it('go on with the next storage layout when the first ones are done', async () => {
    const root = earlierData();
    rmSync(join(root, 'state/storage-layout-v4.json'));
    writeFileSync(join(root, 'state/storage-layout-v3.json'), '{"version":3}');
    const talk = join(root, 'runtime/accounts/local/talk.jsonl');
    const content = readFileSync(talk);
    // The conversation is changed only once `migrating` is reported. Changed earlier, it would be
    // refused during planning, and no migration would have run.
    const onPhase = (phase: string) => phase === 'migrating' && writeFileSync(talk, 'changed');
    await expect(prepare(root, { onPhase })).rejects.toMatchObject({ code: 'migration_failed' });
    const { runId } = readStateFile(root);
    expect(readStateFile(root)).toMatchObject({ status: 'failed', steps: [{}, {}, { status: 'failed' }, {}] });

    writeFileSync(talk, content);
    const { state } = await prepare(root);
    // The plan keeps layout 3 as its source although the data have reached 4 by now. The list of
    // migrations holds what this attempt ran, so the first one is not in it.
    expect(state).toMatchObject({ runId, sourceVersions: { storageLayout: 3 } });
    expect(state.steps[2]?.verification?.migrations).toMatchObject([
      { migrationId: '2026-08-31.desktop-storage-v4-to-v5' },
    ]);
  });

  it('go on under the same plan and backup after a failure', async () => {
    const root = earlierData();
    const first = await prepare(root);
    first.beginRuntimeBootstrap();
    first.fail(new Error('no runtime'));
    const phases: string[] = [];
    const second = await prepare(root, { onPhase: (phase) => phases.push(phase) });
    // There is no `backing_up`: the backup of the first attempt is verified and used again.
    expect(phases).toEqual(['preparing', 'migrating']);
    const { runId, backupRelativePath, planHash } = first.state;
    expect(second.state).toMatchObject({ runId, backupRelativePath, planHash, attempt: 2 });
  });

  it('get a new backup when somebody has moved the first one away, unless they have changed since', async () => {
    const root = earlierData();
    // Runs one whole attempt up to a failure of the runtime and gives the failed state, which
    // names the backup.
    const fail = async () => {
      const upgrade = await prepare(root);
      upgrade.beginRuntimeBootstrap();
      return upgrade.fail(new Error('no runtime'));
    };
    const backup = join(root, 'state', (await fail()).backupRelativePath!);
    rmSync(backup);
    // The database still has schema 6, as when the plan was made, so a copy taken now is as good
    // as the lost one and gets the same name.
    expect((await fail()).backupRelativePath).toBe(`backups/${basename(backup)}`);
    expect(schemaOf(backup)).toBe('6');

    rmSync(backup);
    // Schema 8 is no longer the 6 of the plan. A copy made now would pass changed data off as the
    // data from before the upgrade, so the attempt fails and leaves no backup behind.
    writeWorkspaceDatabase(join(root, 'state/workspace.sqlite'), { schema: 8 }); // half-way
    await expect(fail()).rejects.toMatchObject({ code: 'backup_failed' });
    expect(existsSync(backup)).toBe(false);
  });

  it('can be put back as they were, also when the restore was killed', async () => {
    const root = earlierData();
    const prepared = await prepare(root);
    const { layout } = prepared;
    prepared.beginRuntimeBootstrap();
    writeWorkspaceDatabase(layout.databasePath, { schema: 8 }); // half-way
    const failed = prepared.fail(new Error('no runtime'));

    const killed: Record<string, string> = {};
    const restored = await restoreDesktopUpgradeBackup(layout, failed, {
      onStep(step) {
        killed[step] = join(temporaryFolder(), 'data');
        // A copy of the whole root at this moment is what a process killed right after the step
        // would leave on disk.
        cpSync(root, killed[step], { recursive: true });
      },
    });
    expect(schemaOf(layout.databasePath)).toBe('6');
    expect(restored).toMatchObject({ status: 'failed', lastRestore: { status: 'completed' } });

    const { live_moved: beforeSwitch = '', staging_promoted: afterSwitch = '' } = killed;
    // Between the two renames there is no database in its place, which makes this the moment that
    // recovery has to handle.
    expect(existsSync(join(beforeSwitch, 'state/workspace.sqlite'))).toBe(false);
    // Before the switch, recovery brings the set-aside database back, so the half-way schema 8
    // returns. After it, a database is already in place, so the restored schema 6 stays.
    for (const [data, schema] of [
      [beforeSwitch, '8'],
      [afterSwitch, '6'],
    ] as const) {
      const { state } = await prepare(data);
      expect(state.runId).toBe(failed.runId);
      expect(schemaOf(join(data, 'state/workspace.sqlite'))).toBe(schema);
      // Only the backup is left; the work folder of the killed restore has been removed.
      expect(readdirSync(join(data, 'state/backups'))).toHaveLength(1);
    }
  });

  it('are not restored from a damaged backup', async () => {
    const root = earlierData();
    const prepared = await prepare(root);
    prepared.beginRuntimeBootstrap();
    const failed = prepared.fail(new Error('no runtime'));
    writeFileSync(join(root, 'state', failed.backupRelativePath!), 'damaged'.repeat(100));
    const before = contentOf(root);
    await expect(restoreDesktopUpgradeBackup(prepared.layout, failed)).rejects.toMatchObject({
      code: 'migration_failed',
      message: 'Desktop upgrade backup verification failed before restore',
    });
    // The backup is verified before the database is moved, so neither the data nor the record has
    // changed, and no `lastRestore` is noted.
    expect(contentOf(root)).toEqual(before);
  });
});

describe('data that this build cannot work with', () => {
  // Gives a function that adds a marker to a root. Version 6 is one above the current layout 5,
  // and 0 is taken for a damaged marker.
  const putMarker = (version: number) => (root: string) =>
    writeFileSync(join(root, `state/storage-layout-v${version}.json`), JSON.stringify({ version }));

  // Each row has a title, the expected code, a maker of the data and, where the data are not
  // already unfit as made, a function that damages them.
  it.each<[string, DesktopUpgradeFailureCode, () => string, ((root: string) => void)?]>([
    ['a newer schema', 'data_too_new', () => dataRoot({ schema: currentWorkspaceSchemaVersion + 1 })],
    [
      'a schema for newer readers',
      'data_too_new',
      () => dataRoot({ schema: currentWorkspaceSchemaVersion, reader: currentWorkspaceSchemaVersion + 1 }),
    ],
    ['a newer layout', 'data_too_new', dataRoot, putMarker(6)],
    [
      'a newer schema with an upgrade record of its own kind',
      'data_too_new',
      () => dataRoot({ schema: currentWorkspaceSchemaVersion + 1 }),
      (root) => writeFileSync(statePath(root), '{"schema":"ambrel.desktop-upgrade-state.v3"}'),
    ],
    [
      'conversations that are not as the database knows them',
      'migration_failed',
      earlierData,
      (root) => writeFileSync(join(root, 'runtime/accounts/local/talk.jsonl'), 'changed'),
    ],
    [
      'a damaged database',
      'data_unavailable',
      dataRoot,
      (root) => writeFileSync(join(root, 'state/workspace.sqlite'), 'no database'.repeat(100)),
    ],
    ['a damaged layout marker', 'migration_failed', dataRoot, putMarker(0)],
  ])('are refused before anything is written: %s', async (_, code, makeData, damage) => {
    const root = makeData();
    damage?.(root);
    // Taken after the damage, so a difference can come only from `prepare`, a newly written
    // upgrade record included.
    const before = contentOf(root);
    await expect(prepare(root)).rejects.toMatchObject({ name: 'DesktopUpgradeError', code });
    expect(contentOf(root)).toEqual(before);
  });

  it('are not covered up with empty folders', async () => {
    const root = dataRoot();
    rmSync(join(root, 'projects'), { recursive: true });
    await expect(prepare(root)).rejects.toMatchObject({ code: 'migration_failed' });
    // Unlike the refusals above, this one is found in the storage step, after planning, so the
    // failure is on record.
    expect(readStateFile(root)).toMatchObject({
      status: 'failed',
      failureCode: 'migration_failed',
      steps: [{}, {}, { status: 'failed' }, {}],
    });
    // An empty folder made in its place would look like a workspace whose projects are gone.
    expect(contentOf(root)).not.toHaveProperty('projects');
  });
});
