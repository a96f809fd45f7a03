import { lstatSync } from 'node:fs';
import { messageOf } from '../../../shared/values/message-of.js';
import { normalizeAgentToolBatchError } from '../../kernel/normalize-agent-tool-batch-error.js';
import { nodeItems } from '../assets/node-items.js';
import { ReplicaUnavailableError } from '../assets/replica-unavailable-error.js';
import type { ProjectArtifactDeliveryRepository } from './project-artifact-delivery-repository.js';
import type { ProjectArtifactDeliveryService } from './project-artifact-delivery-service.js';
import type { ProjectDeliveryRole } from './project-file-delivery.js';

interface MissingProjectFile {
  sessionId: string;
  versionId: string;
  role: ProjectDeliveryRole;
  /** True for a file that was to lie there besides: that of a card does not make up for it. */
  isDelivery: boolean;
}

export interface ProjectFileRepairDependencies {
  repository: Pick<ProjectArtifactDeliveryRepository, 'listDeliveries' | 'listCardsWithoutFile'>;
  deliveries: Pick<ProjectArtifactDeliveryService, 'deliverVersion' | 'ensureProjectFileForVersion'>;
}

/**
 * Brings results into the folders of their projects that a crash or a full disk has kept from getting there. What has been
 * there belongs to the user, who may have moved, deleted or corrected it. For after the start: it may have to copy large
 * files, one after another.
 */
export async function repairProjectFiles(
  { repository, deliveries }: ProjectFileRepairDependencies,
  signal: AbortSignal,
): Promise<void> {
  for (const { sessionId, versionId, role, isDelivery } of missingFiles(repository)) {
    try {
      if (isDelivery) await deliveries.deliverVersion(sessionId, versionId, role);
      else await deliveries.ensureProjectFileForVersion(sessionId, versionId, role);
    } catch (error) {
      if (signal.aborted) return;
      // The library says so where it matters.
      if (error instanceof ReplicaUnavailableError) continue;
      console.warn('[Project Artifact] Vevavi replica reconciliation failed', {
        sessionId,
        versionId,
        error: normalizeAgentToolBatchError(messageOf(error)),
      });
    }
    if (signal.aborted) return;
  }
}

function missingFiles(repository: ProjectFileRepairDependencies['repository']): MissingProjectFile[] {
  const missing = new Map<string, MissingProjectFile>();
  const availableRoots = new Map<string, boolean>();
  for (const delivery of repository.listDeliveries()) {
    const { projectRoot, projectId, versionId, relativePath } = delivery;
    if (relativePath !== undefined) continue;
    // Each folder is tried once: a drive that does not answer takes its time to say so.
    const isAvailable = availableRoots.get(projectRoot) ?? isThere(projectRoot);
    availableRoots.set(projectRoot, isAvailable);
    if (isAvailable) missing.set(`${projectId} ${versionId}`, { ...delivery, isDelivery: true });
  }
  for (const { sessionId, vevaviId, kind, dataJson } of repository.listCardsWithoutFile()) {
    for (const { assetRef } of nodeItems(dataJson)) {
      if (assetRef?.shape !== 'file') continue;
      const { versionId } = assetRef;
      const role = kind === 'source' ? 'source' : 'output';
      const key = `${vevaviId} ${versionId}`;
      if (!missing.has(key)) missing.set(key, { sessionId, versionId, role, isDelivery: false });
    }
  }
  return [...missing.values()];
}

function isThere(path: string): boolean {
  try {
    return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
  } catch {
    return false;
  }
}
