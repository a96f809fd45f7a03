/*
 * Builds the telemetry service from the application's settings and starts it. It works out the
 * endpoint and the state paths, resolves the installation id and connects the account and the log.
 * A failure on the way is logged and gives undefined. Otherwise the caller owns the running
 * service and has to dispose of it.
 */
import { join } from 'node:path';
import type { ShellNetwork } from '../../packages/desktop-shell/index.js';
import type { AuthBroker } from '../account/auth-broker.js';
import type { DesktopLogger } from '../diagnostics/desktop-logger.js';
import type { DistributionConfig } from '../distribution/distribution-config.js';
import { desktopInstallationIdentityPath, resolveDesktopInstallationId } from './desktop-installation-id.js';
import { DesktopTelemetryService } from './desktop-telemetry-service.js';

export interface DesktopTelemetryInput {
  config: Pick<DistributionConfig, 'apiBaseUrl' | 'market' | 'buildNumber'>;
  applicationDataRoot: string;
  appVersion: string;
  applicationSessionId: string;
  /**
   * Asked anew for each batch, so a broker that appears after the start is still used.
   */
  getAuthBroker(): Pick<AuthBroker, 'getSnapshot' | 'getAccessToken'> | undefined;
  log: Pick<DesktopLogger, 'warn' | 'writeFrom'>;
  fetchImpl: ShellNetwork['fetch'];
}

/** Nothing when it cannot start: the application runs on without it. */
export function startDesktopTelemetry(input: DesktopTelemetryInput): DesktopTelemetryService | undefined {
  const { config, applicationDataRoot, appVersion, applicationSessionId, getAuthBroker, log, fetchImpl } = input;
  const { apiBaseUrl, market, buildNumber } = config;
  // Covers the installation id too, which has to be written on a first start and throws when the
  // folder does not allow it.
  try {
    const service = new DesktopTelemetryService({
      endpoint: `${apiBaseUrl.replace(/\/$/, '')}/log`,
      queuePath: join(applicationDataRoot, 'state', 'desktop-telemetry.json'),
      installationId: resolveDesktopInstallationId(desktopInstallationIdentityPath(applicationDataRoot)),
      appVersion,
      environment: {
        desktop_session_id: applicationSessionId,
        market,
        os: process.platform,
        arch: process.arch,
        ...(buildNumber !== undefined && { build_number: buildNumber }),
      },
      // In any status but signed_in the result is undefined, and the batch goes out without an
      // Authorization header.
      async getAccessToken() {
        const broker = getAuthBroker();
        return broker?.getSnapshot().status === 'signed_in' ? broker.getAccessToken() : undefined;
      },
      fetchImpl,
      writeDiagnostic: (event, details) => log.writeFrom({ source: 'telemetry', level: 'warn', event, details }),
    });
    service.start();
    return service;
  } catch (error) {
    log.warn('telemetry.start-failed', { error });
    return undefined;
  }
}
