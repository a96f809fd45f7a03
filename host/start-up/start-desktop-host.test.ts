import { once } from 'node:events';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { currentWorkspaceSchemaVersion } from '../../shared/compatibility/workspace-schema-version.js';
import type { AmbrelDesktop } from '../../shared/contracts/desktop.js';
import { writeWorkspaceDatabase } from '../upgrade/testing/data-root.js';
import { createTestApplication } from './testing/application-fixture.js';
import { killProcess } from './testing/application-processes.js';

/**
 * Exists only in the page: the functions given to evaluate run there, and this line gives them the
 * type.
 */
declare const ambrelDesktop: AmbrelDesktop;

// The fixture finds its processes through /proc, which ties these tests to Linux.
describe.runIf(process.platform === 'linux')('the application', { timeout: 60_000 }, () => {
  test('runs once, comes back when it is started again, and ends with its last window', async () => {
    const application = await createTestApplication();
    const first = application.start();
    const main = await application.page();
    expect(await main.evaluate(() => ambrelDesktop.invoke({ type: 'bootstrap' }))).toEqual({ ok: true, data: {} });

    await main.evaluate(() => ambrelDesktop.openSettings());
    const settings = await application.page('settings');
    // The settings window stays open and keeps the application alive, so that the second start
    // finds it running without a main window.
    await main.close();
    const second = application.start();
    // Exit code and signal: the second process hands over to the first and leaves in the ordinary
    // way.
    expect(await second.ended).toEqual([0, null]);
    const reopened = await application.page();

    await settings.close();
    expect(application.processes().length).toBeGreaterThan(2);
    await reopened.close();
    expect(await first.ended).toEqual([0, null]);
    await application.ended();
    expect(first.errorText()).toBe('');
  });

  test('starts when the user wants it back while it still ends', async () => {
    const application = await createTestApplication();
    const first = application.start();
    const main = await application.page();
    // A stopped process cannot act on the request to shut down. That holds the host in its ending
    // long enough for the second start to fall into it.
    for (const id of application.processes('Ambrel Agent Runtime')) process.kill(id, 'SIGSTOP'); // it ends late
    await main.close();
    const second = application.start();
    expect(await first.ended).toEqual([0, null]);
    await application.page();
    // No exit code means that it still runs: it has become the application itself, where a second
    // instance would have left.
    expect(second.process.exitCode).toBeNull();
  });

  test('says in a box why it does not start, and ends', async () => {
    const application = await createTestApplication();
    writeFileSync(join(application.folder, 'runtime-fails'), '');
    const start = application.start();
    // The failure is told in words, and the exit code is 0 all the same.
    expect(await start.ended).toEqual([0, null]);
    expect(start.errorText()).toContain('Ambrel couldn’t start\nYour local data is ready, but');
    await application.ended();
  });

  test('ends when its browser dies before there is a window, also where there are data already', async () => {
    const application = await createTestApplication();
    const earlier = application.start();
    await (await application.page()).close();
    await earlier.ended;
    const database = join(application.folder, 'data', 'state', 'workspace.sqlite');
    // The next starts find data in the present schema, so they have a database to open but none to
    // migrate.
    writeWorkspaceDatabase(database, { schema: currentWorkspaceSchemaVersion });

    // Two moments of the start: as soon as the browser process shows, and once it has a renderer.
    // Polling every millisecond catches them before a window is there.
    for (const part of ['--remote-debugging-pipe', '--type=renderer']) {
      const start = application.start();
      await vi.waitFor(() => expect(application.processes(part)).not.toEqual([]), { timeout: 10_000, interval: 1 });
      // Its own processes have this among their arguments, too, and end with it.
      for (const id of application.processes('--remote-debugging-pipe')) killProcess(id);
      expect(await start.ended).toEqual([0, null]);
      await application.ended();
    }
  });

  test('says in the upgrade window why it does not start, and starts anew from there', async () => {
    const application = await createTestApplication();
    const earlier = application.start();
    await (await application.page()).close();
    await earlier.ended;
    const statePath = join(application.folder, 'data', 'state', 'desktop-upgrade-state.json');
    const state = readFileSync(statePath, 'utf8');
    // The test application is version 2.0.0. With 1.0.0 in the state, the next start counts as an
    // upgrade, and its failure appears in the upgrade window instead of a box.
    writeFileSync(statePath, state.replace('"targetAppVersion": "2.0.0"', '"targetAppVersion": "1.0.0"'));

    const fault = join(application.folder, 'runtime-fails');
    writeFileSync(fault, '');
    const start = application.start();
    const upgrade = await application.page('upgrade');
    await vi.waitFor(async () => {
      expect(await upgrade.evaluate(() => ambrelDesktop.getDesktopUpgradeSnapshot())).toEqual({
        phase: 'failed',
        failureCode: 'runtime_start_failed',
        canRetry: true,
        canRestoreBackup: false,
        canOpenBackupDirectory: false,
      });
    }, 10_000);
    rmSync(fault);
    // The application starts anew at once, and this page with it.
    await upgrade.evaluate(() => void ambrelDesktop.retryDesktopUpgrade()).catch(() => {});
    // The exit event is enough here: close would also wait for the output streams, which processes
    // started by this one can hold open.
    await once(start.process, 'exit');
    await (await application.page()).close();
    await application.ended();
  });

  test('a user who leaves during the start has broken nothing', async () => {
    const application = await createTestApplication();
    const obstacle = join(application.folder, 'runtime-hangs');
    writeFileSync(obstacle, '');
    const start = application.start();
    // The process is there but never announces that it is ready, so the signal comes in the middle
    // of the start.
    await vi.waitFor(() => expect(application.processes('Ambrel Agent Runtime')).toHaveLength(1), 10_000);
    start.process.kill('SIGTERM');
    expect(await start.ended).toEqual([0, null]);
    expect(start.errorText()).toBe('');
    await application.ended();

    // Without the obstacle the same data must lead to the main window; page would not accept the
    // upgrade window in its place.
    rmSync(obstacle);
    application.start();
    await application.page();
  });
});
