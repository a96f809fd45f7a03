import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { RuntimeCommand, RuntimeCommandCompleted } from '../../shared/contracts/runtime-commands.js';
import type { RuntimeEvent } from '../../shared/contracts/runtime-messages.js';
import { loadCredentials, toProviderStatus } from '../gateway/load-credentials.js';
import { createRuntimeNotifier } from '../host-link/runtime-notifier.js';
import { createRuntimeStatePublisher } from '../publication/runtime-state-publisher.js';
import { createEnsureSessionModel } from '../start-up/ensure-session-model.js';
import { createWorkspaceRuntime } from '../start-up/workspace-runtime.js';
import { standIn } from '../store/store-context.js';
import { createWorkspaceDatabase } from '../testing/workspace-database.js';
import { handleAwaitedCommand } from './awaited-command-handler.js';
import { createConversationCommandHandler } from './conversation-command-handler.js';
import { createResidualCommandHandler, type ResidualCommandDependencies } from './residual-command-handler.js';
import { createHandleCommand } from './runtime-command-dispatch.js';
import { createVevaviCommandHandler, type VevaviCommandDependencies } from './vevavi-command-handler.js';
import { createWorkspaceCommandHandler, type WorkspaceCommandDependencies } from './workspace-command-handler.js';

/** What no workspace has by itself. */
type Neighbours = Pick<WorkspaceCommandDependencies, 'projectShell' | 'ensureSessionModel'> &
  Pick<VevaviCommandDependencies, 'executePiRun'> &
  Pick<ResidualCommandDependencies, 'componentUpdates' | 'skills' | 'musicPackageForSession'>;

/** All commands on a new workspace, and what they tell pages: the domains of the deltas, `catalog` for all lists, or `snapshot`. */
export function openCommands(neighbours: Partial<Neighbours> = {}) {
  const { connection: database, folder, dispose } = createWorkspaceDatabase();
  onTestFinished(dispose);
  const published: string[] = [];
  const { notify, notifySnapshotDelta } = createRuntimeNotifier({
    postMessage(event) {
      const name = nameOf(event as RuntimeEvent);
      if (name !== 'catalog' || published.at(-1) !== 'catalog') published.push(name);
    },
    on: () => {},
  });
  const { store, migrationReport } = createWorkspaceRuntime(database, {
    managedProjectsRoot: join(folder, 'Projects'),
    managedImportsRoot: join(folder, 'imports'),
    agentDataRoot: join(folder, 'agent'),
    onVevaviDocumentDelta: (value) => notifySnapshotDelta({ domain: 'vevavi.document', value }),
    onConversationTimelineDelta: (value) => notifySnapshotDelta({ domain: 'conversation.timeline.delta', value }),
  });
  const { services } = store;
  const credentials = loadCredentials({});
  const providers = toProviderStatus(credentials);
  const publisher = createRuntimeStatePublisher({
    ...{ notifier: { notify, notifySnapshotDelta }, providers, services },
    componentUpdates: () => ({ checking: false, musicPackage: { installed: false } }),
    featuredSkills: () => [],
    liveAgentNodeIds: () => [],
    transcriptActivities: () => [],
  });
  const dependencies = {
    ...{ services, publisher, ...publisher },
    ensureSessionModel: createEnsureSessionModel({ services, credentials, providers }),
    resolveModel: (model?: string) => model ?? credentials.tovinModel,
    defaultModelId: credentials.tovinModel,
    artifactRoot: join(folder, 'artifacts'),
    triggerModelCatalogRefresh: async () => true,
    ...missingNeighbours,
    ...neighbours,
  };
  const handle = createHandleCommand({
    setAppLocale: services.setAppLocale,
    handlers: [
      createWorkspaceCommandHandler(dependencies),
      createConversationCommandHandler(dependencies),
      createVevaviCommandHandler(dependencies),
      handleAwaitedCommand,
      createResidualCommandHandler(dependencies),
    ],
  });
  return {
    ...{ database, folder, services, migrationReport, published },
    send: async (command: RuntimeCommand) => (await handle(command)) as RuntimeCommandCompleted,
  };
}

const missingNeighbours: Omit<Neighbours, 'ensureSessionModel'> = {
  projectShell: standIn('Shell'),
  executePiRun: async () => 'run',
  componentUpdates: standIn('Component updates'),
  skills: standIn('Skills'),
  musicPackageForSession: () => standIn('Music'),
};

/** One publication of the catalog has up to three deltas. */
const catalogDomains = ['workspace.catalog.delta', 'conversation.sessions.delta', 'workspace.active.delta'];

function nameOf(event: RuntimeEvent): string {
  if (event.type !== 'snapshot.delta') return event.type.replace('snapshot.changed', 'snapshot');
  const { domain } = event.delta;
  return catalogDomains.includes(domain) ? 'catalog' : domain;
}

/** A project with its canvas and conversation, in front. */
export async function openProject(neighbours?: Partial<Neighbours>) {
  const commands = openCommands(neighbours);
  const { projectId, vevaviId, sessionId } = await commands.send({ type: 'project.create', name: 'Film' });
  if (!projectId || !vevaviId || !sessionId) throw new Error('The new project is not whole');
  const note = async (title: string) => {
    const command = { type: 'vevavi.node.create', sessionId, kind: 'instruction', title } as const;
    return (await commands.send(command)).nodeIds![0]!;
  };
  return { ...commands, projectId, vevaviId, sessionId, note };
}
