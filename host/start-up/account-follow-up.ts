import type { AuthBroker } from '../account/auth-broker.js';
import type { AgentRuntimeClient } from '../runtime-link/agent-runtime-client.js';

export interface AccountFollowUpDependencies {
  getAuthBroker(): Pick<AuthBroker, 'refreshAccount'> | undefined;
  getRuntime(): Pick<AgentRuntimeClient, 'refreshModelCatalog'> | undefined;
}

/** What is worth looking up again after the account was used or has changed. Nobody waits for it. */
export class AccountFollowUp {
  readonly #dependencies: AccountFollowUpDependencies;
  /** The account whose models the runtime has been asked to look up. */
  #catalogAccount: string | undefined;

  constructor(dependencies: AccountFollowUpDependencies) {
    this.#dependencies = dependencies;
  }

  refreshAccountAfterUsage(source: 'Ambrel CLI' | 'Agent'): void {
    this.#dependencies
      .getAuthBroker()
      ?.refreshAccount()
      .catch((error: Error) => console.error(`[Account] post-${source} refresh failed: ${error.message}`));
  }

  /** Asks once for each sign-in; without an account the next one counts as new. */
  refreshModelCatalogForAccount(accountId: string | undefined): void {
    if (accountId === undefined) {
      this.#catalogAccount = undefined;
      return;
    }
    const runtime = this.#dependencies.getRuntime();
    if (!runtime || accountId === this.#catalogAccount) return;
    this.#catalogAccount = accountId;
    runtime.refreshModelCatalog().catch((error: Error) => {
      if (this.#catalogAccount === accountId) this.#catalogAccount = undefined;
      console.error(`[Model catalog] auth-triggered refresh failed: ${withoutTokens(error.message)}`);
    });
  }
}

function withoutTokens(message: string): string {
  return message.replace(/Bearer\s+\S+/gi, 'Bearer [REDACTED]').slice(0, 300);
}
