/*
 * Checks what the upgrade record accepts when it is read back, and how its steps are resumed. The
 * tests prepare a real data root, write an altered record over the one on disk, and then read it
 * or prepare again. A record that breaks a rule is moved aside and reads as absent, while an
 * old-schema record still passes on its attempt count and app version. The last test works on the
 * step list alone, without touching the file again.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import type { DesktopStorageLayout } from '../data-root/desktop-storage-layout.js';
import { type DesktopUpgradeState, readState } from './desktop-upgrade-state.js';
import { resumeUpgradeSteps, updateUpgradeStep } from './desktop-upgrade-steps.js';
import { dataRoot, prepare } from './testing/data-root.js';

interface Prepared {
  layout: DesktopStorageLayout;
  state: DesktopUpgradeState;
}
/**
 * Writes the file directly instead of through writeState, so content that does not fit the state
 * type can be put there too.
 */
const put = ({ layout }: Prepared, content: unknown) =>
  writeFileSync(join(layout.stateRoot, 'desktop-upgrade-state.json'), JSON.stringify(content));

describe('the upgrade record', () => {
  const locator = 'backups/workspace-before-w6-to-w11.sqlite';

  it('may hold the backup paths of older Windows builds', async () => {
    const prepared = await prepare(dataRoot());
    const { state } = prepared;
    const backupRelativePath = locator.replaceAll('/', '\\');
    // A path can stand in three places: the record itself, its last restore and the verification
    // of a step. All are given backslashes here, because each is normalized separately.
    const steps = state.steps.map((step) => ({ ...step, verification: { backupRelativePath } }));
    const lastRestore = { status: 'completed', backupRelativePath, completedAt: state.startedAt };
    put(prepared, { ...state, backupRelativePath, lastRestore, steps });
    expect(readState(prepared.layout)).toMatchObject({
      backupRelativePath: locator,
      lastRestore: { backupRelativePath: locator },
      steps: Array(4).fill({ verification: { backupRelativePath: locator } }),
    });
  });

  // Each row changes one thing in a valid record. Reversed steps fail because the id at index 0 is
  // no longer 'inspect-compatibility'. A completed upgrade may hold only completed or skipped
  // steps, and a failed one needs at least one failed step. Without completedAt, the finished
  // inspection step is refused.
  it.each<[string, (state: DesktopUpgradeState) => unknown]>([
    ['no record', () => [null]],
    ['an unknown schema', (state) => ({ ...state, schema: 'ambrel.desktop-upgrade-state.v3' })],
    ['a run id of another form', (state) => ({ ...state, runId: state.runId.toUpperCase() })],
    ['a negative version', (state) => ({ ...state, sourceVersions: { workspaceSchema: -1, storageLayout: 5 } })],
    ['a backup elsewhere', (state) => ({ ...state, backupRelativePath: 'backups/../workspace-before-a.sqlite' })],
    ['a backup without identity', (state) => ({ ...state, backupRelativePath: 'backups/workspace-before-.sqlite' })],
    ['completed with a step to do', (state) => ({ ...state, status: 'completed' })],
    ['failed without a failed step', (state) => ({ ...state, status: 'failed' })],
    ['steps in another order', (state) => ({ ...state, steps: state.steps.toReversed() })],
    [
      'a step that ended at no time',
      (state) => ({ ...state, steps: state.steps.map(({ completedAt: _, ...step }) => step) }),
    ],
  ])('is set aside with %s, and the next plan is made from the data', async (_, change) => {
    const prepared = await prepare(dataRoot());
    put(prepared, change(prepared.state));
    expect(readState(prepared.layout)).toBeUndefined();
    const { stateRoot, applicationDataRoot } = prepared.layout;
    // The name gets a suffix that varies, so the file is looked up by its prefix.
    const kept = readdirSync(stateRoot).find((name) => name.startsWith('desktop-upgrade-state.json.damaged-'))!;
    // The damaged content is kept unchanged under the new name. The change is applied a second
    // time to the same state, which works because the rows build copies.
    expect(JSON.parse(readFileSync(join(stateRoot, kept), 'utf8'))).toEqual(change(prepared.state));
    // With the record out of the way there is no attempt to count on from, so the count begins at
    // 1.
    expect((await prepare(applicationDataRoot)).state).toMatchObject({ status: 'prepared', attempt: 1 });
  });

  it('of the first kind is known, but never resumed', async () => {
    const root = dataRoot();
    const first = await prepare(root);
    const { storageLayoutVersion, targetAppVersion, startedAt } = first.state;
    const common = { storageLayoutVersion, targetAppVersion, startedAt, status: 'completed', attempt: 3 };
    // This kind has no run id, hashes or steps, so only the common fields are written.
    put(first, { schema: 'ambrel.desktop-upgrade-state.v1', ...common });
    const { state } = await prepare(root);
    // Attempt 3 is followed by 4, and the old target version becomes the previous one, even though
    // the plan itself is new.
    expect(state).toMatchObject({ status: 'prepared', attempt: 4, previousAppVersion: targetAppVersion });
    expect(state.runId).not.toBe(first.state.runId);
  });
});

it('starts every step again that an interrupted attempt did not finish', async () => {
  const { state } = await prepare(dataRoot());
  const failed = updateUpgradeStep(state.steps, 'backup-workspace', 'failed', 'later');
  // The start time is kept when a step ends; only the end time is new.
  expect(failed[1]).toMatchObject({ status: 'failed', startedAt: state.startedAt, completedAt: 'later' });
  const [inspected, backup, storage] = resumeUpgradeSteps(failed, true);
  expect(inspected).toEqual(state.steps[0]);
  // The exact match matters: neither the times nor the evidence of the failed attempt may remain.
  expect(backup).toEqual({ id: 'backup-workspace', status: 'pending' });
  expect(storage).toEqual(state.steps[2]);
  // The step was completed, but the storage is said not to be current, so it must run again. Its
  // migration ids are kept even when the list is empty, since an empty array is truthy.
  expect(resumeUpgradeSteps(failed, false)[2]).toEqual({
    id: 'prepare-storage-layout',
    status: 'pending',
    migrationIds: [],
  });
});
