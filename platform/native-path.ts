import { posix, win32 } from 'node:path';
import { type PortableRelativePath, parsePortableRelativePath } from '../shared/files/portable-path.js';

/** The platform is an argument everywhere, so that the Windows rules can be tested on any machine. */
export function pathApiForPlatform(platform: NodeJS.Platform = process.platform): typeof posix {
  return platform === 'win32' ? win32 : posix;
}

export function sameNativePath(left: string, right: string, platform: NodeJS.Platform = process.platform): boolean {
  return comparable(left, platform) === comparable(right, platform);
}

/** The root itself counts as inside unless `allowRoot` is false. Links are not resolved. */
export function isNativePathInside(
  root: string,
  candidate: string,
  { platform = process.platform, allowRoot = true }: { platform?: NodeJS.Platform; allowRoot?: boolean } = {},
): boolean {
  const path = pathApiForPlatform(platform);
  const relative = path.relative(comparable(root, platform), comparable(candidate, platform));
  if (relative === '') return allowRoot;
  // A name may begin with two dots; on Windows another drive gives an absolute path.
  return relative !== '..' && !relative.startsWith(`..${path.sep}`) && !path.isAbsolute(relative);
}

/** The native path of a stored locator. */
export function resolvePortablePath(
  root: string,
  locator: string,
  platform: NodeJS.Platform = process.platform,
): string {
  const resolved = pathApiForPlatform(platform).resolve(root, ...locator.split('/'));
  if (!isNativePathInside(root, resolved, { platform, allowRoot: false })) {
    throw new Error('Portable relative path escapes its boundary');
  }
  return resolved;
}

export function toPortableRelativePath(
  root: string,
  candidate: string,
  platform: NodeJS.Platform = process.platform,
): PortableRelativePath {
  if (!isNativePathInside(root, candidate, { platform, allowRoot: false })) {
    throw new Error('Native path is outside the specified root');
  }
  const path = pathApiForPlatform(platform);
  return parsePortableRelativePath(path.relative(root, candidate).replaceAll(path.sep, '/'));
}

function comparable(nativePath: string, platform: NodeJS.Platform): string {
  const resolved = pathApiForPlatform(platform).resolve(nativePath);
  return platform === 'win32' ? resolved.toLocaleLowerCase('en-US') : resolved;
}
