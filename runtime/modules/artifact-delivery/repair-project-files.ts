import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../../shared/values/message-of.js';
import { normalizeAgentToolBatchError } from '../../kernel/normalize-agent-tool-batch-error.js';
import { nodeItems } from '../assets/node-items.js';
import { ReplicaUnavailableError } from '../assets/replica-unavailable-error.js';
import type {
  ProjectArtifactDeliveryRepository,
  StoredProjectDelivery,
} from './project-artifact-delivery-repository.js';
import type { ProjectArtifactDeliveryService } from './project-artifact-delivery-service.js';
import type { ProjectDeliveryRole } from './project-file-delivery.js';

interface MissingProjectFile {
  sessionId: string;
  versionId: string;
  role: ProjectDeliveryRole;
  /** True for a file that lay there before: that of a card does not make up for it. */
  wasDelivered: boolean;
}

export interface ProjectFileRepairDependencies {
  repository: Pick<ProjectArtifactDeliveryRepository, 'listDeliveries' | 'listCardsWithoutFile'>;
  deliveries: Pick<ProjectArtifactDeliveryService, 'deliverVersion' | 'ensureProjectFileForVersion'>;
}

/**
 * Brings results back into the folders of their projects: those that a crash or a full disk has kept from getting there,
 * and those whose copy was deleted. For after the start: it may have to copy large files, one after another.
 */
export async function repairProjectFiles(
  { repository, deliveries }: ProjectFileRepairDependencies,
  signal: AbortSignal,
): Promise<void> {
  for (const { sessionId, versionId, role, wasDelivered } of missingFiles(repository)) {
    try {
      if (wasDelivered) await deliveries.deliverVersion(sessionId, versionId, role);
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
    const { projectRoot, projectId, versionId } = delivery;
    // Each folder is tried once: a drive that does not answer takes its time to say so.
    const isAvailable = availableRoots.get(projectRoot) ?? fileSize(projectRoot) !== undefined;
    availableRoots.set(projectRoot, isAvailable);
    if (isAvailable && !isInPlace(delivery)) {
      missing.set(`${projectId} ${versionId}`, { ...delivery, wasDelivered: true });
    }
  }
  for (const { sessionId, vevaviId, kind, dataJson } of repository.listCardsWithoutFile()) {
    for (const { assetRef } of nodeItems(dataJson)) {
      if (assetRef?.shape !== 'file') continue;
      const { versionId } = assetRef;
      const role = kind === 'source' ? 'source' : 'output';
      const key = `${vevaviId} ${versionId}`;
      if (!missing.has(key)) missing.set(key, { sessionId, versionId, role, wasDelivered: false });
    }
  }
  return [...missing.values()];
}

function isInPlace({ projectRoot, relativePath, totalBytes }: StoredProjectDelivery): boolean {
  return relativePath !== undefined && fileSize(join(projectRoot, relativePath)) === totalBytes;
}

function fileSize(path: string): number | undefined {
  try {
    return lstatSync(path, { throwIfNoEntry: false })?.size;
  } catch {
    return undefined;
  }
}
