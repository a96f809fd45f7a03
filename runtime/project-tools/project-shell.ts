import { randomUUID } from 'node:crypto';
import { lstatSync, mkdirSync, rmSync } from 'node:fs';
import { basename, isAbsolute, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { ProjectShellLocation, ProjectShellRun, ProjectShellSnapshot } from '../../shared/contracts/workspace.js';
import { isRecord } from '../../shared/values/is-record.js';
import { messageOf } from '../../shared/values/message-of.js';
import type { HostRuntimes } from '../infrastructure/process/host-runtimes.js';
import type { RuntimeBundleManifest } from '../infrastructure/process/runtime-bundle-manifest.js';
import type {
  SandboxCommandRequest,
  SandboxCommandResult,
  SandboxExecutionFailure,
  SandboxedCommandExecutionService,
} from '../infrastructure/process/sandboxed-command-execution-service.js';
import type { ToolInputApproval } from '../modules/agent-execution/application/agent-approval-gates.js';
import type { ProjectShellRunOutcome } from '../modules/workspace/project-workspace.js';
import { canonicalProjectRoot } from '../project-folder/project-paths.js';
import { storageIdentitySegment } from '../project-folder/storage-identities.js';
import type { Services } from '../store/store-services.js';
import { clearLeftFolders, commandHomeName, commandShellName } from './clear-left-folders.js';
import { type ApplicationFolders, type CommandFolders, findCommandFolders } from './folders-closed-to-commands.js';
import { keepReadPrograms } from './programs-of-command.js';
import { projectShellLimits, validateProjectShellCommand } from './project-shell-command.js';
import { normalizeShellElevationRequest, type ShellElevationRequest } from './project-shell-elevation.js';
import { type ShellLocationServices, ShellLocations } from './shell-locations.js';

export interface ProjectShellRunInput {
  sessionId: string;
  command: string;
  /** One of the locations; without it that of the agent. */
  cwdId?: string;
  access?: 'read' | 'write';
  timeoutMs?: number;
  /** What the command may do beyond the others. */
  elevation?: unknown;
  elevationApproval?: ShellElevationApproval;
  signal?: AbortSignal;
  /** Gets what the command has printed so far. */
  onOutput?(output: string): void;
}

/** Names the input that the user has allowed, which must be exactly this one. */
export type ShellElevationApproval = Omit<ToolInputApproval, 'sessionId'>;

export type ProjectShellFailure = Pick<SandboxExecutionFailure, 'category' | 'retryable'>;
export type ProjectShellOutcome = ProjectShellRun & { failure?: ProjectShellFailure };

/** A command that has not succeeded, and how. */
export class ProjectShellExecutionError extends Error {
  override readonly name = 'ProjectShellExecutionError';
  readonly failure: ProjectShellFailure;

  constructor(failure: ProjectShellFailure, output: string) {
    super(output || `Project Shell execution failed: ${failure.category}`);
    this.failure = failure;
  }
}

export interface ProjectShellDependencies {
  services: ShellLocationServices &
    Services<'projectShellRuns' | 'agentApprovalGates' | 'vevaviFileScan' | 'vevaviFileJournal' | 'workspaceCatalog'>;
  /** Holds the folders of conversations. */
  workspaceRoot: string;
  applicationFolders: ApplicationFolders;
  hostRuntimes: Pick<HostRuntimes, 'shell'>;
  commandExecution: Pick<SandboxedCommandExecutionService, 'run'>;
  runtimeBundles?: readonly RuntimeBundleManifest[];
}

/** Runs commands of the agent and the user in the folders of a conversation, one at a time, and keeps a record of each. */
export class ProjectShellService {
  readonly #deps: ProjectShellDependencies;
  readonly #locations: ShellLocations;
  /** The running commands by conversation. */
  readonly #active = new Map<string, { runId: string; cancellation: AbortController }>();

  constructor(deps: ProjectShellDependencies) {
    this.#deps = deps;
    this.#locations = new ShellLocations(deps.services, deps.workspaceRoot);
  }

  locations(sessionId: string): ProjectShellLocation[] {
    return this.#locations.list(sessionId);
  }

  /** Where the agent of the conversation works. */
  agentLocation(sessionId: string): ProjectShellLocation {
    return this.#locations.agentLocation(sessionId);
  }

  /** What programs find that may write in these places. */
  commandFolders(
    location: ProjectShellLocation,
    writeRoots: readonly string[] = [location.displayPath],
  ): CommandFolders {
    const others = this.#deps.services.workspaceCatalog.listProjectFolders().map(({ path }) => path);
    const projects = location.kind === 'project' ? [location.displayPath, ...others] : others;
    return findCommandFolders(this.#deps.applicationFolders, writeRoots, projects);
  }

  snapshot(sessionId: string): ProjectShellSnapshot {
    const activeRunId = this.#active.get(sessionId)?.runId;
    return {
      locations: this.locations(sessionId),
      runs: this.#deps.services.projectShellRuns.list(sessionId),
      ...(activeRunId && { activeRunId }),
    };
  }

  cancel(sessionId: string, runId: string): void {
    const active = this.#active.get(sessionId);
    if (active?.runId !== runId) throw new Error('Shell Run is not currently running');
    active.cancellation.abort(new Error('Shell Run was cancelled'));
  }

  /** Deletes what earlier commands have left behind. For after the start: there may be much. */
  async clearLeftFolders(signal: AbortSignal): Promise<void> {
    const segments = (ids: Iterable<string>) => new Set([...ids].map(storageIdentitySegment));
    const existing = segments(this.#deps.services.sessionTranscripts.listSessionIds());
    await clearLeftFolders(this.#locations.projects, signal, (folder) => {
      const name = basename(folder);
      return { exists: existing.has(name), isWorking: segments(this.#active.keys()).has(name) };
    });
  }

  /** Stops every command. */
  close(): void {
    for (const { cancellation } of this.#active.values()) cancellation.abort(new Error('Runtime is closing'));
  }

  /** Fails when the command may not run. One that runs and fails is an outcome. */
  async run(input: ProjectShellRunInput): Promise<ProjectShellOutcome> {
    const { sessionId, access = 'read' } = input;
    if (this.#active.has(sessionId)) throw new Error('A Shell command is already running in this Session');
    const command = validateProjectShellCommand(input.command);
    const elevation = this.#requireApproved(input, command);
    const executable = this.#requireShell();
    const location = this.#location(input);
    const workspace = this.#locations.sessionWorkspace(sessionId);
    const cwd = location.kind === 'session' ? workspace : canonicalProjectRoot(location.displayPath);
    const folders = elevation ? makeFoldersForOnce(workspace) : keptFolders(workspace);

    const { projectShellRuns, projectWorkspaceQueries, vevaviFileJournal } = this.#deps.services;
    const { id: projectId } = projectWorkspaceQueries.get(sessionId);
    const runId = randomUUID();
    const { id: cwdId, label: cwdLabel } = location;
    projectShellRuns.create({ id: runId, sessionId, projectId, command, cwdId, cwdLabel, access });

    const cancellation = new AbortController();
    this.#active.set(sessionId, { runId, cancellation });
    const endWriting = access === 'write' ? vevaviFileJournal.beginCommand() : () => [];
    try {
      const onlyCopies = access === 'write' ? await this.#keepCards(sessionId) : [];
      const place = { command, executable, location, cwd, folders, elevation, projectId, onlyCopies };
      const { commandFolders, ...request } = this.#requestOf(input, place);
      // Last of all: until now, another command could have written them anew.
      const fixedFiles = elevation
        ? keepReadPrograms({ command, folder: cwd, programs: elevation.programs, copies: folders.home })
        : [];
      const signal = AbortSignal.any([cancellation.signal, ...(input.signal ? [input.signal] : [])]);
      const result = await this.#deps.commandExecution.run({ ...request, fixedFiles, signal });
      const movedResults = [...(result.movedResults ?? []), ...endWriting()];
      const disarmed = commandFolders.disarmRepositories();
      projectShellRuns.finish(runId, outcomeOf({ ...result, movedResults, disarmed, onlyCopies }, request.timeoutMs));
      const { failure } = result;
      const record = projectShellRuns.list(sessionId, 50).find(({ id }) => id === runId);
      if (!record) throw new Error('Shell Run result was not persisted');
      return { ...record, ...(failure && { failure: { category: failure.category, retryable: failure.retryable } }) };
    } catch (error) {
      this.#finishAsFailed(runId, error);
      throw error;
    } finally {
      folders.remove?.();
      this.#active.delete(sessionId);
      endWriting();
      if (access === 'write') this.readCanvasFolder(sessionId);
    }
  }

  /** What the command is run with, and all that it may see and write. */
  #requestOf(
    input: ProjectShellRunInput,
    { command, executable, location, cwd, folders, elevation, projectId, onlyCopies }: CommandPlace,
  ): SandboxCommandRequest & { commandFolders: CommandFolders } {
    const { sessionId, access, onOutput } = input;
    const { temporary, home } = folders;
    const { hostReadPaths = [], hostWritePaths = [], automationBundleIds = [], localNetwork } = elevation ?? {};
    const writeRoots = [temporary, home, ...(access === 'write' ? [cwd] : []), ...hostWritePaths];
    const commandFolders = this.commandFolders({ ...location, displayPath: cwd }, writeRoots);
    const { closedRoots, canvasRoots } = commandFolders;
    return {
      commandFolders,
      executable,
      // Without `-f`, zsh begins with what an earlier command may have left in the home.
      arguments: [...(executable.endsWith('/zsh') ? ['-f'] : []), '-o', 'pipefail', '-c', command],
      cwd,
      readRoots: [cwd, temporary, home, ...hostReadPaths, ...hostWritePaths],
      writeRoots: [...writeRoots, ...canvasRoots],
      allowedRoots: [...hostReadPaths, ...hostWritePaths],
      closedRoots: [...closedRoots, ...onlyCopies],
      network: localNetwork ? 'all' : 'public',
      automationBundleIds,
      runtimeBundles: this.#deps.runtimeBundles ?? [],
      environment: {
        ...shellEnvironment({ home, temporary }),
        ...(elevation && { ...onlyNamedModules, ...nothingThatGitRuns }),
        AMBREL_PROJECT_ID: projectId,
        AMBREL_SESSION_ID: sessionId,
      },
      timeoutMs: timeoutOf(input),
      maxOutputBytes: projectShellLimits.maxOutputBytes,
      // Stopped while it writes, it would leave half a file.
      keepsEndOfOutput: true,
      ...(onOutput && { onOutput }),
    };
  }

  /** What was allowed must be what is about to run, to the letter. */
  #requireApproved(input: ProjectShellRunInput, command: string): ShellElevationRequest | undefined {
    const { sessionId, elevationApproval: approval } = input;
    const elevation = normalizeShellElevationRequest(input.elevation);
    if (!elevation) {
      if (approval) throw new Error('The standard Project Shell cannot request additional system capabilities');
      return undefined;
    }
    const approved = approval?.input;
    const asked = {
      command,
      cwdId: input.cwdId,
      access: input.access ?? 'read',
      timeoutMs: timeoutOf(input),
      elevation,
    };
    const isSame =
      isRecord(approved) &&
      isDeepStrictEqual(asked, {
        command: approved.command,
        cwdId: approved.cwdId,
        access: approved.access ?? 'read',
        timeoutMs: timeoutOf(approved),
        elevation: normalizeShellElevationRequest(approved.elevation),
      });
    // Looked up again, what was allowed may lead elsewhere by now.
    const isInPlace = isDeepStrictEqual(
      [elevation.hostReadPaths, elevation.hostWritePaths],
      ['hostReadPaths', 'hostWritePaths'].map((name) => (isRecord(input.elevation) && input.elevation[name]) || []),
    );
    if (!approval || !isSame || !isInPlace) {
      throw new Error('System command approval does not match the current command, working directory, or access scope');
    }
    this.#deps.services.agentApprovalGates.requireShellElevationApproval({ ...approval, sessionId });
    return elevation;
  }

  #requireShell(): string {
    const { available, executable, unavailableReason } = this.#deps.hostRuntimes.shell();
    if (available && executable) return executable;
    const reason = unavailableReason ?? 'The current platform has no verified Project Shell Sandbox';
    throw new Error(`${reason}; Agent command execution was denied`);
  }

  #location({ sessionId, cwdId }: ProjectShellRunInput): ProjectShellLocation {
    const ofAgent = this.agentLocation(sessionId);
    if (cwdId === undefined) return ofAgent;
    const chosen = this.locations(sessionId).find(({ id }) => id === cwdId);
    if (!chosen) throw new Error('Shell working directory is outside the current Project');
    return chosen;
  }

  /** No command may count as running that is not. */
  #finishAsFailed(runId: string, error: unknown): void {
    const output = `[Ambrel] ${messageOf(error)}`;
    try {
      this.#deps.services.projectShellRuns.finish(runId, { status: 'failed', output });
    } catch {
      // It has ended already. Or the database is closed, and the next start ends it.
    }
  }

  /** What a command overwrites could not be brought back otherwise. Gives the files that it must leave alone. */
  async #keepCards(sessionId: string): Promise<string[]> {
    const { sessionTranscripts, vevaviFileScan } = this.#deps.services;
    try {
      return await vevaviFileScan.keepContents(sessionTranscripts.getStorage(sessionId).vevaviId);
    } catch (error) {
      // As on a full disk, where a command may be what makes room.
      console.error('Files of cards have no copies from before a command', error);
      return [];
    }
  }

  /** A program that the agent has run may have changed cards, and pages show them at once. */
  readCanvasFolder(sessionId: string): void {
    const { sessionTranscripts, vevaviFileScan } = this.#deps.services;
    try {
      vevaviFileScan.scan(sessionTranscripts.getStorage(sessionId).vevaviId);
    } catch (error) {
      // The next read of the canvas looks again. What the command has done stays done.
      console.error('The canvas could not be read after a command', error);
    }
  }
}

/**
 * Keeps the Python of a command that the user has allowed more from taking modules where it works or where its script lies:
 * the project or an earlier command may have left a `json.py` there, which nobody was asked about.
 */
const onlyNamedModules = { PYTHONSAFEPATH: '1' };

/** Keeps its Git from running what the settings of the project name, for the same reason. */
const nothingThatGitRuns = {
  GIT_CONFIG_COUNT: '2',
  GIT_CONFIG_KEY_0: 'core.fsmonitor',
  GIT_CONFIG_VALUE_0: 'false',
  GIT_CONFIG_KEY_1: 'core.hooksPath',
  GIT_CONFIG_VALUE_1: '/dev/null',
};

/** Where a command has its home and its temporary files. */
interface ShellFolders {
  home: string;
  temporary: string;
  remove?(): void;
}

/** A command that may run, and where. */
interface CommandPlace {
  command: string;
  executable: string;
  location: ProjectShellLocation;
  cwd: string;
  folders: ShellFolders;
  elevation: ShellElevationRequest | undefined;
  projectId: string;
  /** Files of cards that have no copy. */
  onlyCopies: readonly string[];
}

const keptFolders = (workspace: string): ShellFolders => ({
  home: makeFolder(workspace, commandHomeName),
  temporary: makeFolder(workspace, commandShellName, 'tmp'),
});

/**
 * Makes folders for one command that the user has allowed more. Programs run what they find in their home, such as
 * `usercustomize.py`, and earlier commands, about which nobody was asked, may have left that there.
 */
function makeFoldersForOnce(workspace: string): ShellFolders {
  const folder = join(makeFolder(workspace, commandShellName), 'allowed');
  const remove = () => rmSync(folder, { recursive: true, force: true });
  remove(); // the application may have been killed during an earlier one
  const make = (name: string) => makeFolder(workspace, commandShellName, 'allowed', name);
  return { home: make('home'), temporary: make('tmp'), remove };
}

/**
 * Earlier commands may have written all around it. A link that they have put in its place would open to this one whatever it
 * leads to.
 */
function makeFolder(root: string, ...names: string[]): string {
  return names.reduce((around, name) => {
    const path = join(around, name);
    if (!lstatSync(path, { throwIfNoEntry: false })?.isDirectory()) {
      rmSync(path, { force: true });
      mkdirSync(path);
    }
    return path;
  }, root);
}

function timeoutOf({ timeoutMs }: { timeoutMs?: unknown }): number {
  const { defaultTimeoutMs, maxTimeoutMs } = projectShellLimits;
  return Math.min(Math.max(Number(timeoutMs) || defaultTimeoutMs, 1_000), maxTimeoutMs);
}

function shellEnvironment({ home, temporary }: { home: string; temporary: string }): Record<string, string> {
  const { env } = process;
  const LANG = env.LANG || 'en_US.UTF-8';
  // Any other entry means the folder in which the command works, and whatever lies there.
  const folders = (env.PATH ?? '').split(':').filter((entry) => isAbsolute(entry));
  const PATH = folders.join(':') || '/usr/bin:/bin:/usr/sbin:/sbin';
  return { HOME: home, TMPDIR: temporary, PATH, LANG, LC_ALL: env.LC_ALL || LANG, TERM: 'xterm-256color' };
}

function outcomeOf(
  result: SandboxCommandResult & { disarmed: readonly string[]; onlyCopies: readonly string[] },
  timeoutMs: number,
): ProjectShellRunOutcome {
  const { exitCode, output, isOutputShortened, movedResults = [], exitSignal, terminationReason, spawnError } = result;
  const status = statusOf(result);
  const isRefused = status === 'failed' && result.onlyCopies.some((path) => output.includes(basename(path)));
  const notes = [
    ...movedResults.map(({ wanted, path }) => `"${wanted}" has appeared meanwhile, so the result is in "${path}".`),
    ...result.disarmed.map((folder) => `Settings and hooks that run programs were taken out of "${folder}".`),
    isRefused && 'The only copy of a large film: write the result under a new name',
    isOutputShortened && 'Output exceeded 128 KiB; only its end was kept.',
    terminationReason === 'timed_out' && `Command exceeded ${timeoutMs}ms; command stopped.`,
    terminationReason === 'cancelled' && 'Command cancelled.',
    spawnError?.message,
    exitSignal && !terminationReason && `Command terminated by ${exitSignal}.`,
    status === 'failed' && !terminationReason && exitCode !== null && exitNote(exitCode, output),
  ].flatMap((note) => (note ? [`[Ambrel] ${note}`] : []));
  const text = [...(output.trim() ? [output.trimEnd()] : []), ...notes].join('\n');
  return { status, output: text, ...(exitCode !== null && { exitCode }) };
}

/** No output may be an answer, as that of `grep` without a match. */
const exitNote = (exitCode: number, output: string): string =>
  `Command exited with code ${exitCode}${output.trim() ? '' : ', without output'}.`;

function statusOf({ exitCode, terminationReason }: SandboxCommandResult): ProjectShellRunOutcome['status'] {
  if (terminationReason === 'cancelled' || terminationReason === 'timed_out') return terminationReason;
  return exitCode === 0 && !terminationReason ? 'completed' : 'failed';
}
