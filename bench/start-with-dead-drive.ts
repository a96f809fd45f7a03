/*
 * Times the start with three projects that cannot be read properly, against the start with the
 * sound workspace from which it was copied. `prepare` lets the application make the folders, fills
 * them with work, copies them and damages the copy. The dead drive is mounted last, because
 * whatever touches it afterwards may wait without end.
 */
import { cpSync, mkdirSync, mkdtempSync, realpathSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type LocalServices, startLocalServices } from '../packages/local-services/index.js';
import { mountDeadDrive } from '../platform/dead-drive-fixture.js';
import { createWorkspaceStore } from '../runtime/store/store.js';
import type { Benchmark } from './benchmark.js';
import { timeUntilApplicationIsUsable } from './fixtures/time-until-usable.js';
import { addYearsOfWork } from './fixtures/years-of-work.js';

let folder: string;
let services: LocalServices;
let endDrive: (() => void) | undefined;

const start = (name: string) => timeUntilApplicationIsUsable(join(folder, name), services.addresses);

function openStore(name: string) {
  const data = join(folder, name, 'data');
  return createWorkspaceStore(join(data, 'state', 'workspace.sqlite'), {
    managedProjectsRoot: join(data, 'projects'),
    agentDataRoot: join(data, 'agent-data'),
  });
}

/** Three of the projects can no longer be read as they should: each in a way that once kept the application from starting. */
function damageProjects(): void {
  const store = openStore('damaged');
  const { workspaceCatalog } = store.services;
  // The last one is in front, and stays as it is.
  const [dead, closed, odd] = workspaceCatalog.listProjectFolders().slice(-4);
  if (!dead || !closed || !odd) throw new Error('There are too few projects');
  const drive = join(folder, 'drive');
  mkdirSync(drive);
  // Has to happen while the store is open and before the drive is mounted, as after that nothing
  // below `drive` answers.
  workspaceCatalog.moveProjectFolder(dead.projectId, join(drive, 'Film'), new Date().toISOString());
  store.close();
  // Nobody can look into a link that leads to itself, not even the administrator.
  renameSync(closed.path, `${closed.path} before`);
  symlinkSync(closed.path, closed.path);
  // The target has 303 characters, and common file systems allow 255 in a name, so this recorded
  // move cannot be carried out.
  const moves = [{ source: 'a.md', target: `${'b'.repeat(300)}.md` }];
  writeFileSync(join(odd.path, '.ambrel', 'file-moves-1.json'), JSON.stringify({ vevaviId: 'canvas', moves }));
  endDrive = mountDeadDrive(drive);
  // Without the mount, `drive` is an empty folder in which `Film` is missing, and the benchmark
  // still runs with that milder damage.
  if (!endDrive)
    console.warn('Only the administrator may mount a drive that never answers: this one is missing instead');
}

export default {
  name: 'the start with 300 projects, one of them on a drive that never answers and two damaged, over that with all sound',
  target: 1.2,

  async prepare() {
    folder = mkdtempSync(join(realpathSync(tmpdir()), 'ambrel-start-'));
    services = await startLocalServices({ anyPort: true });
    await start('sound'); // makes the folders
    const store = openStore('sound');
    addYearsOfWork(store);
    store.close();
    // Copied after the store is closed, so that no open connection is writing to the database
    // meanwhile.
    cpSync(join(folder, 'sound'), join(folder, 'damaged'), { recursive: true });
    damageProjects();
  },

  subject: () => start('damaged'),
  baseline: () => start('sound'),

  async dispose() {
    // The drive goes first: deleting the folder while it is mounted would have to look into it.
    // There is nothing to end if the mount was refused.
    endDrive?.();
    await services.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  },
} satisfies Benchmark;
