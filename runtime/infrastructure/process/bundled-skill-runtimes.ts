/*
 * Finds the staged folder with Node.js and Python, checks it, and makes both available by path, by
 * variables and as bundles for the sandbox. The order matters: the manifest is read and its target
 * compared first, then the files are looked for, and the environment is changed only after all of
 * these checks have passed. A folder that fails them therefore leaves the environment as it was.
 * The places of the files follow from the root and the platform alone, while the manifest supplies
 * the versions.
 */
import { existsSync, lstatSync, readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { isRecord } from '../../../shared/values/is-record.js';
import { isSha256 } from '../../../shared/values/is-sha256.js';
import { defineRuntimeBundleManifest, type RuntimeBundleManifest } from './runtime-bundle-manifest.js';
import {
  putFirstOnPath,
  type RuntimeFolders,
  rootsBehindLinks,
  stagedRuntimeFolders,
  stagingAdvice,
} from './staged-runtime.js';

/** Node.js and Python for the scripts of skills and for programs of our own, whatever the system has. */
export interface BundledSkillRuntimes {
  readonly root: string;
  readonly node: {
    readonly version: string;
    readonly executable: string;
    readonly npmCli: string;
    readonly binRoot: string;
  };
  readonly python: { readonly version: string; readonly executable: string; readonly binRoot: string };
  /**
   * Node.js first, then Python. The runner for components looks its bundle up by id.
   */
  readonly bundles: readonly RuntimeBundleManifest[];
}

export const skillNodeBundleId = 'builtin.skill-runtime.node';
export const skillPythonBundleId = 'builtin.skill-runtime.python';

/**
 * The first folder with a manifest.json wins. Its contents are checked later, and if they turn out
 * wrong, no further folder is tried.
 */
export function resolveBundledSkillRuntimeRoot(folders: RuntimeFolders): string {
  const root = stagedRuntimeFolders('skill-runtime', folders).find((folder) =>
    existsSync(join(folder, 'manifest.json')),
  );
  if (root) return resolve(root);
  throw new Error(`Bundled Node/Python Skill Runtime is missing; ${stagingAdvice()}`);
}

/** Checks the runtimes, and makes them those that every program of this process finds by name. */
export function configureBundledSkillRuntimes(
  input: RuntimeFolders & { platform?: string; architecture?: string; env?: NodeJS.ProcessEnv },
): BundledSkillRuntimes {
  const { platform = process.platform, architecture = process.arch, env = process.env } = input;
  const root = resolveBundledSkillRuntimeRoot(input);
  const manifest = readManifest(join(root, 'manifest.json'));
  const { target } = manifest;
  // The message names what the manifest was made for, such as win32-x64, and not what was asked
  // for.
  if (target.platform !== platform || target.architecture !== architecture) {
    throw new Error(`Bundled Skill Runtime target mismatch: ${target.platform}-${target.architecture}`);
  }
  const { node, python } = layoutOf(root, platform);
  requireFile(node.executable, 'Node executable');
  requireFile(node.npmCli, 'npm CLI');
  requireFile(python.executable, 'Python executable');
  // Python comes before Node.js, so a name that both folders hold leads to the one of Python.
  putFirstOnPath(env, [python.binRoot, node.binRoot], platform);
  const variables = {
    AMBREL_SKILL_RUNTIME_ROOT: root,
    AMBREL_NODE_RUNTIME: node.executable,
    AMBREL_PYTHON_RUNTIME: python.executable,
  };
  // Changes the object that was passed in. By default that is the environment of this process,
  // which child processes inherit unless they are given another.
  Object.assign(env, variables);
  return Object.freeze({
    root,
    node: { version: manifest.node.version, ...node },
    python: { version: manifest.python.version, ...python },
    bundles: [
      defineRuntimeBundleManifest({
        id: skillNodeBundleId,
        supportedPlatforms: [platform],
        executable: node.executable,
        readOnlyRoots: [
          join(root, 'node'),
          ...rootsBehindLinks(root, [node.executable, dirname(dirname(node.npmCli))]),
        ],
        requiredPaths: [node.executable, node.npmCli],
        environment: { AMBREL_SKILL_RUNTIME_ROOT: root, AMBREL_NODE_RUNTIME: node.executable },
      }),
      defineRuntimeBundleManifest({
        id: skillPythonBundleId,
        supportedPlatforms: [platform],
        executable: python.executable,
        // Its libraries lie beside the folder of the program.
        readOnlyRoots: [
          join(root, 'python'),
          ...rootsBehindLinks(root, [python.executable]).map((path) => dirname(dirname(path))),
        ],
        requiredPaths: [python.executable],
        environment: { AMBREL_SKILL_RUNTIME_ROOT: root, AMBREL_PYTHON_RUNTIME: python.executable },
      }),
    ],
  });
}

/**
 * Only puts paths together and looks at no file. On Windows the programs lie directly in their
 * folders, so binRoot is the folder itself and npm has no lib above it. Elsewhere the programs are
 * in bin, and npm is under lib.
 */
function layoutOf(root: string, platform: string) {
  const [node, python] = [join(root, 'node'), join(root, 'python')];
  const npm = join('node_modules', 'npm', 'bin', 'npm-cli.js');
  if (platform === 'win32') {
    return {
      node: { executable: join(node, 'node.exe'), npmCli: join(node, npm), binRoot: node },
      python: { executable: join(python, 'python.exe'), binRoot: python },
    };
  }
  return {
    node: { executable: join(node, 'bin', 'node'), npmCli: join(node, 'lib', npm), binRoot: join(node, 'bin') },
    python: { executable: join(python, 'bin', 'python3'), binRoot: join(python, 'bin') },
  };
}

interface SkillRuntimeManifest {
  schema: 'ambrel.skill-runtimes.v1';
  target: { platform: string; architecture: string };
  node: { version: string; sha256: string };
  python: { version: string; sha256: string };
}

function readManifest(path: string): SkillRuntimeManifest {
  requireFile(path, 'manifest.json');
  // Text that is not JSON fails here with the parser's own error. The message below is for JSON of
  // the wrong shape.
  const manifest: unknown = JSON.parse(readFileSync(path, 'utf8'));
  if (isManifest(manifest)) return manifest;
  throw new Error('Bundled Skill Runtime manifest is invalid');
}

/**
 * Another schema name is refused, while additional members do no harm.
 */
function isManifest(value: unknown): value is SkillRuntimeManifest {
  if (!isRecord(value) || value.schema !== 'ambrel.skill-runtimes.v1' || !isRecord(value.target)) return false;
  const { platform, architecture } = value.target;
  return (
    typeof platform === 'string' && typeof architecture === 'string' && [value.node, value.python].every(isRelease)
  );
}

function isRelease(value: unknown): boolean {
  if (!isRecord(value)) return false;
  const { version, sha256 } = value;
  // Exactly three numbers: 20.1.2 passes, but 20.1, v20.1.2 and 20.1.2-rc.1 do not. A missing
  // version becomes the text 'undefined' and fails as well.
  return /^\d+\.\d+\.\d+$/.test(String(version)) && isSha256(sha256);
}

function requireFile(path: string, label: string): void {
  // The first call follows links, so a link that leads nowhere counts as missing. The second looks
  // at the link itself, which is why links are admitted by name below.
  const status = existsSync(path) ? lstatSync(path) : undefined;
  if (!status) throw new Error(`Bundled Skill Runtime is missing ${label}`);
  if (!status.isFile() && !status.isSymbolicLink()) throw new Error(`Bundled Skill Runtime ${label} is not a file`);
}
