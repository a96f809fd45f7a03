import type { BrowserInteractionInput } from './browser-interaction-contract.js';

/** A page that is open in this process. */
export interface InteractiveBrowser {
  currentOrigin(): string | undefined;
  run(request: Omit<BrowserInteractionInput, 'origin'>, signal: AbortSignal): Promise<unknown>;
}

export interface LiveBrowserInteraction {
  durableTaskId: string;
  sessionId: string;
  browser: InteractiveBrowser;
}

/**
 * Where the task of an allowed interaction finds the page that the user was asked about. A restart loses it, and with it the
 * permission.
 */
export class LiveBrowserInteractionRegistry {
  readonly #interactions = new Map<string, LiveBrowserInteraction>();

  /** Gives the way to let go of the page again. */
  attach({ durableTaskId, sessionId, browser }: LiveBrowserInteraction): () => void {
    if (!durableTaskId.trim() || !sessionId.trim()) throw new Error('Browser live session identity cannot be empty');
    if (this.#interactions.has(durableTaskId)) throw new Error('Browser live session is already bound');
    const interaction = { durableTaskId, sessionId, browser };
    this.#interactions.set(durableTaskId, interaction);
    return () => {
      if (this.#interactions.get(durableTaskId) === interaction) this.#interactions.delete(durableTaskId);
    };
  }

  async execute(interaction: {
    durableTaskId: string;
    sessionId: string;
    request: BrowserInteractionInput;
    signal: AbortSignal;
  }): Promise<unknown> {
    const { durableTaskId, sessionId, signal } = interaction;
    const live = this.#interactions.get(durableTaskId);
    if (live?.sessionId !== sessionId) {
      throw new Error('Browser page session is closed; reopen the page before trying the operation again');
    }
    const { origin, ...request } = interaction.request;
    if (live.browser.currentOrigin() !== origin) {
      throw new Error('The Browser page changed after approval, so the authorization is no longer valid');
    }
    return live.browser.run(request, signal);
  }

  close(): void {
    this.#interactions.clear();
  }
}
