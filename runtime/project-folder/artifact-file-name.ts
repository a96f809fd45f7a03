import { extname } from 'node:path';
import { cutText, cutToBytes, deviceName, foldWhiteSpace, withoutTrailingDots } from '../../platform/file-names.js';
import { type MediaKind, mediaFormats } from '../../shared/files/media-formats.js';

export const artifactCategories = [
  'images',
  'videos',
  'audio',
  'web',
  'documents',
  'data',
  'archives',
  'files',
] as const;

const categoryOfKind = { image: 'images', video: 'videos', audio: 'audio', html: 'web' } as const;

type ArtifactCategory = (typeof artifactCategories)[number];

const extensionsOfCategory: readonly (readonly [ArtifactCategory, readonly string[]])[] = [
  ['documents', ['.doc', '.docx', '.md', '.odt', '.pdf', '.ppt', '.pptx', '.rtf', '.txt', '.xls', '.xlsx']],
  ['data', ['.csv', '.json', '.jsonl', '.parquet', '.tsv', '.xml', '.yaml', '.yml']],
  ['archives', ['.7z', '.bz2', '.gz', '.rar', '.tar', '.tgz', '.xz', '.zip']],
];

/** The folder in which the user looks for such a file. */
export function outputCategory(name: string, kind: MediaKind): ArtifactCategory {
  if (kind !== 'file') return categoryOfKind[kind];
  const extension = extname(name).toLowerCase();
  return extensionsOfCategory.find(([, extensions]) => extensions.includes(extension))?.[0] ?? 'files';
}

/** A readable name that the file system takes, in two parts, so that a number can stand between them. */
export function safeFileName(
  name: string,
  kind: MediaKind,
  platform: NodeJS.Platform = process.platform,
): { stem: string; extension: string } {
  const forbidden = platform === 'win32' ? /[\u0000-\u001f\u007f/\\:<>"|?*]/g : /[\u0000-\u001f\u007f/\\:]/g;
  const safe = (text: string) => text.normalize('NFC').replace(forbidden, '-');

  const ownExtension = extname(name);
  const extension = cutToBytes(safe(ownExtension.toLowerCase() || usualExtension(kind)), 87);
  // A slash within belongs to the title: "A/B test".
  const title = name.slice(0, name.length - ownExtension.length).replace(/^(?:\.*[/\\])+/, '');
  const readable = foldWhiteSpace(withoutTrailingDots(safe(title).replace(/^\.+/, '')));
  const cut = cutToBytes(cutText(readable, 120), maximumNameBytes - Buffer.byteLength(extension));
  const stem = withoutTrailingDots(cut) || `artifact-${kind}`;
  return { stem: platform === 'win32' ? stem.replace(deviceName, '$&-') : stem, extension };
}

const usualExtension = (kind: MediaKind) => mediaFormats.find((format) => format.kind === kind)?.extensions[0] ?? '';

/**
 * The longest name: a number needs 6 of the 255 bytes that file systems take, and the name of the temporary file 42.
 */
const maximumNameBytes = 207;
