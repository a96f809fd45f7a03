import { isNativePathInside, pathApiForPlatform } from '../../platform/native-path.js';
import { withForwardSlashes } from './project-paths.js';

/** A folder of a canvas before and after its move: in the project, and on this machine. */
export interface WorkspaceVevaviPathRewrite {
  sourceDirectory: string;
  targetDirectory: string;
  sourceRoot: string;
  targetRoot: string;
}

type PathRule = (value: string, rewrite: WorkspaceVevaviPathRewrite, platform: NodeJS.Platform) => string;

/** Only these members hold paths that last. All other text is the user's, also where it mentions the folder. */
const rules = new Map<string, PathRule>([
  ['localPath', rewriteVevaviAbsolutePath],
  ['runtimeLocator', rewriteVevaviAbsolutePath],
  ['absolutePath', rewriteVevaviAbsolutePath],
  ['projectRelativePath', rewriteVevaviProjectRelativePath],
  ['relativePath', rewriteVevaviProjectRelativePath],
  ['dataJson', rewriteNestedJson],
]);

/** Stored JSON with its paths into the moved folder changed; white space between its members is lost. */
export function rewriteVevaviDirectoryJson(
  json: string,
  rewrite: WorkspaceVevaviPathRewrite,
  platform: NodeJS.Platform = process.platform,
): string {
  return JSON.stringify(JSON.parse(json), (key, value: unknown) => {
    const rule = typeof value === 'string' ? rules.get(key) : undefined;
    return rule ? rule(value as string, rewrite, platform) : value;
  });
}

function rewriteNestedJson(json: string, rewrite: WorkspaceVevaviPathRewrite, platform: NodeJS.Platform): string {
  try {
    return rewriteVevaviDirectoryJson(json, rewrite, platform);
  } catch {
    // Any text may stand under this name in what users and agents wrote.
    return json;
  }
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
