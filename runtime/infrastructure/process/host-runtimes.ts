import { existsSync } from 'node:fs';
import { win32 } from 'node:path';
import { tryBubblewrap, tryBubblewrapAhead } from './try-bubblewrap.js';
import { resolveWindowsSandboxHelperPath } from './windows-sandbox-helper.js';

/** What keeps the agent's programs to the folders and addresses that they may reach. */
export type SandboxBackend = 'seatbelt' | 'windows-restricted-runner' | 'bubblewrap';

export interface SandboxRuntimeCapability {
  platform: string;
  sandboxBackend: SandboxBackend | 'unavailable';
  available: boolean;
  /** The program of our own that is the sandbox on Windows. */
  helperExecutable?: string;
  unavailableReason?: string;
}

/** The shell for commands of the agent. One may be installed and yet not be available, as nothing can confine it. */
export interface ProjectShellRuntime {
  platform: string;
  commandLanguage: 'posix-shell';
  shell: 'zsh' | 'git-bash' | 'bash' | 'unavailable';
  executable?: string;
  sandboxBackend: SandboxBackend | 'unavailable';
  available: boolean;
  unavailableReason?: string;
}

export interface HostDetectionOptions {
  platform?: string;
  exists?: (path: string) => boolean;
  /** Takes the place of the helpers in `resourcesPath` and `repoRoot`, even where it does not exist. */
  windowsSandboxHelperPath?: string;
  repoRoot?: string;
  resourcesPath?: string;
  env?: Readonly<Record<string, string | undefined>>;
  /** Why it confines nothing, if so. */
  tryBubblewrap?: (executable: string) => string | undefined;
}

/** The one account of this machine for the prompt, the choice of tools and whatever runs commands. */
export interface HostRuntimes {
  readonly platform: string;
  /**
   * The sandbox. Like the next it is looked for again at each call: what the user installs counts from the next
   * conversation on.
   */
  readonly sandbox: () => SandboxRuntimeCapability;
  readonly shell: () => ProjectShellRuntime;
}

export function detectHostRuntimes(options: HostDetectionOptions = {}): HostRuntimes {
  return {
    platform: options.platform ?? process.platform,
    sandbox: () => resolveSandboxRuntimeCapability(options),
    shell: () => resolveProjectShellRuntime(options),
  };
}

/** Lets others work while the sandbox is tried. Whoever asks for it earlier holds them up. */
export async function prepareSandbox(): Promise<void> {
  const executable = process.platform === 'linux' && resolveBubblewrapExecutable();
  if (executable) await tryBubblewrapAhead(executable);
}

export function resolveSandboxRuntimeCapability(options: HostDetectionOptions = {}): SandboxRuntimeCapability {
  const { platform = process.platform, exists = existsSync } = options;
  const available = (sandboxBackend: SandboxBackend) => ({ platform, sandboxBackend, available: true });
  const unavailable = (unavailableReason: string) =>
    ({ platform, sandboxBackend: 'unavailable', available: false, unavailableReason }) as const;
  switch (platform) {
    case 'darwin':
      return exists('/usr/bin/sandbox-exec') ? available('seatbelt') : unavailable('macOS Seatbelt is unavailable');
    case 'win32': {
      const helperExecutable = windowsSandboxHelper(options);
      return helperExecutable
        ? { ...available('windows-restricted-runner'), helperExecutable }
        : unavailable(
            'The Windows Agent Sandbox is not installed: there is none yet, so no commands or scripts run here',
          );
    }
    case 'linux': {
      const obstacle = obstacleToBubblewrap(options);
      return obstacle
        ? unavailable(`No verified Sandbox Runner is available on this platform: ${obstacle}`)
        : available('bubblewrap');
    }
    default:
      return unavailable('No verified Sandbox Runner is available on this platform');
  }
}

function obstacleToBubblewrap({
  exists = existsSync,
  tryBubblewrap: attempt = tryBubblewrap,
}: HostDetectionOptions): string | undefined {
  const executable = resolveBubblewrapExecutable(exists);
  if (!executable) return 'bubblewrap is not installed';
  // It starts each command.
  if (!exists('/bin/bash')) return 'bash is not installed';
  const refusal = attempt(executable);
  return refusal && `bubblewrap does not work here (${refusal})`;
}

/** Only where the system installs it: a program that the user's `PATH` names could confine nothing. */
export function resolveBubblewrapExecutable(exists: (path: string) => boolean = existsSync): string | undefined {
  return ['/usr/bin/bwrap', '/usr/local/bin/bwrap'].find((path) => exists(path));
}

export function resolveProjectShellRuntime(options: HostDetectionOptions = {}): ProjectShellRuntime {
  const sandbox = resolveSandboxRuntimeCapability(options);
  const { platform, sandboxBackend } = sandbox;
  const { shell, executable, obstacle } = findShell(sandbox, options);
  const unavailableReason = sandbox.unavailableReason ?? obstacle;
  return {
    platform,
    commandLanguage: 'posix-shell',
    sandboxBackend,
    available: unavailableReason === undefined,
    ...(executable ? { shell, executable } : { shell: 'unavailable' }),
    ...(unavailableReason !== undefined && { unavailableReason }),
  };
}

interface FoundShell {
  shell: ProjectShellRuntime['shell'];
  executable?: string;
  /** Why it cannot be used, though there is a sandbox. */
  obstacle?: string;
}

function findShell(
  { platform, available }: SandboxRuntimeCapability,
  { exists = existsSync, env = process.env }: HostDetectionOptions,
): FoundShell {
  switch (platform) {
    case 'darwin':
      return available && exists('/bin/zsh')
        ? { shell: 'zsh', executable: '/bin/zsh' }
        : { shell: 'unavailable', obstacle: 'macOS zsh is unavailable' };
    case 'win32': {
      const executable = gitBashCandidates(env).find((path) => exists(path));
      // Git Bash needs names that all programs share and may write, which the sandbox keeps from it.
      const obstacle = executable
        ? 'Git Bash/MSYS2 is incompatible with Windows AppContainer; general Project Shell is safely disabled while structured Ambrel CLI remains available'
        : 'Windows Project Shell requires a sandbox-compatible Shell Runner; structured Ambrel CLI remains available';
      return { shell: 'git-bash', executable, obstacle };
    }
    default:
      return exists('/bin/bash')
        ? { shell: 'bash', executable: '/bin/bash' }
        : { shell: 'unavailable', obstacle: 'bash is unavailable' };
  }
}

function gitBashCandidates(env: NonNullable<HostDetectionOptions['env']>): string[] {
  const { ProgramFiles, LOCALAPPDATA } = env;
  const programs = [ProgramFiles, env['ProgramFiles(x86)'], LOCALAPPDATA && win32.join(LOCALAPPDATA, 'Programs')];
  return programs.flatMap((folder) => (folder ? [win32.join(folder, 'Git', 'bin', 'bash.exe')] : []));
}

function windowsSandboxHelper(options: HostDetectionOptions): string | undefined {
  const { windowsSandboxHelperPath, exists = existsSync } = options;
  if (windowsSandboxHelperPath === undefined) return resolveWindowsSandboxHelperPath(options);
  return exists(windowsSandboxHelperPath) ? windowsSandboxHelperPath : undefined;
}

/** What the application itself brings runs on Windows without the sandbox, too: see `OwnProgramRunner`. */
export function runsOwnPrograms(host: Pick<SandboxRuntimeCapability, 'platform' | 'sandboxBackend'>): boolean {
  return host.platform === 'win32' || host.sandboxBackend !== 'unavailable';
}

/** The tools whose programs could not run here. */
export function toolNamesWithoutPrograms(shell: ProjectShellRuntime): string[] {
  return [
    ...(shell.available ? [] : ['bash', 'shell_exec']),
    ...(runsOwnPrograms(shell) ? [] : ['ambrel_cli']),
    ...(shell.sandboxBackend === 'unavailable' ? ['custom_skill_intake', 'skill_script'] : []),
  ];
}

export function toolsForHostShellCapability<T extends { name: string }>(
  tools: readonly T[],
  shell: ProjectShellRuntime,
): T[] {
  const withheld = toolNamesWithoutPrograms(shell);
  return tools.filter(({ name }) => !withheld.includes(name));
}
