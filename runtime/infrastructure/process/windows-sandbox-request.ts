import { randomBytes } from 'node:crypto';
import { win32 } from 'node:path';
import { runtimeBundleEnvironment } from './runtime-bundle-environment.js';
import type { SandboxRunnerRequest } from './sandbox-runner.js';

/** What the helper reads. Its members and their order are fixed by that program. */
export interface WindowsSandboxHelperRequest {
  executable: string;
  arguments: readonly string[];
  cwd: string;
  readRoots: string[];
  sharedReadRoots: string[];
  repairableReadRoots: string[];
  writeRoots: string[];
  networkAccess: boolean;
  environment: { name: string; value: string }[];
  profileName: string;
}

type Environment = Readonly<Record<string, string | undefined>>;

const profilePrefix = 'com.zezovod.ambrel.agent.run.';

export function windowsSandboxHelperRequest(
  request: SandboxRunnerRequest,
  hostEnvironment: Environment,
): WindowsSandboxHelperRequest {
  const { executable, cwd, runtimeBundles } = request;
  const repairableReadRoots = uniqueWindowsPaths(
    runtimeBundles.flatMap((bundle) => [...bundle.readOnlyRoots, bundle.executable]),
  );
  const sharedReadRoots = uniqueWindowsPaths([...repairableReadRoots, executableReadRoot(executable)]);
  const shared = new Set(sharedReadRoots.map(comparable));
  return {
    executable,
    arguments: request.arguments,
    cwd,
    readRoots: uniqueWindowsPaths(request.readRoots).filter((path) => !shared.has(comparable(path))),
    sharedReadRoots,
    repairableReadRoots,
    writeRoots: uniqueWindowsPaths(request.writeRoots),
    networkAccess: request.networkAccess,
    environment: commandEnvironment(request, hostEnvironment),
    profileName: profilePrefix + randomBytes(16).toString('hex'),
  };
}

const comparable = (text: string) => text.toLowerCase();

function uniqueWindowsPaths(paths: readonly string[]): string[] {
  const known = new Set<string>();
  return paths.filter((path) => !known.has(comparable(path)) && known.add(comparable(path)));
}

/**
 * The file alone: to open a whole installation can take longer than the command may. Only the shell of Git does not run
 * without what lies around it.
 */
function executableReadRoot(executable: string): string {
  if (comparable(win32.basename(executable)) !== 'bash.exe') return executable;
  const folder = win32.dirname(executable);
  if (comparable(win32.basename(folder)) !== 'bin') return folder;
  const parent = win32.dirname(folder);
  return comparable(win32.basename(parent)) === 'usr' ? win32.dirname(parent) : parent;
}

/** The environment of a command: what describes the machine in the runtime's own, and nothing of the user. */
function commandEnvironment(request: SandboxRunnerRequest, host: Environment): { name: string; value: string }[] {
  const variables = new Map<string, { name: string; value: string }>();
  const bundles = runtimeBundleEnvironment(request, { ignoreCase: true });
  for (const source of [baseline(request, host), bundles, request.environment]) {
    for (const [name, value] of Object.entries(source)) {
      // A name keeps its place, and takes the spelling of whoever sets it last.
      if (value !== undefined) variables.set(comparable(name), { name, value });
    }
  }
  return [...variables.values()];
}

function baseline({ cwd, environment }: SandboxRunnerRequest, host: Environment): Environment {
  const own = (name: string) => lookUp(environment, name) || undefined;
  const ofHost = (...names: string[]) => Object.fromEntries(names.map((name) => [name, lookUp(host, name)]));
  const home = own('HOME') ?? cwd;
  const temporary = own('TMPDIR') ?? home;
  const homeDrive = driveOf(home);
  const workingDrive = driveOf(cwd);
  return {
    ...ofHost('SystemRoot', 'windir', 'SystemDrive', 'ComSpec'),
    ...ofHost('OS', 'PATHEXT', 'PROCESSOR_ARCHITECTURE', 'NUMBER_OF_PROCESSORS'),
    USERPROFILE: home,
    ...(homeDrive && { HOMEDRIVE: homeDrive, HOMEPATH: home.slice(2) || '\\' }),
    APPDATA: home,
    LOCALAPPDATA: home,
    TEMP: temporary,
    TMP: temporary,
    ...ofHost('ProgramData', 'ALLUSERSPROFILE', 'ProgramFiles', 'ProgramFiles(x86)', 'ProgramW6432'),
    ...ofHost('CommonProgramFiles', 'CommonProgramFiles(x86)', 'CommonProgramW6432'),
    // How programs of Windows remember the folder of each drive.
    ...(workingDrive && { [`=${workingDrive.toUpperCase()}`]: cwd }),
  };
}

function lookUp(environment: Environment, name: string): string | undefined {
  return Object.entries(environment).find(([other]) => comparable(other) === comparable(name))?.[1];
}

/** The drive of a path, such as `C:`; nothing for a share of the network. */
function driveOf(path: string): string | undefined {
  return /^[a-z]:\\/i.test(path) ? path.slice(0, 2) : undefined;
}
