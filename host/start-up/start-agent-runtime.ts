/*
 * Builds the client for the agent runtime process and takes that runtime through its first
 * requests. Settings of the host, the storage layout and the prepared upgrade flow into the
 * client; bootstrapRuntime then asks for the migration report and the bootstrap, in that order,
 * and records the progress in the same prepared upgrade. A failure is turned into a
 * DesktopUpgradeError, recorded there too, and leaves its ways back on the host before it is
 * thrown on.
 */
import { dirname, resolve } from 'node:path';
import { forkBackgroundProcess } from '../../packages/desktop-shell/index.js';
import { resolveMembershipPageUrl } from '../distribution/distribution-config.js';
import { AgentRuntimeClient } from '../runtime-link/agent-runtime-client.js';
import { RuntimeUpgradeFailedError } from '../runtime-link/runtime-handshake.js';
import { keepDailyCopies } from '../upgrade/daily-copies.js';
import { DesktopUpgradeError } from '../upgrade/desktop-upgrade-error.js';
import type { PreparedDesktopUpgrade } from '../upgrade/prepare-desktop-upgrade.js';
import type { DesktopHost } from './desktop-host.js';
import { reopenProjects } from './reopen-projects.js';
import { createRuntimeEventRoute } from './runtime-event-route.js';
import { signedInAccount } from './start-sign-in.js';
import { upgradeRecovery } from './upgrade-recovery.js';

/** The client starts the process with its first request. */
export function createRuntimeClient(host: DesktopHost, { layout, state }: PreparedDesktopUpgrade): AgentRuntimeClient {
  const { shell, distribution, compiledHostDirectory, assets, htmlRenderBroker, log, windows, accounts } = host;
  const { application } = shell;
  // A source version of 0 or none stands for a new database: with source 0 and target 7, the
  // client gets 7 for both.
  const { workspaceSchema: source } = state.sourceVersions;
  const { workspaceSchema: target } = state.targetVersions;
  // Looked up at each call, because the host can still be without a broker when the client is
  // made.
  const getAuthBroker = () => host.authBroker;
  return new AgentRuntimeClient({
    ...layout,
    getAuthBroker,
    htmlRenderBroker,
    fork: forkBackgroundProcess,
    repoRoot: application.packaged ? application.applicationRoot : resolve(compiledHostDirectory, '..', '..'),
    hostExecutablePath: application.executablePath,
    runtimeEntry: resolve(dirname(compiledHostDirectory), 'runtime', 'index.js'),
    runtimeVersion: application.version,
    market: distribution.market,
    locale: distribution.defaultLocale,
    skillMediaBaseUrl: distribution.skillMediaBaseUrl,
    membershipPageUrl: resolveMembershipPageUrl(distribution),
    apiBaseUrl: distribution.apiBaseUrl,
    openApiBaseUrl: distribution.openApiBaseUrl,
    migrationRunId: state.runId,
    migrationSourceWorkspaceVersion: source || target, // a new database is made in the present schema
    migrationTargetWorkspaceVersion: target,
    eventSink: createRuntimeEventRoute({ getAuthBroker, windows, accounts }),
    prepareSnapshot: (snapshot) => assets.snapshots.prepareSnapshot(snapshot),
    prepareSnapshotDelta: (delta) => assets.snapshots.prepareSnapshotDelta(delta),
    writeLog: (level, event, details) => log.writeFrom({ source: 'utility', level, event, details }),
  });
}

/** Starts the runtime, which brings the database up to date, and notes that the data are ready for this version. */
export async function bootstrapRuntime(
  host: DesktopHost,
  runtime: AgentRuntimeClient,
  prepared: PreparedDesktopUpgrade,
): Promise<void> {
  try {
    // Noted before the first request, since that request starts the process and may already fail.
    prepared.beginRuntimeBootstrap();
    prepared.recordRuntimeMigration(await runtime.migrationReport());
    const { activeSessionId } = await runtime.invoke({ type: 'bootstrap' });
    // A sign-in that was quicker than the runtime could not tell it.
    host.accounts.refreshModelCatalogForAccount(host.authBroker && signedInAccount(host.authBroker.getSnapshot()));
    // The upgrade counts as complete only when bootstrap has answered. The projects follow, with
    // the session that bootstrap named as the active one.
    prepared.complete();
    await reopenProjects(prepared.layout, runtime, activeSessionId);
    keepDailyCopies(prepared.layout);
  } catch (reason) {
    // The user leaves; the next start goes on where this one stopped.
    if (host.shutdown.quitting) throw reason;
    // The converted error is both recorded and thrown, so the state and the caller agree on the
    // code. From the state that fail returns, upgradeRecovery finds a way back only if it is
    // failed and names a backup.
    const failure = startFailure(reason);
    host.upgrade.recovery = upgradeRecovery(host, prepared.layout, prepared.fail(failure));
    throw failure;
  }
}

/**
 * An error that has a code already passes unchanged. A runtime that exits before it is ready, for
 * example, ends as runtime_start_failed, with the first reason kept as its cause.
 */
function startFailure(reason: unknown): DesktopUpgradeError {
  if (reason instanceof DesktopUpgradeError) return reason;
  if (reason instanceof RuntimeUpgradeFailedError) {
    return new DesktopUpgradeError('migration_failed', 'Workspace data could not be upgraded', { cause: reason });
  }
  return new DesktopUpgradeError('runtime_start_failed', 'Agent Runtime failed to start', { cause: reason });
}
