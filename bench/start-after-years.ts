/*
 * Times the start of the application on a workspace filled with years of work, against one that
 * has not been filled. A first start creates the folders of `old`; `prepare` then opens its
 * database through the store, adds the work and closes it. Both sides use the same local services,
 * which run until `dispose`.
 */
import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type LocalServices, startLocalServices } from '../packages/local-services/index.js';
import { createWorkspaceStore } from '../runtime/store/store.js';
import type { Benchmark } from './benchmark.js';
import { timeUntilApplicationIsUsable } from './fixtures/time-until-usable.js';
import { addYearsOfWork } from './fixtures/years-of-work.js';

let folder: string;
let services: LocalServices;

const start = (name: string) => timeUntilApplicationIsUsable(join(folder, name), services.addresses);

export default {
  name: 'the start with 300 projects, 5,000 conversations and 20,000 cards, over that with a new workspace',
  target: 1.5,

  async prepare() {
    folder = mkdtempSync(join(realpathSync(tmpdir()), 'ambrel-start-'));
    services = await startLocalServices({ anyPort: true });
    await start('old'); // makes the folders
    const data = join(folder, 'old', 'data');
    // These paths must be the ones that the application uses under its data folder, or the start
    // would not meet the added work.
    const store = createWorkspaceStore(join(data, 'state', 'workspace.sqlite'), {
      managedProjectsRoot: join(data, 'projects'),
      agentDataRoot: join(data, 'agent-data'),
    });
    addYearsOfWork(store);
    // Closed before the rounds, in which the application opens the same database itself.
    store.close();
  },

  subject: () => start('old'),
  baseline: () => start('new'),

  async dispose() {
    await services.close();
    // Tries again for a while if files are still in use just after the processes have ended.
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  },
} satisfies Benchmark;
