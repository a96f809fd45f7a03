const privateKey = /path|locator|url|token|secret|password|credential|cookie|authorization|api.?key/is;

/** What a text may not begin with: an absolute path of any system, or a URI scheme. */
const locatorStart = /^(?:\/|\\\\|[a-z]:\\|[a-z][a-z0-9+.-]*:)/i;
const parentSegment = /(?:^|[/\\])\.\.(?:[/\\]|$)/;
const signedParameter = /[?&](?:token|sig|signature|access_key|api_key|x-(?:amz|goog)-[^=&?]*)=/i;

const providerIdentifier = /^[\p{L}\p{N}][\p{L}\p{N} ._:-]{0,255}$/u;

/** Pages and models read the metadata of versions, so it holds no place on this machine, no address and no secret. */
export function assertPublicMetadata(value: unknown, path = 'metadata'): void {
  if (value === undefined) return;
  if (path === 'metadata.provider') {
    if (!isProviderIdentifier(value)) throw new Error('Asset metadata.provider identifier is invalid');
  } else if (typeof value === 'string') {
    if (isLocator(value)) throw new Error(`Asset ${path} must not contain a locator or URL`);
  } else if (Array.isArray(value)) {
    for (const [index, element] of value.entries()) assertPublicMetadata(element, `${path}[${index}]`);
  } else if (typeof value === 'object' && value !== null) {
    for (const [key, member] of Object.entries(value)) {
      if (privateKey.test(key)) throw new Error(`Asset ${path} contains a Runtime-only field`);
      assertPublicMetadata(member, `${path}.${key}`);
    }
  }
}

function isLocator(text: string): boolean {
  return locatorStart.test(text) || parentSegment.test(text) || signedParameter.test(text);
}

function isProviderIdentifier(value: unknown): boolean {
  return typeof value === 'string' && value === value.trim() && providerIdentifier.test(value);
}

/**
 * The identifier as metadata accepts it. Parts of it may come from a model's text, and a paid result must not be lost
 * over a slash in them.
 */
export function publicProviderIdentifier(provider: string): string {
  if (isProviderIdentifier(provider)) return provider;
  const cleaned = provider
    .replace(/[^\p{L}\p{N} ._:-]+/gu, '-')
    .replace(/^[^\p{L}\p{N}]+/u, '')
    .slice(0, 256)
    .replace(/[\ud800-\udbff]$/, '')
    .trim();
  return cleaned || 'unknown';
}
