import type { InstalledSkills } from '../commands/installed-skills.js';
import type { RuntimeComponentUpdates } from '../components/runtime-component-updates.js';
import type { SessionMusicPackage } from '../components/session-music-package.js';
import type { ProjectShellService } from '../project-tools/project-shell.js';
import { standIn } from '../store/store-context.js';
import type { DurableTaskRuntimeCoordinator } from '../tool-tasks/durable-task-runtime-coordinator.js';
import type { RuntimeToolComposition } from '../tool-tasks/runtime-tool-composition.js';

/**
 * What is built on the workspace and is not there yet. Whoever builds one of them takes it out here and composes it in
 * the entry.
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
