import { isNativePathInside, pathApiForPlatform } from '../../platform/native-path.js';
import { withForwardSlashes } from './project-paths.js';

/** A folder of a canvas before and after its move: in the project, and on this machine. */
export interface WorkspaceVevaviPathRewrite {
  sourceDirectory: string;
  targetDirectory: string;
  sourceRoot: string;
  targetRoot: string;
}

/** Gives the new place of what has moved, and every other path as it is. */
export interface StoredPathRewriter {
  /** Rewrites a path of this machine. */
  absolute(path: string): string;
  /** Rewrites a path from the project folder on. */
  relative(path: string): string;
}

/** Only these members hold paths that last. All other text is the user's, also where it mentions the folder. */
const pathMembers = new Map<string, keyof StoredPathRewriter>([
  ['localPath', 'absolute'],
  ['runtimeLocator', 'absolute'],
  ['absolutePath', 'absolute'],
  ['projectRelativePath', 'relative'],
  ['relativePath', 'relative'],
]);

/** Stored JSON with its paths changed; white space between its members is lost. */
export function rewriteStoredPathsInJson(json: string, rewriter: StoredPathRewriter): string {
  return JSON.stringify(JSON.parse(json), (key, value: unknown) => {
    if (typeof value !== 'string') return value;
    if (key === 'dataJson') return rewriteNestedJson(value, rewriter);
    const kind = pathMembers.get(key);
    return kind ? rewriter[kind](value) : value;
  });
}

function rewriteNestedJson(json: string, rewriter: StoredPathRewriter): string {
  try {
    return rewriteStoredPathsInJson(json, rewriter);
  } catch {
    // Any text may stand under this name in what users and agents wrote.
    return json;
  }
}

export function rewriteVevaviDirectoryJson(
  json: string,
  rewrite: WorkspaceVevaviPathRewrite,
  platform: NodeJS.Platform = process.platform,
): string {
  return rewriteStoredPathsInJson(json, {
    absolute: (path) => rewriteVevaviAbsolutePath(path, rewrite, platform),
    relative: (path) => rewriteVevaviProjectRelativePath(path, rewrite, platform),
  });
}

export function rewriteVevaviAbsolutePath(
  value: string,
  { sourceRoot, targetRoot }: WorkspaceVevaviPathRewrite,
  platform: NodeJS.Platform = process.platform,
): string {
  const path = pathApiForPlatform(platform);
  if (!path.isAbsolute(value) || !isNativePathInside(sourceRoot, value, { platform })) return value;
  return path.join(targetRoot, path.relative(sourceRoot, value));
}

export function rewriteVevaviProjectRelativePath(
  value: string,
  { sourceDirectory, targetDirectory }: WorkspaceVevaviPathRewrite,
  platform: NodeJS.Platform = process.platform,
): string {
  const path = withForwardSlashes(value);
  const source = withForwardSlashes(sourceDirectory).replace(/\/$/, '');
  const comparable = (text: string) => (platform === 'win32' ? text.toLocaleLowerCase('en-US') : text);
  const isInside = comparable(`${path}/`).startsWith(comparable(`${source}/`));
  return isInside ? targetDirectory + path.slice(source.length) : value;
}
