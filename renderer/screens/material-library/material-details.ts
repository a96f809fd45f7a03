/*
 * Turns one material into the labelled rows that the viewer shows. The values are made first as
 * plain text, then paired with message keys in display order, and only the last step translates
 * the labels and fills the gaps, so every row appears even when nothing is known.
 */
import type { MaterialLibraryItem, MaterialLibraryPage } from '../../../shared/contracts/assets.js';
import type { Wording } from '../../app/errors/use-wording.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { shownVevaviTitle } from '../../app/locale/sample-names.js';
import { formatByteSize } from '../../app/ui/format-byte-size.js';

const unknown = '—';

/** What the viewer says of a material. */
export function materialDetails(
  item: MaterialLibraryItem,
  { collections, scopes }: Pick<MaterialLibraryPage, 'collections' | 'scopes'>,
  { t, locale }: Pick<Wording, 't' | 'locale'>,
): { label: string; value: string }[] {
  // An empty list gives an empty string, which the rows below rely on to fall back to other words.
  const list = (names: string[]) => names.join(locale === 'zh-CN' ? '、' : ', ');
  const date = (time?: string) =>
    time ? new Date(time).toLocaleString(locale, { dateStyle: 'medium', timeStyle: 'short' }) : unknown;
  // Names follow the order of the page's collections, and an id that the page does not list is
  // left out.
  const inCollections = collections.filter(({ id }) => item.collectionIds.includes(id)).map(({ name }) => name);
  // The canvases of other projects are not among them.
  const projectName = scopes.find(({ kind }) => kind === 'project')?.name ?? '';
  const usedIn = item.usedByVevavies.map(({ title }) => shownVevaviTitle(title, projectName, t));
  const rows: [MessageKey, string | undefined][] = [
    ['material.detail.file', `${item.fileName} · ${formatByteSize(item.totalBytes)}`],
    ['material.detail.dimensions', item.width && item.height ? `${item.width} × ${item.height}` : undefined],
    ['material.detail.source', item.sourceLabel],
    ['material.detail.addedAt', date(item.createdAt)],
    ['material.detail.lastUsed', date(item.lastUsedAt)],
    ['material.detail.usedIn', list(usedIn) || t('material.detail.notUsed')],
    ['material.collections', list(inCollections)],
  ];
  // With `||` an empty string becomes the dash too: a material in no collection shows "—".
  return rows.map(([label, value]) => ({ label: t(label), value: value || unknown }));
}
