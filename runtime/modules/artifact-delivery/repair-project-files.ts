import { lstatSync } from 'node:fs';
import { messageOf } from '../../../shared/values/message-of.js';
import { normalizeAgentToolBatchError } from '../../kernel/normalize-agent-tool-batch-error.js';
import { nodeItems } from '../assets/node-items.js';
import { ReplicaUnavailableError } from '../assets/replica-unavailable-error.js';
import type { ProjectArtifactDeliveryRepository } from './project-artifact-delivery-repository.js';
import type { ProjectArtifactDeliveryService } from './project-artifact-delivery-service.js';
import type { ProjectDeliveryRole } from './project-file-delivery.js';

interface MissingProjectFile {
  projectId: string;
  sessionId: string;
  versionId: string;
  role: ProjectDeliveryRole;
  /** True for a file that was to lie there besides: that of a card does not make up for it. */
  isDelivery: boolean;
}

export interface ProjectFileRepairDependencies {
  repository: Pick<
    ProjectArtifactDeliveryRepository,
    'listDeliveries' | 'listCardsWithoutFile' | 'listUndeliveredMaterials'
  >;
  deliveries: Pick<
    ProjectArtifactDeliveryService,
    'deliverVersion' | 'ensureProjectFileForVersion' | 'countKeptMaterial'
  >;
}

/**
 * Brings results and materials into the folders of their projects that a crash or a full disk has kept from getting there.
 * What has been there belongs to the user, who may have moved, deleted or corrected it. For after the start, and for a
 * project that is about to be removed: it may have to copy large files, one after another.
 */
export async function repairProjectFiles(
  { repository, deliveries }: ProjectFileRepairDependencies,
  signal: AbortSignal,
  onlyProjectId?: string,
): Promise<void> {
  for (const { sessionId, versionId, role, isDelivery } of missingFiles({ repository, deliveries }, onlyProjectId)) {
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

function missingFiles(
  { repository, deliveries }: ProjectFileRepairDependencies,
  onlyProjectId: string | undefined,
): MissingProjectFile[] {
  const missing = new Map<string, MissingProjectFile>();
  const add = (file: MissingProjectFile) => {
    if (onlyProjectId !== undefined && file.projectId !== onlyProjectId) return;
    const key = `${file.projectId} ${file.versionId}`;
    if (!missing.has(key)) missing.set(key, file);
  };
  const availableRoots = new Map<string, boolean>();
  const isAvailable = (projectRoot: string) => {
    // Each folder is tried once: a drive that does not answer takes its time to say so.
    const isKnown = availableRoots.get(projectRoot) ?? isThere(projectRoot);
    availableRoots.set(projectRoot, isKnown);
    return isKnown;
  };
  for (const delivery of repository.listDeliveries()) {
    if (delivery.relativePath !== undefined || !isAvailable(delivery.projectRoot)) continue;
    add({ ...delivery, isDelivery: true });
  }
  for (const { kind, dataJson, ...card } of repository.listCardsWithoutFile()) {
    for (const { assetRef } of nodeItems(dataJson)) {
      if (assetRef?.shape !== 'file') continue;
      add({ ...card, versionId: assetRef.versionId, role: kind === 'source' ? 'source' : 'output', isDelivery: false });
    }
  }
  for (const material of repository.listUndeliveredMaterials(onlyProjectId)) {
    const { projectId, versionId, sessionId, projectRoot } = material;
    if (!isAvailable(projectRoot) || deliveries.countKeptMaterial(material) || sessionId === undefined) continue;
    add({ projectId, versionId, sessionId, role: 'source', isDelivery: false });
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
