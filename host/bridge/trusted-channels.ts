import {
  type PageChannels,
  PageFailure,
  type PageSender,
  type ShellWindow,
} from '../../packages/desktop-shell/index.js';
import { type AmbrelDesktop, assetTokenOutdated } from '../../shared/contracts/desktop.js';
import { runtimeErrorDetailFromStructuredValue } from '../../shared/failures/runtime-error-detail.js';
import { messageOf } from '../../shared/values/message-of.js';
import { AssetAccessGrantError } from '../asset-access/asset-access-grant.js';
import { RuntimeFailureError } from '../asset-access/runtime-failure-error.js';
import { desktopChannels } from './desktop-channels.js';

/** Gives the window of a sender that may speak to the host, and throws for every other. */
export type AssertTrustedRenderer = (sender: PageSender) => ShellWindow;

export interface PageAccess {
  channels: Pick<PageChannels, 'handle' | 'receive'>;
  assertTrustedRenderer: AssertTrustedRenderer;
}

type Method = keyof AmbrelDesktop;

/** Answers pages: no handler runs before its sender was found to be one of our windows. */
export class TrustedChannels {
  readonly #access: PageAccess;

  constructor({ channels, assertTrustedRenderer }: PageAccess) {
    this.#access = { channels, assertTrustedRenderer };
  }

  handle(method: Method, handler: (window: ShellWindow, ...args: unknown[]) => unknown): void {
    const { channels, assertTrustedRenderer } = this.#access;
    channels.handle(desktopChannels[method], async (sender, ...args) => {
      try {
        return await handler(assertTrustedRenderer(sender), ...args);
      } catch (reason) {
        throw reason instanceof AssetAccessGrantError && reason.isOutdated
          ? new PageFailure(reason.message, assetTokenOutdated)
          : withReason(reason);
      }
    });
  }

  /** Listens for messages that nobody waits for: what is wrong with them is nobody's to know. */
  receive(method: Method, listener: (...args: unknown[]) => void): void {
    const { channels, assertTrustedRenderer } = this.#access;
    channels.receive(desktopChannels[method], (sender, ...args) => {
      try {
        assertTrustedRenderer(sender);
        listener(...args);
      } catch {
        // A stranger must not fill our log, nor a page that floods us.
      }
    });
  }
}

/** Where the exact reason is known, it travels with the message, so that the page can word it. */
function withReason(error: unknown): unknown {
  const detail = runtimeErrorDetailFromStructuredValue(
    error instanceof RuntimeFailureError ? error.failure.error.detail : error,
  );
  return detail ? new PageFailure(messageOf(error), detail.code, detail.values, { cause: error }) : error;
}
