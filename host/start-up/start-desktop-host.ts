import { randomUUID } from 'node:crypto';
import type { DesktopShell } from '../../packages/desktop-shell/index.js';
import { createDesktopProcessDiagnostics } from '../diagnostics/desktop-process-diagnostics.js';
import type { DesktopHost } from './desktop-host.js';
import { loadDesktopSettings } from './load-desktop-settings.js';
import { noteRunningApplication, reportRunningApplication } from './running-application.js';

export interface DesktopHostOptions {
  shell: DesktopShell;
  environment: NodeJS.ProcessEnv;
  /** The folder beside which the other programs lie, and from which the pages are found. */
  compiledHostDirectory: string;
}

/** What is known before the browser starts. */
export type DesktopHostBeginnings = DesktopHostOptions &
  Pick<DesktopHost, 'distribution' | 'paths' | 'applicationSessionId' | 'startedAt' | 'log'>;

/**
 * Starts the application, unless it runs already. What fails before there can be a window is for the caller to show.
 *
 * Everybody waits for the browser, so it starts before anything is loaded that it can do without: import nothing large here.
 */
export async function startDesktopHost(options: DesktopHostOptions): Promise<void> {
  const { shell, environment } = options;
  const { application } = shell;
  const startedAt = Date.now();
  const { distribution, paths } = loadDesktopSettings(application, environment);
  const { productName, market } = distribution;
  const applicationSessionId = randomUUID();
  const log = createDesktopProcessDiagnostics(application, {
    logsRoot: paths.logsRoot,
    applicationSessionId,
    market,
    productName,
  });

  let leaving = false;
  const endOfBeginnings = application.onBeforeQuit(() => {
    leaving = true;
    return true;
  });
  // A window that is still to come comes by itself.
  let onSecondInstance: () => unknown = () => !leaving;
  if (!(await application.acquireSingleInstance(() => onSecondInstance()))) {
    await reportRunningApplication({ paths, environment, distribution });
    application.quit();
    return;
  }
  noteRunningApplication({ paths, shell });
  await application.whenReady();

  const { createDesktopHost, runDesktopHost, showMainWindow } = await import('./run-desktop-host.js');
  if (leaving) return;
  endOfBeginnings();
  const host = createDesktopHost({ ...options, distribution, paths, applicationSessionId, startedAt, log });
  onSecondInstance = () => !host.shutdown.quitting && showMainWindow(host);
  await runDesktopHost(host);
}
