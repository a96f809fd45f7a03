import type { ArtifactItem } from '../../../shared/contracts/assets.js';

/** The items on a card. One damaged card must not hide all others, so it has none. */
export function nodeItems(dataJson: string): ArtifactItem[] {
  let data: { items?: unknown } | null;
  try {
    data = JSON.parse(dataJson) as { items?: unknown } | null;
  } catch {
    return [];
  }
  const items: unknown = data?.items;
  return Array.isArray(items) ? items.filter((item) => typeof item?.id === 'string') : [];
}
