import { join, resolve } from 'node:path';
import { AssetPreviewHandler } from '../previews/asset-preview-handler.js';
import { handleMusicPackageRequest } from '../previews/music-package-broker.js';
import { handleSkillMediaRequest, isSkillMediaAddress } from '../previews/skill-media.js';
import { finishProjectDeletions } from '../projects/interrupted-project-deletions.js';
import { runDesktopDiagnostics } from '../self-check/run-desktop-diagnostics.js';
import { startDesktopTelemetry } from '../telemetry/start-desktop-telemetry.js';
import { prepareDesktopUpgrade } from '../upgrade/prepare-desktop-upgrade.js';
import type { DesktopHost } from './desktop-host.js';
import { hasExistingDesktopData } from './existing-desktop-data.js';
import { registerReadyChannels } from './register-ready-channels.js';
import { bootstrapRuntime, createRuntimeClient } from './start-agent-runtime.js';
import { startSignIn } from './start-sign-in.js';
import { startUpdates } from './start-updates.js';

/** Leads from a ready shell to the main window. Each step needs those before it; a failure ends the start. */
export async function runReadySequence(host: DesktopHost): Promise<void> {
  const { shell, windows, upgrade, startedAt } = host;
  const { application } = shell;
  if (process.platform !== 'win32' && !application.packaged) {
    const icon = join(application.applicationRoot, 'assets', 'ambrel-logo-icon.png');
    // From the command that starts us together with the local services. It stays when this build is gone.
    const launcher = JSON.parse(host.environment.AMBREL_LAUNCHER ?? '{}') as { icon?: string; command?: string[] };
    application.setDockIcon(launcher.icon ?? icon, launcher.command);
  }
  host.updater = startUpdates(host);
  answerSchemes(host);
  windows.installApplicationMenu();
  const { applicationDataRoot } = host.paths;
  const isUpgrade = hasExistingDesktopData(applicationDataRoot, application.version);
  if (isUpgrade) await windows.createUpgradeWindow();
  // Its page loads while the runtime starts, and what it asks waits for that.
  const mainWindow = isUpgrade ? undefined : windows.createMainWindow();
  mainWindow?.catch(() => {}); // it is awaited below
  await prepareWorkspace(host);
  registerReadyChannels(host);
  shell.channels.complete();

  await (mainWindow ?? windows.createMainWindow());
  host.telemetry?.track('app.ready', { startup_ms: Date.now() - startedAt });
  upgrade.publishDesktopUpgradeSnapshot({ phase: 'completed', canRetry: false });
  windows.upgradeWindow?.destroy();
  host.updater?.startAutomaticChecks();
  void host.assets.pictureCopies.tidy();
  await runDesktopDiagnostics({
    runtime: host.runtime,
    mainWindow: windows.mainWindow,
    htmlRenderBroker: host.htmlRenderBroker,
    environment: host.environment,
    quit: () => application.quit(),
  });
}

/** Brings the user's data up to date and starts the runtime on them. */
async function prepareWorkspace(host: DesktopHost): Promise<void> {
  const { shell, paths, distribution, upgrade } = host;
  const { version } = shell.application;
  const { applicationDataRoot, scratchRoot } = paths;

  const { buildNumber, compatibilityManifest } = distribution;
  const prepared = await prepareDesktopUpgrade({
    applicationDataRoot,
    scratchRoot,
    appVersion: version,
    buildNumber,
    compatibilityManifest,
    onPhase: (phase) => upgrade.publishDesktopUpgradeSnapshot({ phase, canRetry: false }),
  });
  host.layout = prepared.layout;
  host.authBroker = startSignIn(host);
  host.telemetry = startDesktopTelemetry({
    config: distribution,
    applicationDataRoot,
    appVersion: version,
    applicationSessionId: host.applicationSessionId,
    getAuthBroker: () => host.authBroker,
    log: host.log,
    fetchImpl: shell.network.fetch,
  });
  host.telemetry?.track('app.launch', { packaged: shell.application.packaged });
  // Whoever has quit meanwhile must not leave a runtime behind.
  if (host.shutdown.quitting) throw new Error('The application was quit while it started');
  host.runtime = createRuntimeClient(host, prepared);
  upgrade.publishDesktopUpgradeSnapshot({ phase: 'starting', canRetry: false });
  const bootstrap = bootstrapRuntime(host, host.runtime, prepared);
  // Node.js loads its classes for answers when the first one is made, which would hold up the page: now we only wait.
  setImmediate(() => new Response());
  await bootstrap;
  await finishProjectDeletions(applicationDataRoot, host.runtime);
}

/** Pictures, films, pages and music that the pages show. */
function answerSchemes(host: DesktopHost): void {
  const { shell, assets, windows, distribution } = host;
  const previews = new AssetPreviewHandler({ ...assets, windows });
  const skillMedia = () => ({ coverFolders: coverFolders(host), mediaBaseUrl: distribution.skillMediaBaseUrl });
  shell.schemes.handle('ambrel-asset', (request) =>
    isSkillMediaAddress(request.url)
      ? handleSkillMediaRequest(skillMedia(), request)
      : previews.handleAssetPreviewRequest(request),
  );
  shell.schemes.handle('ambrel-music', async (request) =>
    host.layout
      ? handleMusicPackageRequest(host.layout.artifactRoot, request)
      : new Response('Not Found', { status: 404 }),
  );
}

/** A newer package that was downloaded, then the one that the application carries. */
function coverFolders({ shell, layout, compiledHostDirectory }: DesktopHost): string[] {
  const { packaged, resourcesRoot } = shell.application;
  const carried = packaged ? resourcesRoot : resolve(compiledHostDirectory, '..', '..', 'assets');
  const roots = layout ? [layout.artifactRoot, carried] : [carried];
  return roots.map((root) => join(root, 'ambrel-skill-package', 'covers'));
}
