import { resolve } from 'node:path';
import { projectProviderExecutionRecoveryStates } from '../modules/provider-recovery/project-provider-executions.js';
import type { MaintenanceOptions } from '../modules/workspace/project-workspace.js';
import { holdsAnotherProject, isOfNewerVersion } from '../project-folder/require-project-folder.js';
import type { StoreServices } from './store-services.js';

export interface StartUpStep {
  readonly name: string;
  run(): void;
}

/**
 * What every start repairs, in this order. Each step commits its own work and may find it done already. A project that
 * cannot be repaired, as on a drive that is not connected, keeps neither the others nor the application from starting.
 */
export function createStartUpSteps(services: StoreServices): readonly StartUpStep[] {
  const { providerExecutions, artifactVerifications, runtimeRecovery, sessionNavigation } = services;
  const { workspaceCreation, workspaceVevaviPathOperations, workspaceProjectionReconciliation } = services;
  const { projectPackageProjections, sampleWorkspaceBootstrap, workspaceVevaviDeletion } = services;
  const step = (name: string, run: (options: MaintenanceOptions) => unknown): StartUpStep => ({
    name,
    run: () => void run({ onFailure: (failure) => reportProject(services, name, failure) }),
  });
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
    step('workspace-unwritten-folders', (options) => projectPackageProjections.beginUnwrittenFolders(options)),
    step('workspace-closed-folder-notice', () => tellOfClosedFolders(services)),
    step('workspace-upgrade-damage-notice', () => services.workspaceNotices.tellOfUpgrade()),
    // Before anything is written into the folders by what an older database says.
    step('workspace-newer-project-takeover', (options) => workspaceCreation.takeOverNewerProjects(options)),
    step('workspace-path-operation-recovery', (options) => workspaceVevaviPathOperations.recover(options)),
    step('workspace-canvas-directory-alignment', (options) =>
      workspaceVevaviPathOperations.alignReadableDirectories(options),
    ),
    step('workspace-deletion-recovery', (options) => workspaceVevaviDeletion.finishInterrupted(options)),
    step('workspace-missing-canvas-recovery', (options) => workspaceCreation.recoverMissingVevavies(options)),
    step('workspace-early-asset-listing', () => services.listEarlyItems()),
    step('sample-workspace-asset-reconciliation', () => sampleWorkspaceBootstrap.repairSampleAssetReplicas()),
    step('workspace-projection-reconciliation', (options) => workspaceProjectionReconciliation.run(options)),
    // The step before has looked into each folder.
    step('project-package-reconciliation', (options) =>
      projectPackageProjections.reconcile({ ...options, onlyChanged: true }),
    ),
    step('session-restoration', () => sessionNavigation.restoreVevaviSessionAfterRuntimeStart()),
  ];
}

function tellOfClosedFolders({ workspaceCatalog, workspaceNotices }: StoreServices): void {
  for (const { projectId, path } of workspaceCatalog.listProjectFolders()) {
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
