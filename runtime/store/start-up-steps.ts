import { resolve } from 'node:path';
import { hasSilentFolders } from '../../platform/silent-folders.js';
import { attemptEach } from '../../shared/values/attempt-each.js';
import { projectProviderExecutionRecoveryStates } from '../modules/provider-recovery/project-provider-executions.js';
import type { MaintenanceOptions } from '../modules/workspace/project-workspace.js';
import { holdsAnotherProject, isOfNewerVersion } from '../project-folder/require-project-folder.js';
import type { StoreServices } from './store-services.js';

/** What becomes of one project at the start. */
export type StartProject = (projectId: string) => void;

export interface StartUpStep {
  readonly name: string;
  run(): void;
}

/**
 * What every start repairs in the workspace, in this order. Each step commits its own work and may find it done already.
 * None looks into the folders of projects.
 */
export function createStartUpSteps(services: StoreServices): readonly StartUpStep[] {
  const { providerExecutions, artifactVerifications, runtimeRecovery, sessionNavigation } = services;
  const { sampleWorkspaceBootstrap } = services;
  const step = (name: string, run: () => unknown): StartUpStep => ({ name, run: () => void run() });
  return [
    // Whoever held a lease has ended: this process has the workspace for itself.
    step('provider-execution-recovery', () =>
      providerExecutions.recoverInterruptedExecutions({ everyLeaseLapsed: true }),
    ),
    step('artifact-verification-recovery', () => artifactVerifications.recoverInterrupted()),
    step('durable-task-recovery', () => runtimeRecovery.recoverInterruptedDurableTasks()),
    step('scheduler-checkpoint-reconciliation', () => runtimeRecovery.reconcileOrphanedPiDurableTaskCheckpoints()),
    step('provider-state-projection', () =>
      projectProviderExecutionRecoveryStates(
        providerExecutions.listUnsettled(),
        {
          toolCalls: services.agentToolCallLifecycle,
          toolCallReads: services.agentToolCallReads,
          runUpdates: services.agentRunUpdates,
          timeline: services.conversationTimeline,
        },
        services.conversationCopy,
      ),
    ),
    step('sample-workspace-seed', () => sampleWorkspaceBootstrap.run()),
    step('workspace-upgrade-damage-notice', () => services.workspaceNotices.tellOfUpgrade()),
    // Once after an upgrade. The files of a folder that does not answer now would never be listed.
    step('workspace-early-asset-listing', () => hasSilentFolders() || services.listEarlyItems()),
    step('sample-workspace-asset-reconciliation', () => sampleWorkspaceBootstrap.repairSampleAssetReplicas()),
    step('session-restoration', () => sessionNavigation.restoreVevaviSessionAfterRuntimeStart()),
  ];
}

/**
 * Repairs one project together with its folder, and may find that done already. One that cannot be repaired, as on a drive
 * that is not connected, keeps none of the others from their turn.
 */
export function createProjectStart(services: StoreServices): StartProject {
  const { interruptedFileMoves, workspaceCatalog, workspaceVevaviDeletion } = services;
  const { workspaceCreation, workspaceVevaviPathOperations, workspaceProjectionReconciliation } = services;
  const { projectPackageProjections } = services;
  const steps: Record<string, (options: MaintenanceOptions & { projectId: string }) => unknown> = {
    'interrupted-file-moves': ({ projectId }) => {
      const projectRoot = workspaceCatalog.getProjectRoot(projectId);
      if (projectRoot !== undefined) interruptedFileMoves.settle({ projectId, projectRoot });
    },
    'unwritten-folder': (options) => projectPackageProjections.beginUnwrittenFolders(options),
    'closed-folder-notice': ({ projectId }) => tellOfClosedFolder(services, projectId),
    // Before anything is written into the folder by what an older database says.
    'newer-project-takeover': (options) => workspaceCreation.takeOverNewerProjects(options),
    'path-operation-recovery': (options) => workspaceVevaviPathOperations.recover(options),
    'canvas-directory-alignment': (options) => workspaceVevaviPathOperations.alignReadableDirectories(options),
    'deletion-recovery': (options) => workspaceVevaviDeletion.finishInterrupted(options),
    'missing-canvas-recovery': (options) => workspaceCreation.recoverMissingVevavies(options),
    'projection-reconciliation': (options) => workspaceProjectionReconciliation.run(options),
    // The step before has looked into the folder.
    'package-reconciliation': (options) => projectPackageProjections.reconcile({ ...options, onlyChanged: true }),
  };
  return (projectId) => {
    const failures = attemptEach(Object.entries(steps), ([name, run]) =>
      run({ projectId, onFailure: (failure) => reportProject(services, name, failure) }),
    );
    for (const { item, error } of failures) reportProject(services, item[0], { projectId, error });
  };
}

function tellOfClosedFolder({ workspaceCatalog, workspaceNotices }: StoreServices, only: string): void {
  for (const { projectId, path } of workspaceCatalog.listProjectFolders(only)) {
    const folder = { path: resolve(path) };
    if (holdsAnotherProject({ projectId, projectRoot: path })) {
      workspaceNotices.tellOfProject(projectId, 'notice.otherProject', folder);
    } else if (isOfNewerVersion(path)) {
      workspaceNotices.tellOfProject(projectId, 'notice.newerVersion', folder);
    }
  }
}

function reportProject(
  { projectPackageProjections }: StoreServices,
  step: string,
  { projectId, vevaviId, error }: Parameters<NonNullable<MaintenanceOptions['onFailure']>>[0],
): void {
  const place = [projectId && `project ${projectId}`, vevaviId && `Vevavi ${vevaviId}`].filter(Boolean).join(', ');
  console.warn(`[Agent Runtime] ${step} failed for ${place}; the next start tries again`, error);
  // Then the next start writes the whole folder anew.
  if (projectId) projectPackageProjections.recordFailure(projectId, error);
}
