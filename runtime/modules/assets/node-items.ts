import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { parseJson } from '../../../shared/values/parse-json.js';

/** The items on a card. One damaged card must not hide all others, so it has none. */
export function nodeItems(dataJson: string): ArtifactItem[] {
  const data = parseJson(dataJson);
  const items = isRecord(data) ? data.items : undefined;
  return Array.isArray(items) ? items.filter((item) => typeof item?.id === 'string') : [];
}
