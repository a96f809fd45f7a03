/*
 * Keeps a registry of model providers, resolves models from it and starts model calls with a valid
 * API key. A provider has to be registered before its models can be found or streamed. `stream`
 * takes the key from the caller if there is one; otherwise it gets one from the credential store,
 * refreshing or signing in when the stored credential is stale or absent. The provider's own
 * stream function then does the call.
 */
import type { AssistantMessageStream } from './assistant-message-stream.js';
import type { Model, ModelContext, ModelDefinition, StreamFunction, StreamOptions, WireProtocol } from './model.js';

export interface OAuthTokens {
  access: string;
  refresh: string;
  /** Epoch milliseconds. */
  expires: number;
}

export interface StoredCredential extends OAuthTokens {
  type: 'oauth';
}

export interface CredentialOptions {
  signal?: AbortSignal;
}

export interface CredentialStore {
  read(providerId: string, options?: CredentialOptions): Promise<StoredCredential | undefined>;
  list(options?: CredentialOptions): Promise<{ providerId: string; type: 'oauth' }[]>;
  /** Updates of one store run one after another, so that a token is refreshed only once. */
  modify(
    providerId: string,
    update: (current: StoredCredential | undefined) => Promise<StoredCredential | undefined>,
    options?: CredentialOptions,
  ): Promise<StoredCredential | undefined>;
  delete(providerId: string, options?: CredentialOptions): Promise<void>;
}

export interface OAuthConfiguration {
  name: string;
  login(): Promise<OAuthTokens>;
  refreshToken(current: OAuthTokens, signal?: AbortSignal): Promise<OAuthTokens>;
  getApiKey(credential: OAuthTokens): string;
}

export interface ModelProvider {
  id: string;
  name: string;
  baseUrl: string;
  oauth: OAuthConfiguration;
  /** The protocol of models that name none. */
  api: WireProtocol;
  stream: StreamFunction;
  models: ModelDefinition[];
}

/** Knows the providers of models and signs in to them. */
export class ModelRuntime {
  readonly #credentials: CredentialStore;
  readonly #providers = new Map<string, ModelProvider>();

  constructor(options: { credentials: CredentialStore }) {
    this.#credentials = options.credentials;
  }

  registerProvider(provider: ModelProvider): void {
    // Registering an id a second time replaces the earlier provider.
    this.#providers.set(provider.id, provider);
  }

  findModel(providerId: string, modelId: string): Model | undefined {
    const provider = this.#providers.get(providerId);
    const definition = provider?.models.find((model) => model.id === modelId);
    if (!provider || !definition) return undefined;
    // The model's own protocol wins over the provider's: a definition without `api` under a
    // provider set to `openai-completions` gets that one. Provider id and base URL always come
    // from the provider.
    return { ...definition, api: definition.api ?? provider.api, provider: provider.id, baseUrl: provider.baseUrl };
  }

  /** Calls the model through its provider's stream function, with the provider's API key. */
  async stream(model: Model, context: ModelContext, options: StreamOptions = {}): Promise<AssistantMessageStream> {
    const provider = this.#providers.get(model.provider);
    if (!provider) throw new Error(`Model provider "${model.provider}" is not registered`);
    // A key in the options bypasses the credential store altogether, so no sign-in or refresh can
    // start.
    const apiKey = options.apiKey ?? (await this.#apiKey(provider, options.signal));
    return provider.stream(model, context, { ...options, apiKey });
  }

  async #apiKey({ id, name, oauth }: ModelProvider, signal?: AbortSignal): Promise<string> {
    const stored = await this.#credentials.read(id, { signal });
    // The usual case ends here, without queueing for `modify`.
    if (isFresh(stored)) return oauth.getApiKey(stored);
    const renewed = await this.#credentials.modify(
      id,
      async (current) => {
        // Looked at again because another call may have renewed the credential while this one
        // waited its turn. Without this, two calls that both read a stale token would refresh it
        // twice, the second time needlessly.
        if (isFresh(current)) return current;
        // A stale credential is refreshed; a login starts only when nothing is stored.
        const tokens = await (current ? oauth.refreshToken(current, signal) : oauth.login());
        return { type: 'oauth', ...tokens };
      },
      { signal },
    );
    // `modify` may resolve to nothing, and then there is no credential to make a key from.
    if (!renewed) throw new Error(`Sign in to ${name} first`);
    return oauth.getApiKey(renewed);
  }
}

/**
 * There is no margin: a credential counts as fresh up to the last millisecond before `expires`,
 * and as stale at that very moment.
 */
const isFresh = (credential: StoredCredential | undefined): credential is StoredCredential =>
  credential !== undefined && credential.expires > Date.now();
