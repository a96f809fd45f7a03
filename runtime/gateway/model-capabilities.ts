/*
 * Fetches the list of models from the gateway and keeps the last good one in memory. A refresh
 * queries the catalog with a credential from the token client, then replaces the capabilities and
 * writes the vision model into the shared credentials record. The summaries join the model names
 * in that record with the capabilities, so they depend on both. Readers get copies, which they may
 * change without harm to the registry.
 */
import type { ModelOption } from '../../shared/contracts/application.js';
import type { WorkspaceCapabilities } from '../../shared/contracts/workspace.js';
import type { RuntimeAuthTokenClient } from '../host-link/runtime-auth-token-client.js';
import { tovinGatewayDestination } from '../infrastructure/network/ambrel-market-routing.js';
import { catalogNetworkFetch } from '../infrastructure/network/gateway-network-fetch.js';
import type { FetchFunction } from '../infrastructure/network/network-functions.js';
import type { AgentModelCredentials } from './load-credentials.js';
import { type CatalogCapability, type ModelCatalog, readModelCatalog } from './read-model-catalog.js';

export type { CatalogCapability };

export type ModelCapabilitySummary = WorkspaceCapabilities['models'][number];

const catalogTimeoutMs = 15_000;

export async function fetchTovinModelCatalog(input: {
  openApiBaseUrl: string;
  accessToken: string;
  /** What the names of the models are to be written in. */
  language: string;
  fetch?: FetchFunction;
  signal?: AbortSignal;
}): Promise<ModelCatalog> {
  // A signal from the caller replaces the timeout instead of adding to it, so such a caller sets
  // its own limit. An explicit `undefined`, as `refresh` passes for `fetch`, still gets the
  // default.
  const {
    openApiBaseUrl,
    accessToken,
    language,
    fetch: request = catalogNetworkFetch,
    signal = AbortSignal.timeout(catalogTimeoutMs),
  } = input;
  const response = await request(`${openApiBaseUrl}/v1/llm/models`, {
    headers: { Authorization: `Bearer ${accessToken}`, 'Accept-Language': language },
    signal,
  });
  if (response.ok) return readModelCatalog(await response.json());
  // The body of a refusal is not read, so it is cancelled to release its connection.
  await response.body?.cancel();
  throw new Error(`Tovin model catalog query failed (${response.status})`);
}

/** The models that the gateway offers, as the last successful refresh found them. */
export class ModelCapabilityRegistry {
  /**
   * Must be the very record that the other users hold, not a copy, since `refresh` writes to it.
   */
  readonly #credentials: AgentModelCredentials;
  readonly #authTokenClient: Pick<RuntimeAuthTokenClient, 'runWithCredential'>;
  /**
   * Asked at each query, so a changed language takes effect with the next refresh.
   */
  readonly #language: () => string;
  #capabilities: ReadonlyMap<string, CatalogCapability> = new Map();

  constructor(options: {
    credentials: AgentModelCredentials;
    authTokenClient: Pick<RuntimeAuthTokenClient, 'runWithCredential'>;
    language(): string;
  }) {
    this.#credentials = options.credentials;
    this.#authTokenClient = options.authTokenClient;
    this.#language = options.language;
  }

  /** A failure leaves everything as it was. */
  async refresh(fetchFunction?: FetchFunction): Promise<ModelCapabilitySummary[]> {
    // The callback can run twice, the second time with a new credential after a rejection. It
    // therefore only fetches; state changes once the whole call has succeeded.
    const { visionModel, capabilities } = await this.#authTokenClient.runWithCredential(
      'ambrel-api',
      ({ accessToken, openApiBaseUrl }) =>
        fetchTovinModelCatalog({ accessToken, openApiBaseUrl, language: this.#language(), fetch: fetchFunction }),
    );
    this.#capabilities = capabilities;
    // Verification, image inspection and recovery read it from the same record.
    this.#credentials.tovinVerifierModel = visionModel;
    return this.snapshot();
  }

  /** Empty before the first refresh. */
  modelOptions(): ModelOption[] {
    return [...this.#capabilities].map(([id, capability]) => {
      // The clone goes deep because the modalities and the thinking budgets are nested objects
      // that the registry still uses.
      const { toolUse: _, ...option } = structuredClone(capability);
      return { id, ...option };
    });
  }

  snapshot(): ModelCapabilitySummary[] {
    const { tovinModel, tovinVerifierModel } = this.#credentials;
    return [
      this.#summary('agent', tovinModel, 'Primary Agent: reasoning, Tool selection, and conversation'),
      this.#summary('visual', tovinVerifierModel, 'Visual analysis and Artifact semantic verification'),
    ];
  }

  #summary(role: ModelCapabilitySummary['role'], model: string, purpose: string): ModelCapabilitySummary {
    // A model that the catalog does not list is no error: it gets empty modalities, no tool use
    // and `catalogVerified: false`.
    const capability = this.#capabilities.get(model);
    return {
      provider: tovinGatewayDestination,
      role,
      model,
      purpose,
      configured: true,
      inputModalities: [...(capability?.inputModalities ?? [])],
      outputModalities: [...(capability?.outputModalities ?? [])],
      toolUse: role === 'agent' && capability?.toolUse === true,
      catalogVerified: capability !== undefined,
    };
  }
}
