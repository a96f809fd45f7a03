type ImageType = 'image/png' | 'image/jpeg' | 'image/gif' | 'image/webp' | 'image/avif';
type VideoType = 'video/mp4' | 'video/quicktime' | 'video/webm';

/** Knows an image by its first 12 bytes, whatever its name or its server say. */
export function sniffImageMime(header: Uint8Array): ImageType | undefined {
  const text = asText(header);
  if (text.startsWith('\x89PNG\r\n\x1a\n')) return 'image/png';
  if (text.startsWith('\xff\xd8\xff')) return 'image/jpeg';
  if (text.startsWith('GIF87a') || text.startsWith('GIF89a')) return 'image/gif';
  if (text.startsWith('RIFF') && text.startsWith('WEBP', 8)) return 'image/webp';
  return /^.{4}ftypavi[fs]/s.test(text) ? 'image/avif' : undefined;
}

export function sniffVideoMime(header: Uint8Array): VideoType | undefined {
  const text = asText(header);
  if (text.length >= 12 && text.startsWith('ftyp', 4)) {
    return text.startsWith('qt  ', 8) ? 'video/quicktime' : 'video/mp4';
  }
  return text.startsWith('\x1a\x45\xdf\xa3') ? 'video/webm' : undefined;
}

/** The header as a text with one character for each byte. */
function asText(header: Uint8Array): string {
  return Buffer.from(header.subarray(0, 12)).toString('latin1');
}
