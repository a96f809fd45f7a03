const previewAddress = 'ambrel-asset://preview/';

export function assetUrl(token: string): string {
  return previewAddress + encodeURIComponent(token);
}

/** The last segment of the address; nothing when it has none, or is no address. */
export function decodeAssetToken(url: string): string | undefined {
  if (!URL.canParse(url)) return undefined;
  const segment = new URL(url).pathname.split('/').findLast((text) => text !== '');
  try {
    return segment && decodeURIComponent(segment);
  } catch {
    return undefined; // a percent sign that encodes nothing
  }
}
