import type { ComponentUpdateSnapshot } from '../../shared/contracts/skills.js';
import type { PiRunServices } from '../agent/tools/pi-run-context.js';
import type { SessionMusicPackage } from '../agent/tools/session-music-package.js';
import type { InstalledSkills } from '../commands/installed-skills.js';
import type { ResidualCommandDependencies } from '../commands/residual-command-handler.js';
import type { WorkspaceCapabilityDependencies } from '../commands/workspace-capabilities.js';
import type { WorkspaceCommandDependencies } from '../commands/workspace-command-handler.js';
import { standIn } from '../store/store-context.js';
import type { DurableTaskRuntimeCoordinator } from '../tool-tasks/durable-task-runtime-coordinator.js';
import type { RuntimeToolComposition } from '../tool-tasks/runtime-tool-composition.js';

/** Runs commands of the user and the agent in the folders of a conversation. */
export type ProjectShellService = PiRunServices['projectShell'] &
  WorkspaceCommandDependencies['projectShell'] &
  WorkspaceCapabilityDependencies['projectShell'];

/** Keeps what the application has installed up to date. */
export type RuntimeComponentUpdates = ResidualCommandDependencies['componentUpdates'] & {
  snapshot(): ComponentUpdateSnapshot;
  updateCli(signal: AbortSignal): Promise<void>;
};

/**
 * What is built on the workspace and is not there yet. Whoever builds one of them takes it out here, with its type, and
 * composes it in the entry.
 */
export const servicesToCome = {
  componentUpdates: standIn<RuntimeComponentUpdates>('RuntimeComponentUpdates', {
    snapshot: () => ({ checking: false, musicPackage: { installed: false } }),
    updateCli: async () => {},
  }),
  skills: standIn<InstalledSkills>('InstalledSkills', {
    list: () => [],
    featured: () => [],
    packageStatus: () => ({ updating: false }),
  }),
  projectShell: standIn<ProjectShellService>('ProjectShellService', {
    snapshot: () => ({ locations: [], runs: [] }),
  }),
  tools: standIn<RuntimeToolComposition>('RuntimeToolComposition', {
    durableTaskCoordinator: standIn<DurableTaskRuntimeCoordinator>('DurableTaskRuntimeCoordinator', {
      cancelAgentRunTasks: async () => {},
      recoverInterruptedAgentRuns: async () => ({ reconciledRunIds: [], changedRunIds: [], failures: [] }),
    }),
    close: () => {},
  }),
  musicPackageForSession: () => standIn<SessionMusicPackage>('SessionMusicPackage'),
};
