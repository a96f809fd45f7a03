import type { MaterialLibraryCollection, MaterialLibraryItem } from '../../../shared/contracts/assets.js';
import type { Wording } from '../../app/errors/use-wording.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { formatByteSize } from '../../app/ui/format-byte-size.js';

const unknown = '—';

/** What the viewer says of a material. */
export function materialDetails(
  item: MaterialLibraryItem,
  collections: MaterialLibraryCollection[],
  { t, locale }: Pick<Wording, 't' | 'locale'>,
): { label: string; value: string }[] {
  const list = (names: string[]) => names.join(locale === 'zh-CN' ? '、' : ', ');
  const date = (time?: string) =>
    time ? new Date(time).toLocaleString(locale, { dateStyle: 'medium', timeStyle: 'short' }) : unknown;
  const inCollections = collections.filter(({ id }) => item.collectionIds.includes(id)).map(({ name }) => name);
  const rows: [MessageKey, string | undefined][] = [
    ['material.detail.file', `${item.fileName} · ${formatByteSize(item.totalBytes)}`],
    ['material.detail.dimensions', item.width && item.height ? `${item.width} × ${item.height}` : undefined],
    ['material.detail.source', item.sourceLabel],
    ['material.detail.addedAt', date(item.createdAt)],
    ['material.detail.lastUsed', date(item.lastUsedAt)],
    ['material.detail.usedIn', list(item.usedByVevavies.map(({ title }) => title)) || t('material.detail.notUsed')],
    ['material.collections', list(inCollections)],
  ];
  return rows.map(([label, value]) => ({ label: t(label), value: value || unknown }));
}
