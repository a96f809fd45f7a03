import type { BackgroundProcess, ForkBackgroundProcess } from '../../packages/desktop-shell/index.js';
import { currentRuntimeProtocolVersion } from '../../shared/compatibility/data-format-versions.js';
import type { DesktopLogLevel } from '../../shared/contracts/desktop.js';
import type { Market } from '../../shared/contracts/foundation.js';
import { type LaunchArgumentName, launchArgumentNames } from '../../shared/contracts/runtime-launch.js';
import type { RuntimeControl, RuntimeHostResponse, RuntimeRequest } from '../../shared/contracts/runtime-messages.js';
import type { AppLocale } from '../../shared/copy/locale.js';
import { RuntimeHandshake } from './runtime-handshake.js';

/** What the runtime is told at its start. */
export interface RuntimeLaunch {
  databasePath: string;
  repoRoot: string;
  artifactRoot: string;
  agentDataRoot: string;
  scratchRoot: string;
  managedProjectsRoot: string;
  hostExecutablePath: string;
  migrationRunId: string;
  migrationSourceWorkspaceVersion: number;
  migrationTargetWorkspaceVersion: number;
  runtimeVersion: string;
  market: Market;
  /** The product's, not the user's choice. */
  locale: AppLocale;
  skillMediaBaseUrl: string;
  membershipPageUrl: string;
}

export interface RuntimeProcessOptions {
  fork: ForkBackgroundProcess;
  runtimeEntry: string;
  launch: RuntimeLaunch;
  handshakeTimeoutMs: number;
  /** Everything but the announcement. */
  onMessage(message: unknown): void;
  onExit(code: number | undefined): void;
  writeLog(level: DesktopLogLevel, event: string, details?: unknown): void;
}

/** One process of the Agent Runtime. */
export class RuntimeProcess {
  readonly ended: Promise<void>;
  readonly #child: BackgroundProcess;
  readonly #handshake: RuntimeHandshake;

  /** Throws when the process cannot be forked. */
  constructor(options: RuntimeProcessOptions) {
    const { fork, runtimeEntry, launch, handshakeTimeoutMs, onMessage, onExit, writeLog } = options;
    const handshake = new RuntimeHandshake(launch.runtimeVersion, handshakeTimeoutMs);
    const child = fork({
      modulePath: runtimeEntry,
      arguments: launchArguments(launch, handshake.sessionNonce),
      serviceName: 'Ambrel Agent Runtime',
      // To read a canvas or to fill one makes megabytes of objects at once. With less room most are copied several times
      // before they go.
      nodeSwitches: ['--min-semi-space-size=32'],
    });
    this.#handshake = handshake;
    this.#child = child;
    child.on('message', (message) => {
      if (!handshake.holdsBack(message)) onMessage(message);
    });
    this.ended = new Promise((resolve) => {
      child.on('exit', (code) => {
        onExit(code);
        resolve();
      });
    });
    child.on('stderr', (chunk) => writeLog('error', 'utility.stderr', { message: chunk.trim() }));
    child.on('stdout', (chunk) => writeLog('info', 'utility.stdout', { message: chunk.trim() }));
  }

  /** Resolves when the process has announced itself. */
  get ready(): Promise<void> {
    return this.#handshake.completed;
  }

  /** Ends the wait for the announcement. */
  giveUp(error: Error): void {
    this.#handshake.giveUp(error);
  }

  post(message: RuntimeRequest | RuntimeControl | RuntimeHostResponse): void {
    this.#child.post(message);
  }

  kill(): void {
    this.#child.kill();
  }
}

function launchArguments(launch: RuntimeLaunch, runtimeSessionNonce: string): string[] {
  const values: Record<LaunchArgumentName, string | number> = {
    ...launch,
    hostProtocolVersion: currentRuntimeProtocolVersion,
    runtimeSessionNonce,
    runtimeMarket: launch.market,
    runtimeLocale: launch.locale,
    runtimeSkillMediaBaseUrl: launch.skillMediaBaseUrl,
  };
  return launchArgumentNames.map((name) => String(values[name]));
}
