import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { describe, expect, it } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import type { DesktopUpgradeFailureCode } from '../../shared/contracts/desktop.js';
import { contentOf, dataRoot, prepare, startRuntime, writeWorkspaceDatabase } from './testing/data-root.js';

const statePath = (root: string) => join(root, 'state/desktop-upgrade-state.json');
const readStateFile = (root: string) => JSON.parse(readFileSync(statePath(root), 'utf8'));

describe('a start', () => {
  it('installs the data folders where there are none, and has nothing to do afterwards', async () => {
    const root = join(temporaryFolder(), 'new');
    const phases: string[] = [];
    const onPhase = (phase: string) => phases.push(phase);
    const first = await prepare(root, { onPhase });
    expect(phases.splice(0)).toEqual(['preparing', 'migrating']);
    expect(readStateFile(root)).toEqual(first.state);
    expect(first.state).toMatchObject({
      status: 'prepared',
      attempt: 1,
      sourceVersions: { workspaceSchema: 0, storageLayout: 0 },
      targetVersions: { workspaceSchema: 11, storageLayout: 5 },
      steps: [
        { status: 'completed' },
        { status: 'skipped', verification: { created: false } },
        { status: 'completed', verification: { migrations: [{ installedCurrentBaseline: true }] } },
        { status: 'pending' },
      ],
    });
    writeWorkspaceDatabase(first.layout.databasePath, { schema: 11 });
    startRuntime(first);
    expect(readStateFile(root).status).toBe('completed');

    const before = contentOf(root);
    const second = await prepare(root, { onPhase });
    startRuntime(second);
    second.fail(new Error('a window did not open'));
    expect(phases).toEqual(['preparing']);
    expect(second.state).toEqual(readStateFile(root));
    expect(contentOf(root)).toEqual(before);
  });

  it('takes over current data that have no upgrade record', async () => {
    const { state } = await prepare(dataRoot());
    expect(state).toMatchObject({ sourceVersions: { workspaceSchema: 11, storageLayout: 5 } });
    expect(state.steps[2]?.verification?.migrations).toEqual([{ verifiedCurrentLayout: true }]);
  });

  it('plans anew for another build, and for data that were put back by hand', async () => {
    const root = dataRoot();
    const first = await prepare(root);
    startRuntime(first);
    const rebuilt = await prepare(root, { buildNumber: '77' });
    expect(rebuilt.state).toMatchObject({ status: 'prepared', attempt: 2, previousAppVersion: '1.2.0' });
    expect(rebuilt.state.runId).not.toBe(first.state.runId);
    startRuntime(rebuilt);
    const newer = await prepare(root, { appVersion: '1.3.0-beta.1' });
    expect(newer.state).toMatchObject({ attempt: 1, previousAppVersion: '1.2.0' });
    startRuntime(newer);

    writeWorkspaceDatabase(newer.layout.databasePath, { schema: 9 });
    await expect(prepare(root, { appVersion: '1.3.0-beta.1' })).rejects.toMatchObject({ code: 'backup_failed' });
  });
});

describe('an interrupted upgrade', () => {
  it.each([
    ['before the runtime made its database', () => undefined],
    ['while the runtime made it', (path: string) => new Database(path).close()],
    ['after the runtime made it', (path: string) => writeWorkspaceDatabase(path, { schema: 11 })],
  ])('of a new data root goes on as the same plan: %s', async (_, makeDatabase) => {
    const root = join(temporaryFolder(), 'new');
    const first = await prepare(root);
    first.beginRuntimeBootstrap();
    makeDatabase(first.layout.databasePath);
    const failed = first.fail(new Error('killed'));
    expect(failed).toMatchObject({ status: 'failed', failureCode: 'migration_failed' });

    const second = await prepare(root);
    const { runId, startedAt, planHash } = first.state;
    expect(second.state).toMatchObject({ runId, startedAt, planHash, status: 'prepared', attempt: 2 });
    expect(readStateFile(root)).not.toHaveProperty('failureCode');
    expect(second.state.steps[2]).toEqual(first.state.steps[2]);
    startRuntime(second);
    expect(readStateFile(root)).toMatchObject({ status: 'completed', runId });
  });

  it('does not go on with other data, or after somebody changed the plan', async () => {
    const root = dataRoot();
    const { layout, state } = await prepare(root);
    writeFileSync(statePath(root), JSON.stringify({ ...state, planHash: '0'.repeat(64) }));
    await expect(prepare(root)).rejects.toMatchObject({
      code: 'data_unavailable',
      message: 'Incomplete Desktop upgrade plan integrity check failed',
    });
    writeFileSync(statePath(root), JSON.stringify(state));
    rmSync(layout.databasePath);
    await expect(prepare(root)).rejects.toMatchObject({
      code: 'data_unavailable',
      message: 'Local data versions do not match the incomplete Desktop upgrade plan',
    });
  });
});

describe('data that this build cannot work with', () => {
  const putMarker = (version: number) => (root: string) =>
    writeFileSync(join(root, `state/storage-layout-v${version}.json`), JSON.stringify({ version }));
  const olderLayout = () => {
    const root = temporaryFolder();
    mkdirSync(join(root, 'state'));
    putMarker(4)(root);
    return root;
  };

  it.each<[string, DesktopUpgradeFailureCode, () => string, ((root: string) => void)?]>([
    ['a newer schema', 'data_too_new', () => dataRoot({ schema: 12 })],
    ['a schema for newer readers', 'data_too_new', () => dataRoot({ schema: 11, reader: 12 })],
    ['a newer layout', 'data_too_new', dataRoot, putMarker(6)],
    [
      'a newer schema with an upgrade record of its own kind',
      'data_too_new',
      () => dataRoot({ schema: 12 }),
      (root) => writeFileSync(statePath(root), '{"schema":"ambrel.desktop-upgrade-state.v3"}'),
    ],
    ['an older layout', 'data_too_old', olderLayout],
    ['an older schema, which needs a backup', 'backup_failed', () => dataRoot({ schema: 10 })],
    [
      'a damaged database',
      'data_unavailable',
      dataRoot,
      (root) => writeFileSync(join(root, 'state/workspace.sqlite'), 'no database'.repeat(100)),
    ],
    ['a damaged upgrade record', 'data_unavailable', dataRoot, (root) => writeFileSync(statePath(root), '{')],
    ['a damaged layout marker', 'migration_failed', dataRoot, putMarker(0)],
  ])('are refused before anything is written: %s', async (_, code, makeData, damage) => {
    const root = makeData();
    damage?.(root);
    const before = contentOf(root);
    await expect(prepare(root)).rejects.toMatchObject({ name: 'DesktopUpgradeError', code });
    expect(contentOf(root)).toEqual(before);
  });

  it('are not covered up with empty folders', async () => {
    const root = dataRoot();
    rmSync(join(root, 'projects'), { recursive: true });
    await expect(prepare(root)).rejects.toMatchObject({ code: 'migration_failed' });
    expect(readStateFile(root)).toMatchObject({
      status: 'failed',
      failureCode: 'migration_failed',
      steps: [{}, {}, { status: 'failed' }, {}],
    });
    expect(contentOf(root)).not.toHaveProperty('projects');
  });
});
