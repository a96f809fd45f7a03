/*
 * Puts the runtime together and sets it going: it reads the launch arguments, opens the workspace,
 * composes tools, engine, lifecycle and command handlers, and then starts the message loop. The
 * statements run once from top to bottom, and many take what an earlier one made. Some callbacks
 * go the other way and name constants declared further down, such as `publisher`, `updateCli` and
 * `handleCommand`. They may be handed over early, but a call before that declaration has run
 * throws a ReferenceError.
 */
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { agentBrowserFolder, clearAbandonedBrowsers } from './browser/start-agent-browser.js';
import { createHandleCommand, type HandleCommand } from './commands/runtime-command-dispatch.js';
import { createMusicPackageForSession } from './components/session-music-package.js';
import { loadCredentials, toProviderStatus } from './gateway/load-credentials.js';
import { ModelCapabilityRegistry } from './gateway/model-capabilities.js';
import { ModelCatalogRefreshScheduler } from './gateway/model-catalog-refresh-scheduler.js';
import { tovinModelOptionsWithThinkingFallback } from './gateway/tovin-models.js';
import { requireParentPort } from './host-link/parent-port.js';
import { RuntimeAuthTokenClient } from './host-link/runtime-auth-token-client.js';
import { RuntimeHtmlArtifactRenderer } from './host-link/runtime-html-artifact-renderer.js';
import { createRuntimeNotifier } from './host-link/runtime-notifier.js';
import { clearAbandonedTasks } from './infrastructure/process/clear-abandoned-tasks.js';
import {
  detectHostRuntimes,
  prepareSandbox,
  toolNamesWithoutPrograms,
} from './infrastructure/process/host-runtimes.js';
import { TaskScope } from './kernel/task-scope.js';
import { TovinImageVerifier } from './modules/artifact-verification/tovin-image-verifier.js';
import { startProviderRecoveryWorker } from './modules/provider-recovery/provider-recovery-worker.js';
import { noteSignedInAccount } from './providers/signed-in-account.js';
import { createModelCatalogPublication } from './publication/model-catalog-publication.js';
import { configureSkillDiscovery } from './skills/skill-discovery.js';
import { composeAgentEngine, type RuntimeParts } from './start-up/compose-agent-engine.js';
import { composeCommandHandlers, composeQueryHandler } from './start-up/compose-command-handlers.js';
import { composeGeneration, createCliUpdate } from './start-up/compose-generation.js';
import { composeInstalledParts } from './start-up/compose-installed-parts.js';
import { composeProjectShell } from './start-up/compose-project-shell.js';
import { composeProviderRecovery } from './start-up/compose-provider-recovery.js';
import { composeSkillScripts } from './start-up/compose-skill-scripts.js';
import { findBundledPrograms } from './start-up/find-bundled-programs.js';
import { openWorkspace } from './start-up/open-workspace.js';
import { parseRuntimeLaunchArguments } from './start-up/runtime-launch-arguments.js';
import { RuntimeLifecycleCoordinator } from './start-up/runtime-lifecycle-coordinator.js';
import { createRuntimeMessageLoop } from './start-up/runtime-message-loop.js';
import { tellingUpgradeFailure } from './start-up/workspace-upgrade-failure.js';
import { createRuntimeToolComposition } from './tool-tasks/runtime-tool-composition.js';

// The Agent Runtime: one process beside the desktop host, which starts it. What fails before the announcement ends it
// with the reason on its standard error.

const launch = parseRuntimeLaunchArguments(process.argv.slice(2), process.env);
// Reaches code that reads the variable from here on, and child processes that inherit the
// environment. A module that read it while being imported would have missed it, as imports are
// evaluated first.
process.env.AMBREL_DESKTOP_DATABASE_PATH = launch.databasePath;

const port = requireParentPort();
const credentials = loadCredentials(process.env);
const providers = toProviderStatus(credentials);
// Replaced before `providers` is handed on, since the workspace, the model catalog publication and
// the command handlers all get this same object.
providers.tovin.models = tovinModelOptionsWithThinkingFallback(providers.tovin.models);

const hostRuntimes = detectHostRuntimes({ repoRoot: launch.repoRoot });
configureSkillDiscovery({
  market: launch.runtimeMarket,
  locale: launch.runtimeLocale,
  mediaBaseUrl: launch.runtimeSkillMediaBaseUrl,
  missingTools: () => toolNamesWithoutPrograms(hostRuntimes.shell()),
});
const installed = composeInstalledParts(launch, {
  // `publisher` exists only once the workspace is open, so nothing may notify while the installed
  // parts are being composed.
  notify: () => publisher.notifyComponentSnapshot(),
  updateCli: (signal) => updateCli(signal),
});
const { skills, componentUpdates } = installed;
const authTokenClient = new RuntimeAuthTokenClient({
  port,
  // The client calls this before it hands out a credential, and an error thrown here rejects the
  // caller instead. So `database` and `publisher` must be ready before the first answer of the
  // host is accepted.
  onAccount(accountId) {
    if (noteSignedInAccount(database, accountId)) publisher.notifySnapshot();
  },
});
const htmlRenderer = new RuntimeHtmlArtifactRenderer({ port });
const multimodalVerifier = new TovinImageVerifier({
  credentials: authTokenClient,
  currentModel: () => credentials.tovinVerifierModel,
});
/**
 * Everything below waits for this. If it rejects, the module ends here and the message loop is not
 * started.
 */
const { workspace, database, publisher, projects, closeTargets } = await tellingUpgradeFailure(port, () =>
  openWorkspace({
    launch,
    providers,
    notifier: createRuntimeNotifier(port),
    artifactReviewers: { htmlRenderer, multimodalVerifier },
    componentUpdates: () => componentUpdates.snapshot(),
    featuredSkills: () => skills.featured(),
  }),
);

const { services } = workspace.store;
/**
 * `getAppLocale` is handed over without its object, so it must work without `this`. The same goes
 * for `publisher.snapshot` below.
 */
const models = new ModelCapabilityRegistry({ credentials, authTokenClient, language: services.getAppLocale });
const taskScope = new TaskScope({ owner: 'runtime.lifecycle' });
const commands = composeProjectShell(launch, services, findBundledPrograms(launch));
const generation = composeGeneration(launch, services, { ...commands, authTokenClient, publisher });
/**
 * May be undefined; the spreads below then leave the property out instead of setting it to
 * undefined.
 */
const structuredSkillScripts = composeSkillScripts(launch, commands);
const providerRecovery = composeProviderRecovery(services, {
  credentials,
  models,
  publisher,
  ambrelCli: generation.ambrelCli,
});
const updateCli = createCliUpdate(launch, commands, generation.ambrelCli);
const tools = createRuntimeToolComposition({
  database,
  services,
  scope: taskScope,
  artifactRoot: launch.artifactRoot,
  ...commands,
  generation,
  ...(structuredSkillScripts && { structuredSkillScripts }),
});
const parts: RuntimeParts = {
  launch,
  credentials,
  providers,
  database,
  workspace,
  publisher,
  taskScope,
  authTokenClient,
  models,
  musicPackageForSession: createMusicPackageForSession(services, launch.artifactRoot),
  skills,
  componentUpdates,
  tools,
  providerRecovery,
  ...(structuredSkillScripts && { structuredSkillScripts }),
  ambrelCli: generation.ambrelCli,
  ...commands,
};
/**
 * Wrapped in a function because `handleCommand` is declared further down. Commands the engine
 * gives this way go straight to that constant: they neither wait for the sandbox nor pass through
 * `projects.startNamed`, as those from the message loop do.
 */
const engine = composeAgentEngine(parts, (command) => handleCommand(command));

/** The first questions of the window come before a look for updates or missing files. */
const firstQuestions = (signal: AbortSignal) => delay(5_000, undefined, { signal, ref: false });

const lifecycle = new RuntimeLifecycleCoordinator({
  taskScope,
  modelCatalog: new ModelCatalogRefreshScheduler({
    refresh: () => models.refresh(),
    ...createModelCatalogPublication({ ...publisher, registry: models, providers }),
  }),
  startSkillPackageAutoUpdate: installed.startSkillPackageAutoUpdate,
  startProjects: (signal) => projects.startAll(signal),
  async startProviderRecovery() {
    await projects.startThoseAtWork();
    return startProviderRecoveryWorker({
      artifactRoot: launch.artifactRoot,
      artifactManifests: services.artifactObjectManifestService,
      reconcileProviderExecutions: providerRecovery.reconcileProviderExecutions,
    });
  },
  // Requests wait for the first time.
  async recoverDurableTasks(startup) {
    // Projects at work come first. The startup pass is given no view of active runs; a later one
    // gets a `has` that asks the engine.
    await projects.startThoseAtWork();
    // Asked anew for each run: one may begin while a pass is under way.
    return tools.durableTaskCoordinator.recoverInterruptedAgentRuns(
      startup ? undefined : { has: (runId) => engine.runs.isActive(runId) },
    );
  },
  onDurableTaskRecoveryChanged: () => publisher.notifySnapshot(),
  async updateCli(signal) {
    // Rejects when the signal aborts during the five seconds, and the update is then not begun.
    // The timer does not keep the process alive.
    await firstQuestions(signal);
    await componentUpdates.updateCli(signal);
  },
  // One step after the other: a step that fails ends the pass, and the ones after it are not run.
  async repairFiles(signal) {
    await firstQuestions(signal);
    await clearAbandonedBrowsers(agentBrowserFolder(launch.artifactRoot));
    for (const name of ['skill-script', 'component-processes'])
      await clearAbandonedTasks(join(launch.scratchRoot, name));
    await services.repairProjectFiles(signal);
    await services.deleteForgottenFiles(signal);
    await commands.projectShell.clearLeftFolders(signal);
  },
  closeTargets: [
    { name: 'html-artifact-renderer', close: () => htmlRenderer.close() },
    { name: 'approval-service', close: () => engine.approvals.close() },
    { name: 'auth-token-client', close: () => authTokenClient.close() },
    { name: 'project-shell', close: () => commands.projectShell.close() },
    { name: 'runtime-tools', close: () => tools.close() },
    ...closeTargets,
  ],
});

const handleCommand: HandleCommand = createHandleCommand({
  snapshot: publisher.snapshot,
  setAppLocale(locale) {
    // Choosing the current locale again does nothing: no snapshot, no catalog refresh.
    if (services.workspaceCatalog.getMetadata('app_locale') === locale) return;
    services.setAppLocale(locale);
    // The sample project follows, unless somebody has worked in it.
    services.sampleWorkspaceBootstrap.run();
    // Comes after both changes, so that one snapshot can show them together. The catalog refresh
    // needs the new locale in place too, because the registry was given `getAppLocale` for its
    // language; nobody waits for it.
    publisher.notifySnapshot();
    void lifecycle.triggerModelCatalogRefresh();
  },
  handlers: composeCommandHandlers(parts, engine, lifecycle),
});
const handleQuery = composeQueryHandler(parts);
const messageLoop = createRuntimeMessageLoop({
  port,
  launch,
  lifecycle,
  authTokenClient,
  htmlRenderer,
  // Commands wait until the sandbox has been tried; queries do not. Inside the method
  // `handleCommand` means the constant above, so this is no recursion.
  async handleCommand(command) {
    await sandboxTried;
    projects.startNamed(command);
    return handleCommand(command);
  },
  async handleQuery(query) {
    projects.startNamed(query);
    return handleQuery(query);
  },
  exit: (status) => process.exit(status),
});

// An exit listener gets synchronous time only: whatever `stop` leaves to a promise or a timer is
// not run.
process.on('exit', () => lifecycle.stop());
// The first signal begins the shutdown; a second one of the same kind finds this listener gone.
for (const signal of ['SIGTERM', 'SIGINT'] as const) process.once(signal, () => void messageLoop.shutdown());
// The host has gone. A runtime without one would keep the workspace from the next.
process.once('disconnect', () => void messageLoop.shutdown());

// The host hears of us first. Its answer, be it a request or the end, cannot arrive before the next line has run.
messageLoop.start();
// Not awaited: `sandboxTried` must be set in this same turn, or a command could reach it before
// its declaration has run.
void lifecycle.start();
// The first snapshot tells whether there is one.
const sandboxTried = prepareSandbox();
