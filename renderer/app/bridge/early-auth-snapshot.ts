import type { AuthSnapshot } from '../../../shared/contracts/authentication.js';
import { ambrelDesktop } from './ambrel-desktop.js';

/** The sign-in state, asked for while the window's program is still being loaded. */
class EarlyAuthSnapshot {
  #value: AuthSnapshot | undefined;

  async ask(): Promise<void> {
    // Whoever shows the state asks again, and reports a failure.
    this.#value = await ambrelDesktop()
      ?.getAuthSnapshot()
      .catch(() => undefined);
  }

  /** Gives it once, because it ages. `undefined` when the host has not answered yet. */
  take(): AuthSnapshot | undefined {
    const value = this.#value;
    this.#value = undefined;
    return value;
  }
}

export const earlyAuthSnapshot = new EarlyAuthSnapshot();
