import type { ArtifactItem } from '../../shared/contracts/assets.js';
import type { VevaviNode } from '../../shared/contracts/vevavi.js';

const itemFields = ['localPath', 'projectFile', 'previewUrl', 'previewText', 'exportToken', 'downloadable'] as const;
const nodeFields = ['localPath', 'previewUrl'] as const;

/** Takes away what only the host may know, and what only the host may give. */
export function stripAssetCapabilityFields(item: ArtifactItem): void {
  strip(item, itemFields);
}

export function stripVevaviNodeCapabilityFields({ data }: VevaviNode): void {
  strip(data, nodeFields);
  for (const item of data.items ?? []) {
    stripAssetCapabilityFields(item);
    for (const { item: earlier } of item.versionHistory ?? []) if (earlier) stripAssetCapabilityFields(earlier);
  }
}

function strip<Field extends string>(record: { [Name in Field]?: unknown }, fields: readonly Field[]): void {
  // Deleting slows every later use of an object down, and most have none of these.
  for (const field of fields) if (field in record) delete record[field];
}
