/*
 * Takes the first staged folder that passes the check, copies it into a folder named by its
 * fingerprint and returns the paths inside that copy. The same check runs on the source, on the
 * staging copy and on the final folder, and both must carry the source's fingerprint to count.
 */
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { copyFolder } from '../../../platform/copy-folder.js';
import { renameSync } from '../../../platform/rename.js';
import { isSha256 } from '../../../shared/values/is-sha256.js';

export interface WindowsAmbrelCliRuntime {
  root: string;
  nodeRuntime: string;
  cliPath: string;
  fingerprintPath: string;
  fingerprint: string;
}

/** A copy of the CLI with its Node.js that no later build touches. Nothing on other systems, where it needs none. */
export function materializeWindowsAmbrelCliRuntime({
  platform = process.platform,
  repoRoot,
  resourcesPath,
  artifactRoot,
}: {
  platform?: string;
  repoRoot: string;
  resourcesPath?: string;
  artifactRoot: string;
}): WindowsAmbrelCliRuntime | undefined {
  if (platform !== 'win32') return undefined;
  // An undefined `resourcesPath` and a folder that fails the check both add nothing, so the built
  // runtime serves where no whole installed one is found.
  const staged = [resourcesPath, join(repoRoot, '.build', 'windows-cli-current')].flatMap((folder) => {
    const found = folder && verifiedRuntime(join(folder, 'ambrel-cli-runtime'));
    return found ? [found] : [];
  });
  const [source] = staged;
  if (!source) throw new Error('Self-contained Windows Ambrel CLI Runtime has not been built or installed');
  const copies = join(artifactRoot, 'ambrel-cli-runtimes');
  const destination = join(copies, source.fingerprint);
  const isWhole = (root: string) => verifiedRuntime(root)?.fingerprint === source.fingerprint;
  if (!isWhole(destination)) {
    mkdirSync(copies, { recursive: true });
    // It lies beside the destination, so the rename stays within one volume. The process id keeps
    // two processes from filling the same folder.
    const staging = join(copies, `.staging-${process.pid}-${Date.now()}`);
    try {
      copyFolder(source.root, staging, { verbatimSymlinks: true });
      if (!isWhole(staging)) throw new Error('Windows Ambrel CLI Runtime copy validation failed');
      // A folder that another process has put there in the meantime stays, and the check after
      // this block decides whether it counts.
      if (!existsSync(destination)) renameSync(staging, destination);
    } finally {
      // After the rename nothing is left under this name, which `force` tolerates.
      rmSync(staging, { recursive: true, force: true });
    }
  }
  const copy = verifiedRuntime(destination);
  if (copy?.fingerprint !== source.fingerprint) throw new Error('Windows Ambrel CLI Runtime preparation failed');
  return copy;
}

function verifiedRuntime(root: string): WindowsAmbrelCliRuntime | undefined {
  const nodeRuntime = join(root, 'node.exe');
  const cliPath = join(root, 'node_modules', 'ambrel-cli', 'dist', 'index.js');
  const fingerprintPath = join(root, 'fingerprint.txt');
  if (![nodeRuntime, cliPath, fingerprintPath].every((path) => existsSync(path))) return undefined;
  const fingerprint = readFileSync(fingerprintPath, 'utf8').trim();
  if (!isSha256(fingerprint)) return undefined;
  return { root, nodeRuntime, cliPath, fingerprintPath, fingerprint };
}
