/*
 * Picks the usable pictures out of the stored result of an order, whose shape is not taken for
 * granted.
 */
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { isRecord } from '../../../shared/values/is-record.js';
import type { ProviderExecution } from '../../providers/provider-execution.js';

/** The pictures that were stored before the recovery was interrupted. */
export function stagedProviderArtifacts({ result }: Pick<ProviderExecution, 'result'>): ArtifactItem[] {
  // A result without a list of artifacts, or one that is itself a bare array, gives no pictures
  // rather than an error.
  const artifacts = isRecord(result) && Array.isArray(result.artifacts) ? result.artifacts : [];
  return artifacts.filter(
    (artifact): artifact is ArtifactItem =>
      isRecord(artifact) &&
      artifact.kind === 'image' &&
      [artifact.id, artifact.name, artifact.localPath].every((text) => typeof text === 'string'),
  );
}
