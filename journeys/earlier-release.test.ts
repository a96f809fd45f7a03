/*
 * Starts the application on data written in an older schema, kills that start as soon as a backup
 * appears, and lets a second start finish the upgrade. The user then undoes an old step, adds a
 * card and restarts, which shows that both history and new work survive. It runs for schema 1 and
 * schema 4.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { globSync } from 'glob';
import { expect, test } from 'vitest';
import { writeStorageV4Data } from '../host/data-root/storage-v4-fixture.js';
import { writeEarlierWorkspace } from '../runtime/testing/earlier-workspace.js';
import { openApplication } from './open-application.js';
import { User } from './user.js';

const backupsIn = (dataRoot: string) => globSync('state/backups/workspace-before-*.sqlite', { cwd: dataRoot });

test.each([1, 4])(
  'the data of an earlier release (schema %i) are backed up and upgraded, also after a crash, and the user goes on',
  async (schemaVersion) => {
    const application = await openApplication({
      bringData(dataRoot, home) {
        const stateRoot = join(dataRoot, 'state');
        mkdirSync(stateRoot, { recursive: true });
        const projectFolder = join(home, 'Herons');
        writeEarlierWorkspace(join(stateRoot, 'workspace.sqlite'), { schemaVersion, projectFolder });
        writeStorageV4Data(dataRoot);
      },
      // A backup on disk means that the upgrade has begun, so the crash falls into it or shortly
      // after.
      killFirstStartWhen: (dataRoot) => backupsIn(dataRoot).length > 0,
    });
    const user = new User(application);
    await user.press('auth.signIn');
    await user.openProject('Herons');
    await expect.poll(() => user.cards().count()).toBe(2);
    // Nothing has been done since the start, so this step comes from the history in the old data.
    await user.press('vevavi.undoShortcutLabel');
    await expect.poll(() => user.cards().count()).toBe(1);
    await user.writeCard('A stork');
    if (schemaVersion === 4) await user.page.getByText('“unproven”').waitFor(); // a question about an interrupted task

    // Exactly one, although the application was started twice: the second start must not leave
    // another backup. For schema 4 the name contains "w4-to-w".
    expect(backupsIn(join(application.home, 'data'))).toEqual([expect.stringContaining(`w${schemaVersion}-to-w`)]);

    const troubles = application.readTroubles();
    await application.restart();
    await user.openProject('Herons');
    await expect.poll(() => user.cards('A stork').count()).toBe(1);
    // The tool that its unfinished tasks asked for is long gone, which is told once.
    expect(application.readTroubles()).toEqual(troubles);
    expect(troubles.filter((line) => !/tool call/i.test(line))).toEqual([]);
  },
);
