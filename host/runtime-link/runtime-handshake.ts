import { randomUUID } from 'node:crypto';
import { statSync } from 'node:fs';
import { currentRuntimeProtocolVersion } from '../../shared/compatibility/data-format-versions.js';
import type { RuntimeUpgradeFailed } from '../../shared/contracts/runtime-messages.js';
import { isRecord } from '../../shared/values/is-record.js';
import { negotiateRuntimeProtocol, runtimeProtocolHandshakeTimeoutMs } from './negotiate-runtime-protocol.js';

const migrationMsPerMegabyte = 1_000;

/** The wait for a new process to announce itself. */
export class RuntimeHandshake {
  /** Goes to the process, which has to send it back. */
  readonly sessionNonce = randomUUID();
  /** Rejects when the process does not fit, says nothing in time, or is given up. */
  readonly completed: Promise<void>;
  readonly #runtimeVersion: string;
  #state: 'waiting' | 'accepted' | 'refused' = 'waiting';
  #accept!: () => void;
  #refuse!: (error: Error) => void;

  constructor(runtimeVersion: string, timeoutMs: number) {
    this.#runtimeVersion = runtimeVersion;
    const timer = setTimeout(() => this.giveUp(new Error('Agent Runtime protocol handshake timed out')), timeoutMs);
    timer.unref();
    this.completed = new Promise<void>((resolve, reject) => {
      this.#accept = resolve;
      this.#refuse = reject;
    }).finally(() => clearTimeout(timer));
    this.completed.catch(() => undefined); // nobody waits when the process could not even be forked
  }

  /** True for what must go no further: announcements, and all that a refused runtime says. */
  holdsBack(message: unknown): boolean {
    if (isUpgradeFailure(message)) {
      this.giveUp(new RuntimeUpgradeFailedError(message.reason));
      return true;
    }
    try {
      const announcement = negotiateRuntimeProtocol({
        message,
        hostProtocolVersion: currentRuntimeProtocolVersion,
        expectedSessionNonce: this.sessionNonce,
        expectedRuntimeVersion: this.#runtimeVersion,
      });
      if (!announcement) return this.#state === 'refused';
      if (this.#state === 'waiting') {
        this.#state = 'accepted';
        this.#accept();
      }
    } catch (error) {
      this.giveUp(error as Error);
    }
    return true;
  }

  /** Has no effect once the process has announced itself. */
  giveUp(error: Error): void {
    if (this.#state !== 'waiting') return;
    this.#state = 'refused';
    this.#refuse(error);
  }
}

/** The runtime could not bring the workspace to the present schema, and has said why. */
export class RuntimeUpgradeFailedError extends Error {
  override readonly name = 'RuntimeUpgradeFailedError';
}

function isUpgradeFailure(message: unknown): message is RuntimeUpgradeFailed {
  return isRecord(message) && message.type === 'runtime.upgrade.failed' && typeof message.reason === 'string';
}

/**
 * How long a new process may take to announce itself. It migrates the database before that: with a fixed limit, a large
 * database would be given up half-way at every start, and never be usable again.
 */
export function runtimeHandshakeLimitMs(launch: {
  databasePath: string;
  migrationSourceWorkspaceVersion: number;
  migrationTargetWorkspaceVersion: number;
}): number {
  const { databasePath, migrationSourceWorkspaceVersion, migrationTargetWorkspaceVersion } = launch;
  if (migrationSourceWorkspaceVersion >= migrationTargetWorkspaceVersion) return runtimeProtocolHandshakeTimeoutMs;
  const bytes = statSync(databasePath, { throwIfNoEntry: false })?.size ?? 0;
  return runtimeProtocolHandshakeTimeoutMs + Math.ceil(bytes / 1_048_576) * migrationMsPerMegabyte;
}
