import { existsSync, readFileSync } from 'node:fs';
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { rename } from '../../platform/rename.js';
import { isRecord } from '../../shared/values/is-record.js';
import { askRegistry, npmRegistry } from '../infrastructure/network/package-registry.js';
import type { BundledNodeComponentRunner } from '../infrastructure/process/bundled-node-component-runner.js';

export interface AmbrelCliPackageUpdate {
  version: string;
  /** The path of the program to use from now on; absent when it is the one that the application carries. */
  cliPath?: string;
  /** Something was installed. */
  updated: boolean;
}

export interface AmbrelCliUpdate {
  artifactRoot: string;
  shippedVersion: string;
  /** The package manager of the Node.js that the application brings, and who runs it. */
  npmCli: string;
  runner: Pick<BundledNodeComponentRunner, 'runRequired'>;
  fetchLatestVersion?(): Promise<string>;
  setCliPath(cliPath: string): void;
  signal?: AbortSignal;
}

const packageName = 'ambrel-cli';
/** Safe as the name of a folder, too. */
const versionPattern = /^\d+\.\d+\.\d+(?:-[\da-z.-]+)?(?:\+[\da-z.-]+)?$/i;
const installTimeoutMs = 120_000;
const startTimeoutMs = 30_000;
const invalidMetadata = 'Ambrel CLI npm version metadata is invalid';

/** Installs what the registry calls the latest version beside the others, and uses it. A failure changes nothing. */
export async function updateAmbrelCliComponent(update: AmbrelCliUpdate): Promise<{ update: AmbrelCliPackageUpdate }> {
  const result = await updateAmbrelCliPackage(update);
  if (result.cliPath) update.setCliPath(result.cliPath);
  return { update: result };
}

async function updateAmbrelCliPackage(update: AmbrelCliUpdate): Promise<AmbrelCliPackageUpdate> {
  const { artifactRoot, shippedVersion, fetchLatestVersion = askLatestVersion } = update;
  const packages = join(artifactRoot, 'ambrel-cli-packages');
  await mkdir(packages, { recursive: true });
  const version = await fetchLatestVersion();
  if (!versionPattern.test(version)) throw new Error(invalidMetadata);
  if (version === shippedVersion) return { version, updated: false };
  const folder = join(packages, version);
  const cliPath = entryOf(folder);
  if (isInstalled(folder, version) && (await starts(update, folder))) return { version, cliPath, updated: false };
  const staging = await mkdtemp(join(packages, '.staging-'));
  try {
    await install(update, { packages, staging, version });
    // On all systems but one the package manager puts global packages one folder deeper.
    const installed = ['lib', '.'].map((name) => join(staging, name)).find((root) => isInstalled(root, version));
    if (!installed) throw new Error('Ambrel CLI downloaded content verification failed');
    if (!(await starts(update, installed))) throw new Error(`Ambrel CLI ${version} does not start on this machine`);
    // What is left of a damaged installation would be in the way for ever.
    await rm(folder, { recursive: true, force: true });
    await rename(installed, folder);
  } finally {
    await rm(staging, { recursive: true, force: true });
  }
  return { version, cliPath, updated: true };
}

function install(
  { runner, npmCli, signal }: AmbrelCliUpdate,
  { packages, staging, version }: { packages: string; staging: string; version: string },
): Promise<string> {
  const registry = npmRegistry();
  const { hostname, host } = new URL(registry);
  return runner.runRequired({
    entry: npmCli,
    // Nothing of the package runs before it has been checked.
    arguments: [
      ...['--global', '--prefix', staging, 'install', `${packageName}@${version}`, '--ignore-scripts', '--omit=dev'],
      ...['--no-package-lock', '--no-audit', '--no-fund', '--registry', registry],
    ],
    cwd: staging,
    readRoots: [packages],
    writeRoots: [packages],
    network: 'public',
    admittedOrigins: hostname === '127.0.0.1' ? [`http://${host}`] : [],
    timeoutMs: installTimeoutMs,
    outlastsDownloads: true,
    ...(signal && { signal }),
  });
}

/** Every generation would fail with a program that does not. It gets no network and no key for this. */
async function starts({ runner, signal }: AmbrelCliUpdate, folder: string): Promise<boolean> {
  try {
    await runner.runRequired({
      entry: entryOf(folder),
      arguments: ['--version'],
      readRoots: [folder],
      writeRoots: [],
      network: 'none',
      admittedOrigins: [],
      timeoutMs: startTimeoutMs,
      ...(signal && { signal }),
    });
    return true;
  } catch (error) {
    signal?.throwIfAborted();
    console.warn('[Agent Runtime] An Ambrel CLI that was installed does not start', error);
    return false;
  }
}

function askLatestVersion(): Promise<string> {
  return askRegistry(packageName, {
    isWorthRetrying: () => true,
    async read(response) {
      if (!response.ok) throw new Error(`Ambrel CLI metadata request failed (HTTP ${response.status})`);
      const { name, version } = (await response.json()) as { name?: unknown; version?: unknown };
      if (name !== packageName || typeof version !== 'string' || !versionPattern.test(version)) {
        throw new Error(invalidMetadata);
      }
      return version;
    },
  });
}

const entryOf = (folder: string) => join(folder, 'node_modules', packageName, 'dist', 'index.js');

function isInstalled(folder: string, version: string): boolean {
  try {
    const manifest: unknown = JSON.parse(
      readFileSync(join(folder, 'node_modules', packageName, 'package.json'), 'utf8'),
    );
    return isRecord(manifest) && manifest.version === version && existsSync(entryOf(folder));
  } catch {
    return false;
  }
}
