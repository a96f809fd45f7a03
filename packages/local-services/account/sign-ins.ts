import { createHash, randomBytes } from 'node:crypto';

export interface Tokens {
  access_token: string;
  refresh_token: string;
  token_type: 'Bearer';
  /** Seconds. Nothing here expires by the clock; a test ends a token by scripting a refusal. */
  expires_in: number;
  scope: string;
}

export interface Authorization {
  clientId: string;
  redirectUri: string;
  /** SHA-256 of the verifier that the client shows when it redeems the code. */
  challenge: string;
}

const refreshTokenStart = 'local-refresh-';
const desktopScopes = 'desktop:profile:read desktop:openapi desktop:llm';

/** Who is signed in. Each use of a refresh token ends it and the access token that came with it. */
export class SignIns {
  readonly #codes = new Map<string, Authorization>();
  readonly #accessTokens = new Map<string, string>();
  readonly #endedRefreshTokens = new Set<string>();

  authorize(authorization: Authorization): string {
    const code = randomText();
    this.#codes.set(code, authorization);
    return code;
  }

  redeemCode(code: string, verifier: string, client: Omit<Authorization, 'challenge'>): Tokens | undefined {
    const known = this.#codes.get(code);
    this.#codes.delete(code);
    const challenge = createHash('sha256').update(verifier).digest('base64url');
    const fits =
      known?.challenge === challenge && known.clientId === client.clientId && known.redirectUri === client.redirectUri;
    return fits ? this.issue() : undefined;
  }

  /**
   * A token from an earlier run of these services is good too: they remember nothing, yet whoever was signed in should still
   * be so after a restart.
   */
  refresh(refreshToken: string): Tokens | undefined {
    if (!refreshToken.startsWith(refreshTokenStart) || this.#endedRefreshTokens.has(refreshToken)) return undefined;
    this.end(refreshToken);
    return this.issue();
  }

  end(refreshToken: string): void {
    this.#endedRefreshTokens.add(refreshToken);
    this.#accessTokens.delete(refreshToken);
  }

  issue(): Tokens {
    const refresh = refreshTokenStart + randomText();
    const access = `local-access-${randomText()}`;
    this.#accessTokens.set(refresh, access);
    return {
      access_token: access,
      refresh_token: refresh,
      token_type: 'Bearer',
      expires_in: 3_600,
      scope: desktopScopes,
    };
  }

  /** Whether the header carries the access token of a sign-in that holds. */
  admits(authorization: string | undefined): boolean {
    return [...this.#accessTokens.values()].some((token) => authorization === `Bearer ${token}`);
  }
}

const randomText = () => randomBytes(24).toString('base64url');
