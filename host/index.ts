import { existsSync } from 'node:fs';
import { enableCompileCache } from 'node:module';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { setFlagsFromString } from 'node:v8';
import { version } from '../package.json';
import { createDesktopShell } from '../packages/desktop-shell/index.js';
import { readSystemProxyConfiguration } from '../platform/system-proxy.js';
import { resolveLocale } from '../shared/copy/locale.js';
import { startDesktopHost } from './start-up/start-desktop-host.js';
import { desktopHostCopy } from './windows/desktop-host-copy.js';

// The desktop application: the process that starts first and ends last.

// A large canvas passes through this process at once. Space for new objects that grows in large steps is cleaned less often.
setFlagsFromString('--semi-space-growth-factor=16');

const { env: environment } = process;
const compiledHostDirectory = dirname(fileURLToPath(import.meta.url));
const applicationRoot = resolve(compiledHostDirectory, '..', '..');
const resourcesRoot = join(applicationRoot, 'resources');
// Only the release process writes this file.
const packaged = existsSync(join(resourcesRoot, 'distribution-manifest.json'));

// Half of the time in which the runtime and we get ready went into compiling. What Node.js has compiled is kept with its build,
// for all processes that get this environment. An installed application must stay as it was signed.
if (!packaged) {
  environment.NODE_COMPILE_CACHE ??= join(applicationRoot, 'compiled');
  enableCompileCache();
}

const shell = createDesktopShell({
  packaged,
  version,
  applicationRoot,
  resourcesRoot,
  headless: environment.AMBREL_SHELL_HEADLESS === '1',
  debugPort: Number(environment.AMBREL_SHELL_DEBUG_PORT) || undefined,
  dialogAnswersFile: environment.AMBREL_SHELL_DIALOG_ANSWERS,
  readSystemProxy: readSystemProxyConfiguration,
});

try {
  await startDesktopHost({ shell, environment, compiledHostDirectory });
} catch (error) {
  // There is no window yet, and perhaps no browser that could show one.
  const locale = resolveLocale({ systemLanguages: shell.application.systemLanguages(), fallbackLocale: 'en-US' });
  const title = desktopHostCopy(locale, 'error.startup.title');
  await shell.dialogs.showError(title, (error as Error).message).catch(() => {}); // it is on standard error by now
  shell.application.exit(1);
}
