import type { ArtifactItem } from '../../../shared/contracts/assets.js';

/** The only form in which items are stored, as JSON: without what is worked out anew for each reader. */
export function artifactItemSnapshot({ versionHistory: _, projectFile: __, ...stored }: ArtifactItem): string {
  return JSON.stringify(stored);
}
