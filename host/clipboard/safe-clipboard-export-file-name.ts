/*
 * Turns the title of a card into a file name: it takes the last part of a path and cleans stem and
 * extension apart.
 */
import { basename, extname } from 'node:path';
import {
  cutToBytes,
  deviceName,
  foldWhiteSpace,
  replaceForbiddenCharacters,
  withoutTrailingDots,
} from '../../platform/file-names.js';

const maxClipboardFileNameBytes = 240;
const maxExtensionLength = 32;

/** One name that every file system takes, for whatever a card is called. */
export function safeClipboardExportFileName(value: string, fallbackName: string): string {
  const name = basename(value.trim()) || fallbackName;
  const ownExtension = extname(name).slice(0, maxExtensionLength);
  const extension = withoutTrailingDots(replaceForbiddenCharacters(ownExtension).replaceAll('-', ''));
  const readable = replaceForbiddenCharacters(basename(name, extname(name)).normalize('NFKC'));
  // Only the stem is cut, so the extension survives: with .png, 4 bytes are kept for it and 236
  // remain.
  const cut = cutToBytes(foldWhiteSpace(readable), maxClipboardFileNameBytes - Buffer.byteLength(extension));
  const safe = (withoutTrailingDots(cut) || fallbackName) + extension;
  return deviceName.test(safe) ? `_${safe}` : safe;
}
