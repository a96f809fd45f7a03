import type { ShellApplication } from '../../packages/desktop-shell/index.js';
import type { Market } from '../../shared/contracts/foundation.js';
import { DesktopLogger } from './desktop-logger.js';

export interface DesktopProcessDiagnosticsOptions {
  logsRoot: string;
  /** Ties this start's records, crash dumps and telemetry together. */
  applicationSessionId: string;
  market: Market;
  productName: string;
}

/** Starts everything that tells later why the application failed, and gives the log that the whole host uses. */
export function createDesktopProcessDiagnostics(
  application: ShellApplication,
  options: DesktopProcessDiagnosticsOptions,
): DesktopLogger {
  const { logsRoot, applicationSessionId, market, productName } = options;
  application.startCrashDumps({ productName, extra: { applicationSessionId, market } });
  const logger = new DesktopLogger({ logsRoot });
  logger.captureConsole();
  installDesktopProcessDiagnostics(application, logger);
  logger.info('application.session-start', {
    version: application.version,
    platform: process.platform,
    arch: process.arch,
    packaged: application.packaged,
    market,
    applicationSessionId,
  });
  return logger;
}

export function installDesktopProcessDiagnostics(application: ShellApplication, logger: DesktopLogger): void {
  // Only observed: the process ends as it would without us.
  process.on('uncaughtExceptionMonitor', (error, origin) => {
    logger.error('process.uncaught-exception', { origin, error });
  });
  process.on('unhandledRejection', (reason) => logger.error('process.unhandled-rejection', { reason }));
  process.on('warning', (warning) => logger.warn('process.warning', warning));
  application.onChildGone((details) => logger.error('shell.child-process-gone', details));
}
