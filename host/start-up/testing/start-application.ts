// The application of a test, as a process of its own. Its arguments: the application's folder and a debugging port.
import { join } from 'node:path';
import { createDesktopShell } from '../../../packages/desktop-shell/index.js';
import { startDesktopHost } from '../start-desktop-host.js';

const [folder = '', debugPort] = process.argv.slice(2);
const shell = createDesktopShell({
  packaged: false,
  version: '2.0.0',
  applicationRoot: folder,
  resourcesRoot: folder,
  headless: true,
  debugPort: Number(debugPort),
});
await startDesktopHost({ shell, environment: process.env, compiledHostDirectory: join(folder, 'out', 'host') });
