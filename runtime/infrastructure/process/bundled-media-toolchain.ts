import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { defineRuntimeBundleManifest, type RuntimeBundleManifest } from './runtime-bundle-manifest.js';
import {
  putFirstOnPath,
  type RuntimeFolders,
  rootsBehindLinks,
  stagedRuntimeFolders,
  stagingAdvice,
} from './staged-runtime.js';

/** The programs for pictures, films and sounds that commands find by name. */
export const bundledMediaCommands = ['image-tool', 'ffmpeg', 'ffprobe', 'exiftool', 'oxipng'] as const;

const manifestName = 'toolchain-manifest.json';

/** Puts the programs of the toolchain's folder first for everything that this process starts. */
export function configureBundledMediaToolchain(
  input: RuntimeFolders & { env?: NodeJS.ProcessEnv; platform?: string },
): string {
  const { env = process.env, platform = process.platform } = input;
  const root = resolveMediaToolchainRoot({ candidateRoots: stagedRuntimeFolders('media-toolchain', input), platform });
  putFirstOnPath(env, [join(root, 'bin')], platform);
  return root;
}

/** The first folder in which nothing is missing. */
export function resolveMediaToolchainRoot({
  candidateRoots,
  platform = process.platform,
}: {
  candidateRoots: readonly string[];
  platform?: string;
}): string {
  const root = candidateRoots.find((candidate) => mediaToolchainIsComplete(candidate, platform));
  if (root) return root;
  throw new Error(`Bundled media toolchain is missing for ${platform}; ${stagingAdvice(platform)}`);
}

export function mediaToolchainIsComplete(root: string, platform: string): boolean {
  const programs = bundledMediaCommands.map((command) => commandPath(root, command, platform));
  return [...programs, ...imageProgramParts(root), join(root, manifestName)].every((path) => existsSync(path));
}

/** One for each program. */
export function bundledMediaRuntimeManifests({
  root,
  hostExecutablePath,
  platform = process.platform,
}: {
  root: string;
  hostExecutablePath: string;
  platform?: string;
}): RuntimeBundleManifest[] {
  const programs = bundledMediaCommands.map((command) => commandPath(root, command, platform));
  const readOnlyRoots = [
    root,
    applicationBundleRoot(hostExecutablePath),
    ...rootsBehindLinks(root, [...programs, join(root, 'node_modules')]),
  ];
  return bundledMediaCommands.map((command, index) => {
    const executable = programs[index]!;
    const parts = command === 'image-tool' ? [...imageProgramParts(root), hostExecutablePath] : [];
    return defineRuntimeBundleManifest({
      id: `builtin.media.${command}`,
      supportedPlatforms: [platform],
      executable,
      readOnlyRoots,
      requiredPaths: [executable, join(root, manifestName), ...parts],
      environment: {
        AMBREL_MEDIA_TOOLCHAIN_ROOT: root,
        AMBREL_HOST_EXECUTABLE: hostExecutablePath,
        AMBREL_IMAGE_PACKAGE_ROOT: root,
      },
    });
  });
}

function commandPath(root: string, command: (typeof bundledMediaCommands)[number], platform: string): string {
  // The picture program is a script, which Windows starts by another ending.
  const ending = platform === 'win32' ? (command === 'image-tool' ? '.cmd' : '.exe') : '';
  return join(root, 'bin', command + ending);
}

/** The host runs the script, and the script loads the library. */
const imageProgramParts = (root: string) => [
  join(root, 'libexec', 'image-tool.mjs'),
  join(root, 'node_modules', 'sharp', 'package.json'),
];

/** The folder of an application: on macOS it is one whose parts need each other. */
function applicationBundleRoot(path: string): string {
  const end = /\.app(?=\/|$)/i.exec(path);
  return end ? path.slice(0, end.index + end[0].length) : dirname(path);
}
