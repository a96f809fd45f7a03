import type { ArtifactObjectManifestService } from '../artifact-store/artifact-object-manifest-service.js';
import { ArtifactWriter } from '../artifact-store/artifact-writer.js';

export interface ProviderRecoveryWorkerDependencies {
  artifactRoot: string;
  artifactManifests: Pick<ArtifactObjectManifestService, 'claimQuarantine' | 'completeQuarantine'>;
  /** Brings home what was paid for. */
  reconcileProviderExecutions(): Promise<void>;
  intervalMs?: number;
}

/**
 * How old files in the staging folder must be at the start: nobody else writes then, so whatever lies there was left
 * behind.
 */
const startupStagingAgeMs = 1;
const stagingAgeMs = 60_000;

/**
 * Looks after paid generations that were interrupted, and after files that nobody came to use: once before the promise is
 * fulfilled, then again and again. What fails is written down where it failed, so the next pass takes it up.
 */
export async function startProviderRecoveryWorker({
  artifactRoot,
  artifactManifests,
  reconcileProviderExecutions,
  intervalMs = 15_000,
}: ProviderRecoveryWorkerDependencies): Promise<{ stop(): void }> {
  const writer = new ArtifactWriter({ artifactRoot });

  async function pass(maxAgeMs: number): Promise<void> {
    await writer.reconcileStaging({ maxAgeMs }).catch(warn);
    await reconcileProviderExecutions();
    for (const abandoned of artifactManifests.claimQuarantine()) {
      try {
        await writer.quarantineManifest(abandoned.manifest);
        artifactManifests.completeQuarantine(abandoned);
      } catch (error) {
        warn(error);
      }
    }
  }

  await pass(startupStagingAgeMs).catch(warn);
  let isRunning = false;
  const timer = setInterval(async () => {
    if (isRunning) return;
    isRunning = true;
    await pass(stagingAgeMs).catch(warn);
    isRunning = false;
  }, intervalMs);
  timer.unref();
  return { stop: () => clearInterval(timer) };
}

function warn(error: unknown): void {
  console.warn('[Agent Runtime] A recovery of paid generations is incomplete; the next one goes on', error);
}
