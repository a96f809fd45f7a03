export type ResourceSchemeName = 'ambrel-asset' | 'ambrel-html-verify' | 'ambrel-music';

/**
 * Where pages find what a privileged scheme names. The installed browser gives frames, ranges and `fetch` only to
 * `https` addresses, so `ambrel-asset://preview/…` is read from `https://ambrel-asset.invalid/preview/…`.
 */
export const resourceOrigins: Readonly<Record<ResourceSchemeName, string>> = Object.freeze({
  'ambrel-asset': 'https://ambrel-asset.invalid',
  'ambrel-html-verify': 'https://ambrel-html-verify.invalid',
  'ambrel-music': 'https://ambrel-music.invalid',
});
