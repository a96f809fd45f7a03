import { existsSync } from 'node:fs';
import { enableCompileCache } from 'node:module';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { setFlagsFromString } from 'node:v8';

// The desktop application: the process that starts first and ends last.

// A large canvas passes through this process at once. Space for new objects that grows in large steps is cleaned less often.
setFlagsFromString('--semi-space-growth-factor=16');

const compiledHostDirectory = dirname(fileURLToPath(import.meta.url));
const applicationRoot = resolve(compiledHostDirectory, '..', '..');
const resourcesRoot = join(applicationRoot, 'resources');
// Only the release process writes this file.
const packaged = existsSync(join(resourcesRoot, 'distribution-manifest.json'));

// Half of the time in which the runtime and we get ready went into compiling. What Node.js has compiled is kept with its build,
// for all processes that get this environment. An installed application must stay as it was signed.
if (!packaged) {
  process.env.NODE_COMPILE_CACHE ??= join(applicationRoot, 'compiled');
  enableCompileCache();
}

// Only what is loaded from here on comes from there.
const { startApplication } = await import('./start-up/start-application.js');
await startApplication({ packaged, applicationRoot, resourcesRoot, compiledHostDirectory });
