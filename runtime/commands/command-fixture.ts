/*
 * Builds a complete command runtime on a new workspace database and keeps a record of what it
 * tells pages. `openCommands` wires the workspace, tools, engine and publisher together and hands
 * back `send`, the way in for a test, with the `published` record that the notifier fills.
 * `openProject` goes through that same `send` to create a first project, so its creation is
 * already in the record. Both must be called while a test runs, because they register their
 * clean-up with that test.
 */
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import type { RuntimeCommand, RuntimeCommandCompleted } from '../../shared/contracts/runtime-commands.js';
import type { RuntimeEvent } from '../../shared/contracts/runtime-messages.js';
import { createMusicPackageForSession } from '../components/session-music-package.js';
import { loadCredentials, toProviderStatus } from '../gateway/load-credentials.js';
import { createRuntimeNotifier } from '../host-link/runtime-notifier.js';
import { TaskScope } from '../kernel/task-scope.js';
import { createRuntimeStatePublisher } from '../publication/runtime-state-publisher.js';
import { type AgentEngine, composeAgentEngine, type RuntimeParts } from '../start-up/compose-agent-engine.js';
import { composeCommandHandlers } from '../start-up/compose-command-handlers.js';
import { composeInstalledParts } from '../start-up/compose-installed-parts.js';
import { composeProjectShell } from '../start-up/compose-project-shell.js';
import { createWorkspaceRuntime } from '../start-up/workspace-runtime.js';
import { createWorkspaceDatabase } from '../testing/workspace-database.js';
import { createRuntimeToolComposition } from '../tool-tasks/runtime-tool-composition.js';
import type { ComponentCommandDependencies } from './component-command-handler.js';
import { createHandleCommand } from './runtime-command-dispatch.js';

/** Where a test needs more than the runtime has, or something else. */
type Neighbours = Partial<
  Pick<AgentEngine, 'executePiRun' | 'ensureSessionModel'> &
    Pick<ComponentCommandDependencies, 'skills' | 'componentUpdates' | 'musicPackageForSession'>
>;

/**
 * All commands on a new workspace, composed as the runtime does it, and what they tell pages: the domains of the deltas,
 * `catalog` for all lists, or `snapshot`.
 */
export function openCommands(neighbours: Neighbours = {}) {
  const { connection: database, folder, dispose } = createWorkspaceDatabase();
  onTestFinished(dispose);
  const published: string[] = [];
  const notifier = createRuntimeNotifier({
    postMessage(event) {
      // Only neighbouring `catalog` entries are merged, since one change can arrive as several
      // deltas. Three catalog deltas in a row leave one entry, while `catalog`, `vevavi.document`,
      // `catalog` stays as three. Other names are kept each time they come.
      const name = nameOf(event as RuntimeEvent);
      if (name !== 'catalog' || published.at(-1) !== 'catalog') published.push(name);
    },
    on: () => {},
  });
  const workspace = createWorkspaceRuntime(database, {
    managedProjectsRoot: join(folder, 'Projects'),
    managedImportsRoot: join(folder, 'imports'),
    agentDataRoot: join(folder, 'agent'),
    // These two deltas go from the workspace straight to the notifier, not through the publisher,
    // so the notifier has to exist before the workspace.
    onVevaviDocumentDelta: (value) => notifier.notifySnapshotDelta({ domain: 'vevavi.document', value }),
    onConversationTimelineDelta: (value) =>
      notifier.notifySnapshotDelta({ domain: 'conversation.timeline.delta', value }),
  });
  const { services } = workspace.store;
  const credentials = loadCredentials({});
  const providers = toProviderStatus(credentials);
  const taskScope = new TaskScope({ owner: 'test' });
  const shell = composeProjectShell(
    { repoRoot: folder, artifactRoot: folder, scratchRoot: join(folder, 'scratch') },
    services,
  );
  const artifactRoot = join(folder, 'artifacts');
  const tools = createRuntimeToolComposition({ database, services, scope: taskScope, artifactRoot, ...shell });
  // Vitest runs these hooks in reverse order of registration, so the tools close before `dispose`
  // takes the workspace database away.
  onTestFinished(() => tools.close());
  const launch = { repoRoot: folder, artifactRoot, agentDataRoot: join(folder, 'agent') };
  const { skills, componentUpdates } = composeInstalledParts(launch, { notify: () => {}, updateCli: vi.fn() });
  // The order of the spreads decides what a test can replace: `neighbours` come after the real
  // skills, updates and music, and before the shell, `launch` and `publisher`. The cast goes
  // through `unknown`, so the compiler does not tell when `RuntimeParts` asks for more.
  const parts = {
    credentials,
    providers,
    workspace,
    database,
    taskScope,
    tools,
    skills,
    componentUpdates,
    musicPackageForSession: createMusicPackageForSession(services, launch.artifactRoot),
    providerRecovery: { cancelProviderRecovery: () => {} },
    ambrelCli: { prepare: () => () => {} },
    authTokenClient: { learnAccount: async () => false },
    ...neighbours,
    ...shell,
    launch,
    publisher: createRuntimeStatePublisher({
      notifier,
      providers,
      services,
      componentUpdates: componentUpdates.snapshot,
      featuredSkills: skills.featured,
      liveAgentNodeIds: () => [],
      transcriptActivities: () => [],
    }),
  } as unknown as RuntimeParts;
  // `handle` is declared only below, which works as long as the callback runs later; a call during
  // composition would throw a ReferenceError. `neighbours` are spread again here so that a test's
  // `executePiRun` or `ensureSessionModel` replaces that of the engine.
  const engine = { ...composeAgentEngine(parts, () => handle({ type: 'bootstrap' })), ...neighbours };
  const handle = createHandleCommand({
    snapshot: parts.publisher.snapshot,
    setAppLocale: services.setAppLocale,
    handlers: composeCommandHandlers(parts, engine, { triggerModelCatalogRefresh: async () => true }),
  });
  return {
    database,
    folder,
    services,
    published,
    migrationReport: workspace.migrationReport,
    // The cast suits ordinary commands; `bootstrap` answers with the state instead. A command that
    // fails rejects here.
    send: async (command: RuntimeCommand) => (await handle(command)) as RuntimeCommandCompleted,
  };
}

/** One publication of the catalog has up to three deltas. */
const catalogDomains = ['workspace.catalog.delta', 'conversation.sessions.delta', 'workspace.active.delta'];

/**
 * `snapshot.changed` becomes `snapshot`, `workspace.active.delta` becomes `catalog`, and
 * `vevavi.document` stays as it is.
 */
function nameOf(event: RuntimeEvent): string {
  if (event.type !== 'snapshot.delta') return event.type.replace('snapshot.changed', 'snapshot');
  const { domain } = event.delta;
  return catalogDomains.includes(domain) ? 'catalog' : domain;
}

/** A project with its canvas and conversation, in front. */
export async function openProject(neighbours?: Neighbours) {
  const commands = openCommands(neighbours);
  const { projectId, vevaviId, sessionId } = await commands.send({ type: 'project.create', name: 'Film' });
  // The ids are optional in the answer; this check also narrows them to strings for the callers.
  if (!projectId || !vevaviId || !sessionId) throw new Error('The new project is not whole');
  // Adds to the `published` record like any command, so tests clear that record after making their
  // notes.
  const note = async (title: string) => {
    const command = { type: 'vevavi.node.create', sessionId, kind: 'instruction', title } as const;
    return (await commands.send(command)).nodeIds![0]!;
  };
  return { ...commands, projectId, vevaviId, sessionId, note };
}
