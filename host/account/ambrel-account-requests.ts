/*
 * Sends the token, account and sign-out requests to the account service, and checks the answers
 * before a caller gets them. Redeeming a code and refreshing share one path for tokens, and all
 * requests pass through one method that adds the address and a time limit. The class of an error
 * tells the caller what may help: a new sign-in, another access token, or neither. No tokens are
 * kept here, so the caller has to store the new refresh token from each answer.
 */
import type { ShellNetwork } from '../../packages/desktop-shell/index.js';
import type { DesktopAccount } from '../../shared/contracts/authentication.js';
import { credentialRefusals } from '../../shared/contracts/credential-refusals.js';
import { parseJson } from '../../shared/values/parse-json.js';
import type { DistributionConfig } from '../distribution/distribution-config.js';
import type { AuthorizationCode } from './browser-authorization.js';

/**
 * Token answers are measured against this list too. With a scope added here, a refresh whose
 * answer names only the earlier scopes is rejected, and the user has to sign in again.
 */
export const desktopOAuthScopes = 'desktop:profile:read desktop:openapi desktop:llm';

/** The service no longer accepts the sign-in: only the user can help, by signing in again. */
export class AmbrelCredentialRejectedError extends Error {
  override readonly name = 'AmbrelCredentialRejectedError';
}

/** The service does not accept an access token. Another one may do. */
export class AmbrelAuthenticationError extends Error {
  override readonly name = 'AmbrelAuthenticationError';
}

export interface OAuthTokenResponse {
  access_token: string;
  /** Each use of a refresh token ends it, and this one takes its place. */
  refresh_token: string;
  /** Seconds. */
  expires_in: number;
  scope?: string;
}

export interface AccountServiceDependencies {
  config: Pick<DistributionConfig, 'apiBaseUrl' | 'clientId' | 'market'>;
  fetchImpl: ShellNetwork['fetch'];
}

/**
 * Typed as unknown so that a code which may be undefined can be looked up; undefined matches none
 * of them.
 */
const rejectedRefreshTokenErrors: readonly unknown[] = ['invalid_grant', 'invalid_token', 'token_expired'];

/** What the account service is asked. */
export class AmbrelAccountRequests {
  readonly #config: AccountServiceDependencies['config'];
  readonly #fetch: ShellNetwork['fetch'];

  constructor({ config, fetchImpl }: AccountServiceDependencies) {
    this.#config = config;
    this.#fetch = fetchImpl;
  }

  redeemCode({ code, verifier, redirectUri }: AuthorizationCode): Promise<OAuthTokenResponse> {
    return this.#requestTokens({
      grant_type: 'authorization_code',
      code,
      client_id: this.#config.clientId,
      redirect_uri: redirectUri,
      code_verifier: verifier,
    });
  }

  refreshTokens(refreshToken: string): Promise<OAuthTokenResponse> {
    return this.#requestTokens({
      grant_type: 'refresh_token',
      refresh_token: refreshToken,
      client_id: this.#config.clientId,
    });
  }

  async fetchAccount(accessToken: string): Promise<DesktopAccount> {
    const response = await this.#ask('me', 20_000, {
      headers: { Authorization: `Bearer ${accessToken}`, Accept: 'application/json' },
    });
    if (!response.ok) {
      const message = await responseError(response, 'Could not read the Ambrel account');
      // AccountSession.run answers the first kind with one more try under another access token.
      // Any other status, such as 500, goes straight to its caller.
      throw [401, 403].includes(response.status) ? new AmbrelAuthenticationError(message) : new Error(message);
    }
    const account = (await readJson(response)) as DesktopAccount | null | undefined;
    // The cast above proves nothing, so the fields relied on are checked here. An account of
    // another market is refused as well.
    if (!account?.id || typeof account.id !== 'string' || account.market !== this.#config.market) {
      throw new Error('Ambrel account response is invalid');
    }
    // An amount that is missing or no finite number becomes null, which AccountSession takes for
    // unknown. Zero stays zero.
    return {
      ...account,
      powerBalanceAmount: knownAmount(account.powerBalanceAmount),
      powerTotalAmount: knownAmount(account.powerTotalAmount),
    };
  }

  /** Never fails: whoever signs out has done so, even when the service cannot be told. */
  async revoke(refreshToken: string): Promise<void> {
    try {
      const form = { token: refreshToken, client_id: this.#config.clientId };
      const response = await this.#postForm('revoke', form, 15_000);
      // Nobody reads this answer, whatever its status; cancelling the body lets go of the
      // connection.
      await response.body?.cancel();
    } catch {
      // The token is forgotten here, and the service lets it expire.
    }
  }

  async #requestTokens(form: Record<string, string>): Promise<OAuthTokenResponse> {
    const response = await this.#postForm('token', form, 20_000);
    if (!response.ok) {
      const { code, message } = await oauthTokenResponseError(response, 'Ambrel token request failed');
      // Only a refresh can find the sign-in ended. The same invalid_grant for a code from the
      // browser gives a plain error.
      const isRejected = form.grant_type === 'refresh_token' && rejectedRefreshTokenErrors.includes(code);
      throw isRejected ? new AmbrelCredentialRejectedError(message) : new Error(message);
    }
    const tokens = await readJson(response);
    if (!isTokenResponse(tokens)) throw new Error('Ambrel token response is invalid');
    // A service may leave the scope out when it has granted all that was asked for.
    const granted = (tokens.scope ?? desktopOAuthScopes).split(/\s+/);
    // Order does not matter, and further scopes do no harm. An answer of "desktop:llm
    // desktop:profile:read" fails, as desktop:openapi is not in it.
    if (!desktopOAuthScopes.split(' ').every((scope) => granted.includes(scope))) {
      throw new AmbrelCredentialRejectedError('Ambrel authorization scopes changed; sign in again');
    }
    return tokens;
  }

  #postForm(operation: 'token' | 'revoke', form: Record<string, string>, timeoutMs: number): Promise<Response> {
    return this.#ask(`oauth/${operation}`, timeoutMs, {
      method: 'POST',
      headers: { 'Content-Type': 'application/x-www-form-urlencoded', Accept: 'application/json' },
      body: new URLSearchParams(form).toString(),
    });
  }

  /** Says of any silence that nobody was reached: the user has set no time limit that this could be. */
  async #ask(path: string, timeoutMs: number, request: RequestInit): Promise<Response> {
    const signal = AbortSignal.timeout(timeoutMs);
    try {
      // Without the await, a failed request would leave this method past the catch and keep its
      // own message.
      return await this.#fetch(`${this.#config.apiBaseUrl}/v1/desktop/${path}`, { ...request, signal });
    } catch (cause) {
      throw new Error(credentialRefusals.unreachable, { cause });
    }
  }
}

/**
 * Hands the code back beside the message, because the caller decides by it whether the sign-in is
 * over. The message is the description, else the code, else the fallback with its status.
 */
async function oauthTokenResponseError(response: Response, fallback: string) {
  const body = await readJson(response);
  const { code, description } = readRefusal(body);
  return { code, message: description ?? code ?? withStatus(fallback, response) };
}

async function responseError(response: Response, fallback: string): Promise<string> {
  const body = await readJson(response);
  // With no body to go by, the status is all there is to tell. A body that names no error gives
  // the fallback alone.
  if (body === undefined) return withStatus(fallback, response);
  const { code, description } = readRefusal(body);
  return description ?? code ?? fallback;
}

function readRefusal(body: unknown): { code?: string; description?: string } {
  // The empty object stands in for null and undefined, which cannot be destructured. Empty texts
  // come out as undefined, so that the callers' ?? moves on to the next choice.
  const { error, error_description: description } = (body ?? {}) as Record<string, unknown>;
  return { code: nonEmptyText(error), description: nonEmptyText(description) };
}

/**
 * A lifetime sent as the text "3600" is refused, since Number.isFinite converts nothing.
 */
function isTokenResponse(value: unknown): value is OAuthTokenResponse {
  const tokens = value as Partial<OAuthTokenResponse> | null | undefined;
  return Boolean(
    nonEmptyText(tokens?.access_token) && nonEmptyText(tokens?.refresh_token) && Number.isFinite(tokens?.expires_in),
  );
}

const readJson = async (response: Response): Promise<unknown> => parseJson(await response.text());

const withStatus = (message: string, { status }: Response) => `${message}（HTTP ${status}）`;
const nonEmptyText = (value: unknown) => (typeof value === 'string' && value !== '' ? value : undefined);
const knownAmount = (value: unknown) => (Number.isFinite(value) ? (value as number) : null);
