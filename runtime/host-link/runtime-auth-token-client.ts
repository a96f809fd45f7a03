import type { CredentialStore, OAuthConfiguration, OAuthTokens } from '../../packages/agent-loop/index.js';
import type { RuntimeHostRequest } from '../../shared/contracts/runtime-messages.js';
import { isAmbrelAuthenticationFailure } from './ambrel-authentication-failure.js';
import { CredentialError } from './credential-error.js';
import { HostQuestions } from './host-questions.js';
import type { HostAnswerClient, ParentPort } from './parent-port.js';

export { isAmbrelAuthenticationFailure };

/** Told to the host with each request; one credential serves all purposes. */
export type CredentialPurpose = Extract<RuntimeHostRequest, { kind: 'runtime.host.auth-token' }>['purpose'];

export interface RuntimeCredential {
  accessToken: string;
  /** Epoch milliseconds. */
  expiresAt: number;
  apiBaseUrl: string;
  openApiBaseUrl: string;
  /** Who is signed in. A host of an earlier version does not say. */
  accountId?: string;
}

export interface CredentialRequestOptions {
  forceRefresh?: boolean;
  signal?: AbortSignal;
}

/** The name by which the agent loop knows the model gateway. */
export const AMBREL_LLM_GATEWAY_PROVIDER_ID = 'ambrel';

const defaultTimeoutMs = 30_000;
const shortestTimeoutMs = 25;

/** Stands where the agent loop expects a refresh token: the real one never leaves the host. */
const refreshMarker = 'pchgyg-vnwo-uprtj';

/**
 * The user's sign-in as this process sees it: one credential, asked of the host once for all who need it at the same time.
 * It is never kept: whoever signs in next must not pay with the points of the one before. The service ends the previous
 * access token whenever it issues a new one, so a needless refresh would cut off requests that are under way.
 */
export class RuntimeAuthTokenClient implements HostAnswerClient {
  readonly #timeoutMs: number;
  readonly #questions: HostQuestions<RuntimeCredential>;
  readonly #onAccount: (accountId: string) => void;
  #underWay: { forced: boolean; credential: Promise<RuntimeCredential> } | undefined;
  #closed = false;

  constructor({
    port,
    requestTimeoutMs = defaultTimeoutMs,
    onAccount = () => {},
  }: {
    port: ParentPort;
    requestTimeoutMs?: number;
    /** Hears who is signed in before anybody gets the credential. */
    onAccount?(accountId: string): void;
  }) {
    this.#questions = new HostQuestions(port);
    this.#onAccount = onAccount;
    this.#timeoutMs = Math.max(shortestTimeoutMs, Math.floor(requestTimeoutMs));
  }

  async getCredential(purpose: CredentialPurpose, options: CredentialRequestOptions = {}): Promise<RuntimeCredential> {
    const { forceRefresh = false, signal } = options;
    signal?.throwIfAborted();
    // Others may wait for the same request and ask anew before us; then theirs serves us too.
    for (let request = this.#underWay; request; request = this.#underWay) {
      const credential = await withAbort(request.credential, signal);
      if (!forceRefresh || request.forced) return credential;
    }
    return withAbort(this.#requestCredential(purpose, forceRefresh), signal);
  }

  getAmbrelCliCredential(options?: CredentialRequestOptions): Promise<RuntimeCredential> {
    return this.getCredential('ambrel-cli', options);
  }

  /**
   * Lets `onAccount` hear who is signed in now, and tells whether that could be learned. Never fails: without a credential
   * nothing can be paid for either.
   */
  async learnAccount(): Promise<boolean> {
    return this.getAmbrelCliCredential().then(
      () => true,
      () => false,
    );
  }

  getLLMGatewayCredential(options?: CredentialRequestOptions): Promise<RuntimeCredential> {
    return this.getCredential('llm-gateway', options);
  }

  getAmbrelApiCredential(options?: CredentialRequestOptions): Promise<RuntimeCredential> {
    return this.getCredential('ambrel-api', options);
  }

  /** Another credential than the one that a service has just refused. Who asks first renews it for all. */
  async getCredentialAfterRejection(
    purpose: CredentialPurpose,
    rejectedAccessToken: string,
    { signal }: { signal?: AbortSignal } = {},
  ): Promise<RuntimeCredential> {
    const current = await this.getCredential(purpose, { signal }).catch((error: unknown) => {
      if (signal?.aborted || this.#closed) throw error;
      return undefined; // perhaps the failure of somebody else's request; our own may succeed
    });
    if (current && current.accessToken !== rejectedAccessToken) return current;
    return this.getCredential(purpose, { forceRefresh: true, signal });
  }

  /** Runs the operation a second time, with another credential, when a service refuses the first. */
  async runWithCredential<T>(
    purpose: CredentialPurpose,
    operation: (credential: RuntimeCredential) => Promise<T>,
    options: { signal?: AbortSignal; isAuthenticationFailure?: (value: unknown) => boolean } = {},
  ): Promise<T> {
    const { signal, isAuthenticationFailure = isAmbrelAuthenticationFailure } = options;
    const credential = await this.getCredential(purpose, { signal });
    try {
      const result = await operation(credential);
      if (!isAuthenticationFailure(result)) return result;
      // Nobody reads this response, and its connection would stay open. One that was read or broke needs nothing.
      if (result instanceof Response) result.body?.cancel().catch(() => {});
    } catch (error) {
      if (!isAuthenticationFailure(error)) throw error;
    }
    return operation(await this.getCredentialAfterRejection(purpose, credential.accessToken, { signal }));
  }

  /** What the agent loop takes for its own store is this client's credential, which the host renews. */
  createPiOAuthCredentialStore(storeProviderId = AMBREL_LLM_GATEWAY_PROVIDER_ID): CredentialStore {
    const read: CredentialStore['read'] = async (providerId, { signal } = {}) => {
      signal?.throwIfAborted();
      if (providerId !== storeProviderId) return undefined;
      return { type: 'oauth', ...loopTokens(await this.getLLMGatewayCredential({ signal })) };
    };
    let lastUpdate: Promise<unknown> = Promise.resolve();
    return {
      read,
      list: async ({ signal } = {}) => {
        signal?.throwIfAborted();
        return [{ providerId: storeProviderId, type: 'oauth' }];
      },
      modify: async (providerId, update, options) => {
        if (providerId !== storeProviderId) return undefined;
        const updated = lastUpdate.then(async () => {
          const current = await read(providerId, options);
          return (await update(current)) ?? current;
        });
        lastUpdate = updated.catch(() => {}); // reported to the one who asked for it
        return updated;
      },
      // Nothing is kept here. Only the user signs out.
      delete: async (_providerId, { signal } = {}) => signal?.throwIfAborted(),
    };
  }

  piOAuthConfig(): OAuthConfiguration {
    return {
      name: 'Ambrel Desktop OAuth',
      login: async () => loopTokens(await this.getLLMGatewayCredential({ forceRefresh: true })),
      refreshToken: async ({ access }, signal) =>
        loopTokens(await this.getCredentialAfterRejection('llm-gateway', access, { signal })),
      getApiKey: ({ access }) => access,
    };
  }

  accept(message: unknown): boolean {
    if (!isCredentialAnswer(message)) return false;
    const caller = this.#questions.take(message.requestId);
    if (!caller) return true;
    const credential = readCredential(message);
    if (!credential) {
      caller.reject(new CredentialError(typeof message.error === 'string' ? message.error : ''));
      return true;
    }
    try {
      if (credential.accountId) this.#onAccount(credential.accountId);
      caller.resolve(credential);
    } catch (error) {
      caller.reject(error);
    }
    return true;
  }

  close(): void {
    this.#closed = true;
    this.#underWay = undefined;
    this.#questions.failAll('Agent Runtime closed the Ambrel credential request');
  }

  #requestCredential(purpose: CredentialPurpose, forced: boolean): Promise<RuntimeCredential> {
    const { requestId, answer } = this.#questions.ask({
      kind: 'runtime.host.auth-token',
      purpose,
      ...(forced ? { forceRefresh: true } : {}),
    });
    const timer = setTimeout(() => {
      const message = `Ambrel credential request did not respond within ${this.#timeoutMs}ms`;
      this.#questions.take(requestId)?.reject(new Error(message));
    }, this.#timeoutMs).unref();
    const request = {
      forced,
      credential: answer.finally(() => {
        clearTimeout(timer);
        if (this.#underWay === request) this.#underWay = undefined;
      }),
    };
    this.#underWay = request;
    return request.credential;
  }
}

const loopTokens = ({ accessToken, expiresAt }: RuntimeCredential): OAuthTokens => ({
  access: accessToken,
  refresh: refreshMarker,
  expires: expiresAt,
});

const isCredentialAnswer = (message: unknown): message is Record<string, unknown> =>
  typeof message === 'object' &&
  message !== null &&
  'kind' in message &&
  message.kind === 'runtime.host.auth-token.result';

function readCredential(answer: Record<string, unknown>): RuntimeCredential | undefined {
  const { ok, accessToken, expiresAt, apiBaseUrl, openApiBaseUrl, accountId } = answer;
  const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';
  return ok === true &&
    isText(accessToken) &&
    Number.isFinite(expiresAt) &&
    isText(apiBaseUrl) &&
    isText(openApiBaseUrl)
    ? {
        accessToken,
        expiresAt: expiresAt as number,
        apiBaseUrl,
        openApiBaseUrl,
        ...(isText(accountId) && { accountId }),
      }
    : undefined;
}

/** Whoever stops waiting leaves the request to the others. */
function withAbort<T>(result: Promise<T>, signal?: AbortSignal): Promise<T> {
  if (!signal) return result;
  return new Promise<T>((resolve, reject) => {
    const abort = () => reject(signal.reason);
    if (signal.aborted) abort();
    signal.addEventListener('abort', abort);
    const release = () => signal.removeEventListener('abort', abort);
    result.finally(release).then(resolve, reject);
  });
}
