import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { forkBackgroundProcess } from '../background-process.js';
import { shellFixture } from './shell-fixture.js';

const folder = process.argv[2] ?? '';
const { shell, open } = shellFixture(folder);
const { application } = shell;
application.on('all-windows-closed', () => application.quit());
await application.whenReady();
await open('<p>Running');

// It says its id, and from then on never returns to where it could notice that we are gone.
const modulePath = join(folder, 'busy.js');
writeFileSync(modulePath, 'process.send(process.pid, () => { for (;;); })');
const busy = forkBackgroundProcess({
  modulePath,
  arguments: [],
  serviceName: 'Busy service',
});
busy.on('message', (childId) => process.send?.(childId));
