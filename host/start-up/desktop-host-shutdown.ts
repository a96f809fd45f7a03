import { setTimeout as wait } from 'node:timers/promises';
import type { AuthBroker } from '../account/auth-broker.js';
import type { DesktopLogger } from '../diagnostics/desktop-logger.js';
import type { CopiesUnderWay } from '../import-export/copies-under-way.js';
import type { AgentRuntimeClient, DrainReason } from '../runtime-link/agent-runtime-client.js';

export interface DesktopHostShutdownDependencies {
  getRuntime(): Pick<AgentRuntimeClient, 'stopAndWait'> | undefined;
  getAuthBroker(): Pick<AuthBroker, 'settled'> | undefined;
  copies: Pick<CopiesUnderWay, 'isEmpty' | 'settled'>;
  log: Pick<DesktopLogger, 'info' | 'error'>;
  /** Everything but the runtime. */
  disposeAll(): void;
  /** Asks for the quit that was held back. */
  quit(): void;
}

/** A service that does not answer keeps nobody from leaving. */
const signInLimitMs = 3_000;

/** Brings the application to its end: the runtime first, so that what it does is finished and saved. */
export class DesktopHostShutdown {
  readonly #dependencies: DesktopHostShutdownDependencies;
  #quitting = false;
  #disposed = false;
  #drained = false;
  #drain: Promise<void> | undefined;
  #awaitsCopies = false;

  constructor(dependencies: DesktopHostShutdownDependencies) {
    this.#dependencies = dependencies;
  }

  /** True from the first request to quit on. What fails then is no failure of the start. */
  get quitting(): boolean {
    return this.#quitting;
  }

  /** The caller asks for the quit as soon as the user has read why. */
  expectQuit(): void {
    this.#quitting = true;
  }

  get drained(): boolean {
    return this.#drained;
  }

  disposeDesktopHostResources(): void {
    if (this.#disposed) return;
    this.#disposed = true;
    this.#dependencies.disposeAll();
  }

  /** One drain for all who ask. Never rejects: whoever waits goes on either way. */
  drainRuntime(reason: DrainReason): Promise<void> {
    this.#drain ??= this.#stopRuntime(reason).finally(() => {
      this.#drain = undefined;
    });
    return this.#drain;
  }

  /**
   * Answers a request to quit. The first one is held back until the runtime has ended, and before that until files have
   * arrived that the user waits for. Who asks again meanwhile does not want to wait.
   */
  allowsQuit(): boolean {
    const { getRuntime, copies, log, quit } = this.#dependencies;
    log.info('application.before-quit');
    if (!copies.isEmpty && !this.#awaitsCopies) {
      this.#awaitsCopies = true;
      void copies.settled().then(() => this.#quitting || quit());
      return false;
    }
    this.#quitting = true;
    this.disposeDesktopHostResources();
    if (this.#drained || !getRuntime()) return true;
    void this.drainRuntime('application-quit').then(quit);
    return false;
  }

  async #stopRuntime(reason: DrainReason): Promise<void> {
    const { getRuntime, getAuthBroker, log } = this.#dependencies;
    try {
      await getRuntime()?.stopAndWait();
    } catch (error) {
      log.error('utility.graceful-shutdown-failed', { reason, message: (error as Error).message });
    }
    await Promise.race([getAuthBroker()?.settled(), wait(signInLimitMs, undefined, { ref: false })]);
    this.#drained = true;
  }
}
