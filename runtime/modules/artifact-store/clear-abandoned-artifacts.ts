import type { ArtifactObjectManifestService } from './artifact-object-manifest-service.js';
import { ArtifactWriter } from './artifact-writer.js';

/** Deletes what executions have left that ended half-way, and files whose tool call has failed before anybody used them. */
export async function clearAbandonedArtifacts(
  manifests: Pick<ArtifactObjectManifestService, 'claimQuarantine' | 'completeQuarantine'>,
  artifactRoot: string,
): Promise<void> {
  const writer = new ArtifactWriter({ artifactRoot });
  await writer.reconcileStaging();
  for (const abandoned of manifests.claimQuarantine()) {
    try {
      await writer.quarantineManifest(abandoned.manifest);
      manifests.completeQuarantine(abandoned);
    } catch (error) {
      console.warn(`The files of ${abandoned.executionId} could not be deleted; the next start tries again`, error);
    }
  }
}
