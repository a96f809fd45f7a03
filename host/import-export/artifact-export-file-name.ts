/*
 * Builds the names under which exported files are saved. A media name consists of a stem, a
 * hyphen, a tag of eight characters derived from the version, and the extension; a text name has
 * no tag. Length is counted in bytes, and when a name is too long the stem is cut, so that tag and
 * extension survive.
 */
import { createHash } from 'node:crypto';
import { basename, extname } from 'node:path';
import {
  cutToBytes,
  foldWhiteSpace,
  replaceForbiddenCharacters,
  withoutTrailingDots,
} from '../../platform/file-names.js';
import type { MediaKind } from '../../shared/contracts/foundation.js';

const maxNameBytes = 240;
const maxExtensionBytes = 32;
const namelessStem = 'ambrel-artifact';
/** Letters and digits without those that people take for one another. */
const tagAlphabet = '23456789ABCDEFGHJKLMNPQRSTUVWXYZ';

/** The title that the card has, and a tag that tells the versions of one file apart. */
export function artifactExportFileName(file: {
  title?: string;
  originalName: string;
  kind: MediaKind;
  versionId: string;
}): string {
  const originalName = cleanName(file.originalName) || (file.kind === 'image' ? `${namelessStem}.png` : namelessStem);
  const ownExtension = extname(originalName);
  // A longer ending is not treated as an extension. It stays part of the stem and may be cut with
  // it.
  const extension = Buffer.byteLength(ownExtension) <= maxExtensionBytes ? ownExtension : '';
  // A title "Photo.PNG" for a ".png" file becomes "Photo", so the extension does not appear twice.
  const title = withoutExtension(cleanName(file.title ?? ''), extension);
  const suffix = `-${assetVersionFileTag(file.versionId)}${extension}`;
  const stem = title || withoutExtension(originalName, extension) || namelessStem;
  // With ".png" the suffix takes 1 + 8 + 4 = 13 bytes, which leaves 227 for the stem. Dots are
  // removed again after the cut, since it can expose new ones at the end.
  const cut = withoutTrailingDots(cutToBytes(stem, maxNameBytes - Buffer.byteLength(suffix)));
  return (cut || namelessStem) + suffix;
}

/** A text has no versions that lie beside one another, so its name needs no tag. */
export function textFileName(title: string | undefined, path: string): string {
  const extension = extname(path);
  const stem = withoutExtension(cleanName(title ?? ''), extension) || basename(path, extension);
  return withoutTrailingDots(cutToBytes(stem, maxNameBytes - Buffer.byteLength(extension))) + extension;
}

export function assetVersionFileTag(versionId: string): string {
  const id = versionId.trim();
  if (!id) throw new Error('Asset Version ID cannot be empty');
  // Five bytes are 40 bits, which is eight digits of five bits each. The padding keeps leading
  // zeros: the number 33 is "11" in base 32, is padded to "00000011" and becomes "22222233".
  const number = createHash('sha256').update(id).digest().readUIntBE(0, 5);
  return [...number.toString(32).padStart(8, '0')].map((digit) => tagAlphabet[Number.parseInt(digit, 32)]).join('');
}

function cleanName(text: string): string {
  return withoutTrailingDots(foldWhiteSpace(replaceForbiddenCharacters(text.trim())));
}

function withoutExtension(name: string, extension: string): string {
  const hasExtension = extension !== '' && name.toLowerCase().endsWith(extension.toLowerCase());
  return hasExtension ? name.slice(0, -extension.length) : name;
}
