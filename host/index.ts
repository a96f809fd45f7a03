import { existsSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { version } from '../package.json';
import { createDesktopShell } from '../packages/desktop-shell/index.js';
import { startDesktopHost } from './start-up/start-desktop-host.js';

// The desktop application: the process that starts first and ends last.

const { env: environment } = process;
const compiledHostDirectory = dirname(fileURLToPath(import.meta.url));
const applicationRoot = resolve(compiledHostDirectory, '..', '..');
const resourcesRoot = join(applicationRoot, 'resources');

const shell = createDesktopShell({
  // Only the release process writes this file.
  packaged: existsSync(join(resourcesRoot, 'distribution-manifest.json')),
  ...{ version, applicationRoot, resourcesRoot },
  headless: environment.AMBREL_SHELL_HEADLESS === '1',
  debugPort: Number(environment.AMBREL_SHELL_DEBUG_PORT) || undefined,
  dialogAnswersFile: environment.AMBREL_SHELL_DIALOG_ANSWERS,
});

try {
  await startDesktopHost({ shell, environment, compiledHostDirectory });
} catch (error) {
  // There is no window yet, and perhaps no browser that could show one.
  await shell.dialogs.showError('Ambrel', (error as Error).message).catch(() => {});
  shell.application.exit(1);
}
