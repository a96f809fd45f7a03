import { version } from '../../package.json';
import { createDesktopShell, type DesktopShellOptions } from '../../packages/desktop-shell/index.js';
import { readSystemProxyConfiguration } from '../../platform/system-proxy.js';
import { resolveLocale } from '../../shared/copy/locale.js';
import { desktopHostCopy } from '../windows/desktop-host-copy.js';
import { type DesktopHostOptions, startDesktopHost } from './start-desktop-host.js';

type ApplicationPlace = Pick<DesktopShellOptions, 'packaged' | 'applicationRoot' | 'resourcesRoot'> &
  Pick<DesktopHostOptions, 'compiledHostDirectory'>;

/** Starts the application where it lies, or tells the user why it does not start. */
export async function startApplication({ compiledHostDirectory, ...place }: ApplicationPlace): Promise<void> {
  const { env: environment } = process;
  const shell = createDesktopShell({
    ...place,
    version,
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
}
