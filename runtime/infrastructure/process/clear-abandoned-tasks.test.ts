/*
 * Checks on a real folder that only task folders older than the given start are removed.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, it } from 'vitest';
import { temporaryFolder } from '../../../platform/temporary-folder.js';
import { clearAbandonedTasks } from './clear-abandoned-tasks.js';

it('removes what an earlier runtime has left, and nothing that is under way', async () => {
  const root = temporaryFolder();
  mkdirSync(join(root, 'left/packages'), { recursive: true });
  await wait(20);
  const startedAt = Date.now();
  await wait(20);
  // Changes the time of the inner folder, but not that of 'left', which still counts as old.
  writeFileSync(join(root, 'left/packages/file'), 'late');
  mkdirSync(join(root, 'running'));
  await clearAbandonedTasks(root, startedAt);
  expect(readdirSync(root)).toEqual(['running']);
  // A root that does not exist must not cause an error.
  await clearAbandonedTasks(join(root, 'none'));
});
