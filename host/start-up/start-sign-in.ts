/*
 * Builds the account's broker, starts its periodic refresh and returns it while its initialization
 * still runs. Each snapshot it reports passes through onChange to telemetry, the windows and the
 * model catalog. The catalog goes by the id from signedInAccount, which the start of the runtime
 * uses again for a sign-in that came too early.
 */
import type { AuthSnapshot } from '../../shared/contracts/authentication.js';
import { messageOf } from '../../shared/values/message-of.js';
import { AuthBroker } from '../account/auth-broker.js';
import { resolveAuthCredentialPath } from '../account/auth-credential-store.js';
import { createDistinctTelemetryValueTracker } from '../telemetry/distinct-telemetry-value-tracker.js';
import { pushToWindows } from '../windows/push-to-windows.js';
import type { DesktopHost } from './desktop-host.js';
import { pauseAgents } from './pause-agents.js';

/** Takes up the sign-in of the last time beside everything else: the application works without an account too. */
export function startSignIn(host: DesktopHost): AuthBroker {
  const { shell, distribution, paths, windows, accounts, log } = host;
  let wasAuthorizing = false;
  const countStatus = createDistinctTelemetryValueTracker((status: AuthSnapshot['status']) => {
    host.telemetry?.track('auth.state.changed', { status });
  });
  const broker = new AuthBroker({
    config: distribution,
    credentialPath: resolveAuthCredentialPath(paths.applicationDataRoot, distribution),
    fetchImpl: shell.network.fetch,
    secrets: shell.secrets,
    getLocale: () => windows.locale,
    openUrl: (url) => shell.system.openUrl(url),
    pauseAgents: () => pauseAgents(host),
    isUserThere: () => windows.isUserThere(),
    onChange(snapshot) {
      // Compared before the flag is overwritten: going from authorizing to signed_in brings the
      // window forward, while a later refresh that stays signed_in leaves it where it is.
      if (wasAuthorizing && snapshot.status !== 'authorizing') windows.focusMainWindow();
      wasAuthorizing = snapshot.status === 'authorizing';
      countStatus(snapshot.status);
      pushToWindows(windows.rendererWindows(), 'desktop:auth.changed', snapshot);
      accounts.refreshModelCatalogForAccount(signedInAccount(snapshot));
    },
  });
  broker.startPeriodicAccountRefresh((failure) => {
    // A call without a failure reports that the refresh works again.
    if (failure === undefined) log.info('account.periodic-refresh-recovered');
    else log.warn('account.periodic-refresh-failed', { message: messageOf(failure) });
  });
  void broker.initialize();
  return broker;
}

/**
 * Gives undefined for any status but signed_in, even if the snapshot still holds an account.
 */
export function signedInAccount({ status, account }: ReturnType<AuthBroker['getSnapshot']>): string | undefined {
  return status === 'signed_in' ? account?.id : undefined;
}
