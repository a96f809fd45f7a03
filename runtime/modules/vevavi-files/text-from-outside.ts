import { sha256Hex } from '../../../platform/sha256-hex.js';
import type { VevaviNodeData } from '../../../shared/contracts/vevavi.js';
import { isWrittenText } from '../../../shared/vevavi/is-written-text.js';
import { textFileContent, titledText } from '../vevavi/application/created-node-data.js';
import type { VevaviDocumentNode } from '../vevavi/domain/vevavi-document.js';
import { titleForNodeText } from '../vevavi/domain/vevavi-node-text.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import { isNamedAfter } from './node-file-name.js';
import type { VevaviCardFile } from './vevavi-file-hosts.js';

/** Whether the text of the card was written here, and not found in a file or delivered as one. */
export function isTextCard(
  documents: Pick<VevaviDocumentRepository, 'listNodeRevisions'>,
  { id, kind, data: { items = [] } }: VevaviDocumentNode,
): boolean {
  if (kind !== 'instruction' || items.length > 1) return false;
  return items.length === 0 || isWrittenText(documents.listNodeRevisions([id]).get(id) ?? []);
}

/** The text card with what another program has written into its file. Where its title stands in the file, it stays the title. */
export function withTextFromOutside(
  { items, contentKind, ...card }: VevaviNodeData,
  text: string,
  file: VevaviCardFile,
): { data: VevaviNodeData; isTitled: boolean } {
  const titled = contentKind === 'text' ? undefined : titledText(text.replaceAll('\r\n', '\n'));
  // Another heading than before is a new title. But the card may have been renamed since its file was written.
  const heldTitle = sha256Hex(textFileContent(card)) === file.contentHash;
  if (titled && (heldTitle || titled.title === card.title || isNamedAfter(file.filePath, titled.title))) {
    const title = heldTitle ? titled.title : card.title;
    return { data: { ...card, title, description: titled.text }, isTitled: true };
  }
  const title = titleForNodeText(text, card) || card.title;
  return { data: { ...card, title, description: text, contentKind: 'text' }, isTitled: false };
}
