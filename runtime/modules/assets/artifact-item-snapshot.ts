import type { ArtifactItem } from '../../../shared/contracts/assets.js';

/** The only form in which items are stored: without what is worked out anew for each reader. */
export function artifactItemSnapshot(item: ArtifactItem): ArtifactItem {
  return JSON.parse(JSON.stringify({ ...item, versionHistory: undefined, projectFile: undefined })) as ArtifactItem;
}
